import { inject, Injectable, LOCALE_ID } from '@angular/core';
import { BehaviorSubject } from 'rxjs';
import { singleFlight } from '#shell/framework/pacing';

/** The user agreement in the app's language. It begins to load when the service is created. */
@Injectable({ providedIn: 'root' })
export class UserAgreementService {
  readonly locale_id = inject(LOCALE_ID);
  /** HTML; empty until the document has loaded. */
  readonly contentSubject = new BehaviorSubject('');

  constructor() {
    // The page with the agreement loads it again, and shows the failure.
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
