import type { Device } from '../devices';
import { Refusal } from '../routes';
import type { Store } from '../store';

/** The prices that each device was told last. Its next order uses these, or is refused. */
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
