import { ChangeDetectionStrategy, Component, computed, input } from '@angular/core';
import { ComponentBase } from '#shell/framework/bases';

export enum TAB_TYPE {
  /** A short line under the selected label. */
  NORMAL = 'NORMAL',
  /** A white pill behind the selected label. */
  CIRCULAR = 'CIRCULAR',
}

/** A row of equally wide tabs (the projected content). A line or a white pill marks the selected tab. */
@Component({
  selector: 'ky-tab-nav',
  changeDetection: ChangeDetectionStrategy.OnPush,
  template: `
    <div class="row">
      @if (!hideIndicator()) {
        <i
          [style.left]="currIndicatorPosition()"
          [style.width.%]="type() === TAB_TYPE.CIRCULAR ? 100 / tabNavAmount() : null"
        ></i>
      }
      <ng-content />
    </div>
  `,
  styleUrl: './tab-nav.css',
  host: { role: 'tablist', '[class]': 'look()' },
})
export class TabNavComponent extends ComponentBase {
  readonly hideIndicator = input(false);
  readonly currentIndex = input(0);
  readonly tabNavAmount = input(0);
  readonly type = input(TAB_TYPE.NORMAL);
  /** A CSS class for the background of the row. Only used with the type `CIRCULAR`. */
  readonly tabBackgroundClass = input('');

  protected readonly TAB_TYPE = TAB_TYPE;
  protected readonly look = computed(() =>
    this.type() === TAB_TYPE.CIRCULAR ? `CIRCULAR ${this.tabBackgroundClass()}` : this.type(),
  );
  /** The horizontal position of the selected tab's middle. */
  protected readonly currIndicatorPosition = computed(
    () => `${((100 * (2 * this.currentIndex() + 1)) / (2 * this.tabNavAmount())).toFixed(4)}%`,
  );
}
