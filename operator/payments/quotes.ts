import type { Device } from '../devices';
import { Refusal } from '../routes';
import type { Store } from '../store';

/** What a device was told last about a price: its next order is carried out on these terms, or refused. */
export class Quotes {
  constructor(private readonly store: Store) {}

  tell(device: Device, subject: string, price: object): void {
    this.store.setFact('quote', `${subject} ${device.id}`, JSON.stringify(price));
  }

  demandHolds(device: Device, subject: string, price: object): void {
    const told = this.store.fact<string>('quote', `${subject} ${device.id}`);
    if (told !== undefined && told !== JSON.stringify(price)) throw outdated();
  }
}

export function outdated(): Refusal {
  return new Refusal('Data has been updated, please resubmit');
}
