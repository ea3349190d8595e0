/*
 * Shows the user agreement, or a message with a retry button if it could not be loaded. The text
 * arrives through the service's `contentSubject`, to which the page listens until it is destroyed.
 * `load` merely starts the request and records whether it failed.
 */
import { Component, inject, ViewEncapsulation } from '@angular/core';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { UserAgreementService } from '#pages/shared/wallet-form/user-agreement-service';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/user-agreement': NoQuery;
  }
}

/**
 * Elements inserted through `innerHTML` do not get the attributes by which Angular scopes styles,
 * so scoped rules would not reach the headings and lists of the agreement. Without encapsulation
 * the styles apply to the whole app, which is why they are all nested under `.agreement`.
 */
@Component({
  selector: 'w-user-agreement-page',
  imports: [ActionButtonComponent, PAGE_KIT],
  encapsulation: ViewEncapsulation.None,
  template: `
    <common-page contentBackground="env" headerBackground="env" contentSafeArea>
      <article class="agreement" tabindex="0" [innerHTML]="makeHtml"></article>
      @if (isMissing) {
        <p class="text-text mt-40 mb-6 text-center" i18n="@@agreement.missing">
          The user agreement could not be loaded.
        </p>
        <button wAction="outlined" [waitFor]="load.running" i18n="@@agreement.retry" (click)="load()">
          Try again
        </button>
      }
    </common-page>
  `,
  styles: `
    @layer components {
      .agreement {
        padding-block: 8px 48px;
        font-size: 0.875rem;
        line-height: 1.7;
        overflow-wrap: anywhere;

        h1 {
          margin-bottom: 4px;
          font-size: 1.375rem;
          font-style: italic;
          font-weight: 600;
          text-align: center;
        }
        blockquote {
          margin-bottom: 16px;
          color: var(--text-color-text);
          font-size: 0.75rem;
          text-align: center;
        }
        h2 {
          margin: 24px 0 4px;
          font-size: 1rem;
          font-weight: 600;
        }
        p + p {
          margin-top: 8px;
        }
        ol {
          padding-left: 20px;
          list-style: decimal;
        }
      }
    }
  `,
})
export class UserAgreementPage extends PageBase {
  private readonly agreement = inject(UserAgreementService);
  /**
   * A plain string, so Angular sanitizes it when binding it to `innerHTML`. Inline styles in the
   * text, for example, are dropped.
   */
  @PageBase.State() protected makeHtml = '';
  @PageBase.State() protected isMissing = false;

  @PageBase.OnInit()
  protected init(): void {
    // Subscribing comes first: if the subject emits a text at once, `makeHtml` is already filled
    // in the next line and no request is needed.
    this.takeUntilDestroy(this.agreement.contentSubject).subscribe((html) => (this.makeHtml = html));
    if (!this.makeHtml) void this.load();
  }

  protected readonly load = singleFlight(async () => {
    try {
      // The result is not used here, since the text comes through the subscription. A successful
      // retry just hides the message.
      await this.agreement.getContent();
      this.isMissing = false;
    } catch (error) {
      this.console.error(error);
      this.isMissing = true;
    }
  });
}
