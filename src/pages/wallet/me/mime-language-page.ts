/*
 * Lets the user pick a language and restarts the app in it. The choice is first handed to whatever
 * will serve the next start: the app bridge, the request router, or local storage for a packed
 * app. Only when that side accepts it does the page pass on the wallet key and restart, so a
 * refused language leaves the running app as it is.
 */
import { Component, inject, LOCALE_ID } from '@angular/core';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import type { NoQuery } from '#shell/framework/navigation';
import { singleFlight } from '#shell/framework/pacing';
import { isDeployed, PACKED_LANGUAGE, readMetadata } from '#shell/request-router/locale-choice';
import type { ServiceWorkerChannel } from '#shell/request-router/service-worker-channel';
import { TesselAppBridge } from '#shell/services/tessel-app-bridge';
import { sleep } from '#toolkit/deferred';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mime/mime-language': NoQuery;
  }
}

/** Sends messages to the request router, which serves the app in the chosen language. */
declare const swc: ServiceWorkerChannel;

/**
 * Tapping an entry only moves the mark. Saving is a separate step, and its button is disabled
 * while the marked language is the running one or a change is under way.
 */
@Component({
  selector: 'w-mime-language',
  imports: [IconComponent, PAGE_KIT],
  template: `
    <common-page headerTitle="Language" i18n-headerTitle="@@me.language" contentBackground="env-2">
      <button
        endMenu
        voRippleButton
        class="text-primary -mr-2 min-h-11 px-2 disabled:opacity-50"
        i18n="@@me.save"
        [disabled]="language === localeId || !!saveSelectLanguage.running"
        (click)="saveSelectLanguage()"
      >
        Save
      </button>
      <ul class="mx-5 mt-3 rounded-2xl bg-white py-1" role="radiogroup">
        @for (item of languageList; track item.value) {
          <li role="none">
            <button
              voRippleButton
              role="radio"
              class="flex min-h-14 w-full items-center justify-between px-4 text-start"
              [attr.aria-checked]="item.value === language"
              [lang]="item.value"
              (click)="language = item.value"
            >
              {{ item.title }}
              @if (item.value === language) {
                <ky-icon class="text-primary text-xl" name="language-selected" />
              }
            </button>
          </li>
        }
      </ul>
    </common-page>
  `,
})
export class MimeLanguagePage extends PageBase {
  /**
   * Has to be declared before the field below, whose initial value reads it.
   */
  protected readonly localeId = inject(LOCALE_ID);
  @PageBase.State() protected language = this.localeId;
  /**
   * The titles are left untranslated, so that people can find their language whichever one is
   * running. The values are what the bridge, the router and the loader receive.
   */
  protected readonly languageList = [
    { title: '简体中文', value: 'zh-Hans' },
    { title: '繁体中文', value: 'zh-Hant' },
    { title: 'English', value: 'en-US' },
  ];

  /** Restarts the app in the chosen language, if possible without asking for the password. */
  protected readonly saveSelectLanguage = singleFlight(async () => {
    // Whether there is a bridge decides both who must accept the language and how the app
    // restarts.
    const tessel = this.environment.TESSEL_APP ? this.injectorForceGet(TesselAppBridge) : undefined;
    if (!(await this.isAccepted(tessel))) {
      await ToastPlugin.show($localize`:@@me.languageFailed:The language could not be changed`);
      return;
    }
    void ToastPlugin.show($localize`:@@me.restart:App restart, please wait.`);
    // Session storage survives the reload of a tab, so the mark is still there after
    // location.assign.
    sessionStorage.setItem('SELECT_LANGUAGE', '1');
    // The key has to be in place before the restart begins, so the handover is awaited. If it
    // fails, the error is logged and the restart goes on without a key.
    const { lock } = this.injectorForceGet(WalletDataStorageService);
    // The tab's name passes the key to the restarted app, and is kept only in memory. Without the key, the app may ask
    // for the password.
    await lock.handOver().then(
      (key) => (window.name = key),
      (error: unknown) => this.console.error(error),
    );
    if (!tessel) return location.assign('/');
    // Leaves the message half a second on the screen before the bridge restarts the app.
    await sleep(500);
    await tessel.restart();
  });

  private async isAccepted(tessel?: TesselAppBridge): Promise<boolean> {
    try {
      // The await matters in each of these returns: without it, a rejection would pass by the
      // catch and never become false.
      if (tessel) return await tessel.setLang(this.language);
      if (!navigator.serviceWorker?.controller) return await saveForLoader(this.language);
      // The router answers with a language, and any other than the requested one counts as a
      // refusal.
      return (await swc.request('set-lang', this.language)) === this.language;
    } catch (error) {
      this.console.error(error);
      return false;
    }
  }
}

/** Packed apps have no request router: the loader reads the chosen language at each start. */
async function saveForLoader(language: string): Promise<boolean> {
  // A language that is not deployed is not stored, so the loader never finds it at the next start.
  // The false makes the caller show its failure message.
  const isOffered = isDeployed(await readMetadata(), language);
  if (isOffered) localStorage.setItem(PACKED_LANGUAGE, language);
  return isOffered;
}
