import { inject, Injectable, LOCALE_ID } from '@angular/core';
import { BehaviorSubject } from 'rxjs';
import { singleFlight } from '#shell/framework/pacing';

/** The user agreement in the app's language. It loads with the service, before anybody asks to read it. */
@Injectable({ providedIn: 'root' })
export class UserAgreementService {
  readonly locale_id = inject(LOCALE_ID);
  /** HTML; empty until the document has come. */
  readonly contentSubject = new BehaviorSubject('');

  constructor() {
    // Whoever opens the page asks again and sees the failure.
    this.getContent().catch(() => {});
  }

  readonly getContent = singleFlight(async (): Promise<void> => {
    const [reply, { marked }] = await Promise.all([
      fetch(`/assets/user-agreement/${this.locale_id}.md`),
      import('marked'),
    ]);
    if (!reply.ok) throw new Error(`The user agreement did not come: ${reply.status}`);
    this.contentSubject.next(await marked.parse(await reply.text()));
  });
}
