import { Component } from '@angular/core';

/** Stands in the place of an address that is not the wallet's own. */
@Component({
  selector: 'w-foreign-address',
  template: `
    <p role="alert" i18n="@@receive.foreign">
      The stored address does not belong to this wallet's key. Someone may have changed the data on this
      device. Do not receive anything here: restore the wallet from its mnemonic or private key.
    </p>
  `,
  host: { class: 'bg-error/10 text-error block rounded-xl px-4 py-2.5 text-start text-sm' },
})
export class ForeignAddressComponent {}
