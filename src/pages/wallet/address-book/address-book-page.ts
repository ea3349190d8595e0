import { Component } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** The saved addresses. Opened with a `chain` (and its `symbol`), a tap answers an address of that chain. */
@Component({
  selector: 'w-address-book-page',
  imports: [PAGE_KIT],
  template: `<common-page />`,
})
export class AddressBookPage extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<{ readonly selectAddress: string }>();
}
