/*
 * Explains the invite rewards with two cards and an example chain of people. The percentages start
 * as 20 and 10, `initInfo` may replace them from the page's query, and `chain` reads them again on
 * each access.
 */
import { Component } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/**
 * Merges this page's query into the shared `PageQueries`. The rewards travel as one JSON string.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'invite/invite-rule': { swapLimitedRewards: string };
  }
}

/** The rules of the referral programme. */
@Component({
  selector: 'ky-invite-rule',
  imports: [IconComponent, PAGE_KIT],
  templateUrl: './invite-rule-page.html',
})
export class InviteRuleCodePage extends PageBase {
  /** The rewards as JSON, such as `{"rewards":[20,10]}`. */
  @PageBase.QueryParam('swapLimitedRewards') private readonly swapLimitedRewardsByString: string = '';
  /** The rewards for the orders of friends, and of their friends, in percent. */
  @PageBase.State() protected rewards: readonly number[] = [20, 10];

  @PageBase.OnInit()
  protected initInfo(): void {
    // An empty query is parsed as `{}`, which has no `rewards`, so the defaults stay. Invalid JSON
    // throws and leaves them too. `Number` also accepts numeric strings: `{"rewards":["15","5"]}`
    // gives 15 and 5.
    try {
      const { rewards } = JSON.parse(this.swapLimitedRewardsByString || '{}') as { rewards?: unknown };
      if (Array.isArray(rewards)) this.rewards = rewards.map(Number);
    } catch (error) {
      this.console.warn(error);
    }
  }

  protected readonly cards = [
    {
      icon: 'invite',
      lines: [
        $localize`:@@invite.ruleCard1a:Your friends`,
        $localize`:@@invite.ruleCard1b:accepted your code`,
        $localize`:@@invite.ruleCard1c:First level`,
      ],
    },
    {
      icon: 'share',
      lines: [
        $localize`:@@invite.ruleCard2a:Friends of friends`,
        $localize`:@@invite.ruleCard2b:accepted a friend's code`,
        $localize`:@@invite.ruleCard2c:Second level`,
      ],
    },
  ];

  /**
   * With the default rewards, Anna is shown with 20%, Ben with 10% and Cara with 0%.
   */
  protected get chain() {
    const [first, second] = this.rewards;
    return [
      { name: $localize`:@@invite.ruleYou:You`, share: $localize`:@@invite.ruleInviter:invite` },
      { name: 'Anna', share: `${first}%` },
      { name: 'Ben', share: `${second}%` },
      { name: 'Cara', share: '0%' },
    ];
  }
}
