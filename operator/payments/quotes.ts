import type { Device } from '../devices';
import { Refusal } from '../routes';
import type { Store } from '../store';

/** The last prices that each device got. Its next mint or swap uses these prices, or is refused. */
export class Quotes {
  constructor(private readonly store: Store) {}

  remember(device: Device, subject: string, prices: object): void {
    this.store.setFact('quote', `${subject} ${device.id}`, prices);
  }

  latest<Prices>(device: Device, subject: string): Prices | undefined {
    return this.store.fact('quote', `${subject} ${device.id}`);
  }
}

/** The refusal of an order whose prices or terms no longer hold. */
export function outdated(): Refusal {
  return new Refusal('Data has been updated, please resubmit');
}
