import { parseDecimal, toBaseUnits } from '#toolkit/exact-numbers';
import { demand } from '../routes';
import type { Store } from '../store';

/** The initial terms, which the operator's page can change. All are decimal texts, and amounts are in whole coins. */
const defaults = {
  mintMinimum: '10',
  mintMaximum: '10000',
  /** A gift with every mint, in the receiving chain's main asset. */
  mintGift: '0.1',
  redemptionMinimum: '10',
  redemptionMaximum: '10000',
  /** How many tokens one ZUSK gives. */
  redemptionRatio: '0.98',
  /** Subtracted from what is paid out. */
  redemptionFee: '1',
};

export type PaymentSetting = keyof typeof defaults;
export type PaymentTerms = Readonly<Record<PaymentSetting, string>>;

/** The decimals of limits, fees and statistics, whatever decimals the coin itself has. */
export const OPERATOR_DECIMALS = 8;

export class PaymentSettings {
  constructor(private readonly store: Store) {}

  get terms(): PaymentTerms {
    return { ...defaults, ...this.store.fact<Partial<PaymentTerms>>('payments', 'settings') };
  }

  /** When the terms were last changed, in milliseconds since 1970. */
  get changed(): number {
    return this.store.fact<number>('payments', 'settings changed') ?? 0;
  }

  change(values: Readonly<Record<string, unknown>>): PaymentTerms {
    const terms: Record<string, string> = { ...this.terms };
    for (const [name, value] of Object.entries(values)) {
      demand(name in defaults && /^\d{1,12}(\.\d{1,8})?$/.test(String(value)), `PARAMETER ERROR, ${name}`);
      terms[name] = String(value);
    }
    if (Object.entries(this.terms).some(([name, value]) => terms[name] !== value)) {
      this.store.setFact('payments', 'settings', terms);
      this.store.setFact('payments', 'settings changed', Date.now());
    }
    return this.terms;
  }

  /** A setting as the wallet reads it: a whole number, with `OPERATOR_DECIMALS`. */
  units(name: PaymentSetting): string {
    return String(toBaseUnits(this.terms[name], OPERATOR_DECIMALS));
  }

  fraction(name: PaymentSetting) {
    return parseDecimal(this.terms[name]);
  }
}
