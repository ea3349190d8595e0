import type { Device } from '../devices';
import { Refusal } from '../routes';
import type { Store } from '../store';

/** What a device was told last about prices: its next order is carried out on these terms, or refused. */
export class Quotes {
  constructor(private readonly store: Store) {}

  tell(device: Device, subject: string, prices: object): void {
    this.store.setFact('quote', `${subject} ${device.id}`, prices);
  }

  told<Prices>(device: Device, subject: string): Prices | undefined {
    return this.store.fact('quote', `${subject} ${device.id}`);
  }
}

export function outdated(): Refusal {
  return new Refusal('Data has been updated, please resubmit');
}
