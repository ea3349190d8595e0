import { Component } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** Answers what a QR code holds, for `readScannedAddress` and `readScannedInviteCode`. */
@Component({
  selector: 'w-scanner-page',
  imports: [PAGE_KIT],
  template: `<common-page />`,
})
export class ScannerPage extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<unknown>();
  readonly specificReturnPages = new Set<object>();
}
