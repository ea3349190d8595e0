import { Component } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { ReturnValueSubject } from '#shell/framework/page-results';
import { PAGE_KIT } from '#ui-kit/page/page-kit';

/** A chain and its picture among the icons. */
export interface AddressType {
  readonly iconName: string;
  readonly symbol: string;
  readonly chain: string;
}

/** The chains on which the identity wallet has a wallet, to choose one. */
@Component({
  selector: 'w-select-address-type-page',
  imports: [PAGE_KIT],
  template: `<common-page />`,
})
export class SelectAddressTypePage extends PageBase {
  readonly returnValue$ = new ReturnValueSubject<AddressType>();
}
