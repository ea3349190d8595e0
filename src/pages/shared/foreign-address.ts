import { Component } from '@angular/core';

export const foreignAddressText = $localize`:@@receive.foreign:The stored address does not belong to this wallet. Someone may have changed the data on this device. Restore the wallet from its mnemonic or private key.`;

/** Shown in place of an address that is not the wallet's own. */
@Component({
  selector: 'w-foreign-address',
  template: ` <p role="alert">{{ text }}</p> `,
  host: {
    class:
      'bg-[color-mix(in_srgb,var(--color-error)_10%,white)] text-error block rounded-xl px-4 py-2.5 text-start text-sm',
  },
})
export class ForeignAddressComponent {
  protected readonly text = foreignAddressText;
}
