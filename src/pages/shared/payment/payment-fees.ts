import { computed, signal, type Signal } from '@angular/core';
import type { ChainConfig, CreateTransactionArgs } from '#chains/chain-contract';
import type { InternalChainService } from '#chains/internal/internal-chain-service';
import type { BinanceChainService, EthereumChainService, TronChainService } from '#chains/outside/index';
import type { EvmPayment, GasInfo } from '#chains/outside/evm-chain-service';
import type { ConfirmDialogInput } from '#shell/framework/dialogs';
import { singleFlight } from '#shell/framework/pacing';
import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';
import { numberFormat } from '#ui-kit/pipes/display-texts';
import { UserFacingError } from '#toolkit/user-facing-error';

/** What a payment costs beside its amount. It is paid in the chain's main asset, whatever the payment moves. */
export type PaymentFee = InternalFee | SpeedFee | TronFee;

/** Everything on which the fee depends. */
export interface FeeSubject {
  readonly isToken: boolean;
  /** An outside chain's token. */
  readonly contractAddress?: string;
  readonly receiveAddress?: string;
  readonly remark?: Record<string, string>;
}

interface Fee {
  /** What must stay in the balance for it, in the main asset's smallest unit. */
  readonly units: Signal<bigint>;
  /** Asks the chain, and fails when the chosen fee cannot do. The user confirms no other fee than the settled one. */
  settle(subject: FeeSubject): Promise<void>;
  /** What the chain's service has to know of it. */
  args(): Partial<CreateTransactionArgs>;
}

/** Everything in which the fees of the kinds of payments differ. */
export interface FeeRules {
  readonly draw: FeeDraw;
  readonly speeds: readonly FeeSpeed[];
  /** Also on Ethereum, whose other payments name a highest price and a tip. */
  readonly hasOneGasPrice?: boolean;
  /** In sun: set aside on Tron for every payment, whatever bandwidth its sender has free. */
  readonly tronReserve?: bigint;
}

export interface FeeDraw {
  readonly factor: bigint;
  /** A fee that comes out higher is drawn again, from the last two. */
  readonly limit: number;
  readonly replacement: number;
  readonly offset: number;
}

export interface FeeSpeed {
  readonly title: string;
  readonly time: string;
  /** "[10, 15]" is one and a half times the price. */
  readonly multiples: readonly [divisor: bigint, multiplier: bigint];
}

/** A speed as the user sees it. */
export interface FeeSpeedOption extends FeeSpeed {
  readonly fee: bigint;
  readonly activeFlag: boolean;
}

/** The speeds to choose from, with the time that each may take. */
const speedsWithin = (fastest: string, standard: string, slowest: string): readonly FeeSpeed[] => [
  { title: $localize`:@@payment.fastest:Fastest`, time: fastest, multiples: [10n, 20n] },
  { title: $localize`:@@payment.standard:Standard`, time: standard, multiples: [10n, 15n] },
  { title: $localize`:@@payment.slowest:Slowest`, time: slowest, multiples: [10n, 10n] },
];

export const TRANSFER_FEES: FeeRules = {
  draw: { factor: 5n, limit: 11_888, replacement: 18_888, offset: 0.528 },
  speeds: speedsWithin(
    $localize`:@@transfer.seconds15:Probably within 15 seconds`,
    $localize`:@@transfer.seconds30:Could be within 30 seconds`,
    $localize`:@@transfer.minute:Estimated 1 minute`,
  ),
};

/** The operator's orders. It takes Ethereum's payments in the form with one gas price. */
export const ORDER_FEES: FeeRules = {
  draw: { factor: 5n, limit: 33_888, replacement: 38_888, offset: 0.528 },
  hasOneGasPrice: true,
  speeds: speedsWithin(
    $localize`:@@orders.seconds15:~15 seconds`,
    $localize`:@@orders.seconds30:~30 seconds`,
    $localize`:@@orders.minute:~1 min`,
  ),
};

/** What other apps ask to have signed; they send it when they like. */
export const REQUEST_FEES: FeeRules = {
  draw: { factor: 6n, limit: 188_000, replacement: 188_000, offset: 0.5 },
  speeds: [TRANSFER_FEES.speeds[1]!],
  tronReserve: 266_000n,
};

/** A random fee above the least one, so that payments do not all look alike. */
export function drawFee(least: bigint, { factor, limit, replacement, offset }: FeeDraw): bigint {
  const first = Math.floor(Number(least * factor) * (0.288 + Math.random()));
  const drawn = BigInt(first > limit ? Math.floor(replacement * (offset + Math.random())) : first);
  return drawn > least ? drawn : least;
}

/** A fee this many times the usual one may mean that the server lies. */
const OUTRAGEOUS = 100n;

/** Warns a user who is about to pay far too much. */
function highFeeWarning(units: bigint, usualUnits: bigint, { decimals, symbol }: ChainConfig): string {
  const [high, usual] = [units, usualUnits].map(
    (some) => `${numberFormat(fromBaseUnits(some, decimals))}\u00a0${symbol}`,
  );
  return $localize`:@@payment.highFee:You would pay a network fee of ${high}:fee:. Usually, ${usual}:usual: is enough.`;
}

/** Asks about a fee far above the usual one. The user may accept the fee long before paying it. */
export const highFeeQuestion = (bodyMessage: string): ConfirmDialogInput => ({
  headerTitle: $localize`:@@payment.highFeeTitle:Very high network fee`,
  bodyMessage,
  confirmText: $localize`:@@payment.payHighFee:Accept this fee`,
  footerTheme: 'warn',
});

/** An internal chain: the user may choose any fee that is not below the least. */
export class InternalFee implements Fee {
  readonly family = 'internal';
  /** The least fee; 0 until the chain has named it. */
  readonly larkspireDefaultFee = signal(0n);
  readonly larkspireUseFee = signal(0n);
  readonly units = this.larkspireUseFee.asReadonly();
  /** What the user is offered. Far more than that is a slip of the finger. */
  suggestion = 0n;

  constructor(
    private readonly service: InternalChainService,
    private readonly draw: FeeDraw,
  ) {}

  /** What the last remark costs. On some chains every answer differs: asked again and again, the fee would only rise. */
  private remarked?: { readonly text: string; readonly least: bigint };

  /** The chain did not name its least fee at the last try. */
  readonly isUnanswered = signal(false);

  /** Asks for the least fee once, however many wait for it: on some chains every answer differs. */
  readonly initialize = singleFlight(async () => {
    this.isUnanswered.set(true);
    const least = BigInt(await this.service.getTransferTransactionMinFee());
    this.isUnanswered.set(false);
    this.larkspireDefaultFee.set(least);
    this.suggestion = drawFee(least, this.draw);
    this.larkspireUseFee.set(this.suggestion);
  });

  async settle({ remark }: FeeSubject): Promise<void> {
    if (!this.larkspireDefaultFee()) await this.initialize();
    if (this.larkspireUseFee() < this.larkspireDefaultFee()) throw this.tooLow();
    if (!remark) return;
    // The chain charges by the byte: a remark may cost more than the fee covers.
    const text = JSON.stringify(remark);
    if (this.remarked?.text !== text) {
      this.remarked = { text, least: BigInt(await this.service.getTransferTransactionMinFee(remark)) };
    }
    const { least } = this.remarked;
    if (this.larkspireUseFee() < least) this.larkspireUseFee.set(least);
  }

  /** Whether the server names a fee so far above the chain's that it may lie. */
  isOutrageous(least: string): boolean {
    return BigInt(least) > this.suggestion * OUTRAGEOUS;
  }

  warningOf(units: bigint): string {
    return highFeeWarning(units, this.suggestion, this.service.config);
  }

  /** Takes over the higher fee that the chain has asked for, so that the next try pays it. */
  raise(least: string): Error {
    this.larkspireDefaultFee.set(BigInt(least));
    this.larkspireUseFee.set(BigInt(least));
    return this.tooLow();
  }

  private tooLow(): Error {
    const least = this.textOf(this.larkspireDefaultFee());
    const { symbol } = this.service.config;
    return new UserFacingError(
      $localize`:@@payment.leastFee:The fee must be at least ${least}:fee: ${symbol}:symbol:`,
    );
  }

  /** In whole coins. */
  textOf(units: bigint): string {
    return trimZeros(fromBaseUnits(units, this.service.config.decimals));
  }

  args(): Partial<CreateTransactionArgs> {
    return { fee: String(this.larkspireUseFee()) };
  }
}

/** In wei: what goes to the forger of a block on Ethereum, and what is set aside for it, should prices rise. */
const TIP = 1_000_000_000n;
const TIP_RESERVE = 1_500_000_000n;

interface Gas extends GasInfo {
  /** Of one gas, in wei. */
  readonly price: bigint;
}

const scale = (value: bigint, [divisor, multiplier]: FeeSpeed['multiples']): bigint =>
  (value / divisor) * multiplier;

/** Ethereum and BNB Smart Chain: who pays more is served sooner. */
export class SpeedFee implements Fee {
  readonly family = 'speeds';
  private readonly chosen = signal(this.speeds[1] ?? this.speeds[0]!);
  private readonly isToken = signal(false);
  private readonly usualGas: Gas = {
    generalGas: 21_000,
    contractGas: 210_000,
    price: this.hasTip ? (this.usualPrice * 3n) / 2n : this.usualPrice,
  };
  /** The usual ones at first: there are fees to be seen before the server has answered. */
  private readonly gas = signal(this.usualGas);

  /** The speeds to choose from. */
  readonly bscFeeArr = computed(() =>
    this.speeds.map((speed): FeeSpeedOption => {
      return { ...speed, fee: this.feeAt(speed), activeFlag: speed === this.chosen() };
    }),
  );
  readonly units = computed(() => this.feeAt(this.chosen()));

  /**
   * @param hasTip as Ethereum's payments have it
   * @param usualPrice of one gas, in wei
   */
  constructor(
    private readonly service: EthereumChainService | BinanceChainService,
    private readonly hasTip: boolean,
    private readonly speeds: readonly FeeSpeed[],
    private readonly usualPrice: bigint,
  ) {}

  private limitOf({ generalGas, contractGas }: Gas): bigint {
    return BigInt(this.isToken() ? contractGas : generalGas);
  }

  private feeAt({ multiples }: FeeSpeed, gas = this.gas()): bigint {
    const limit = this.limitOf(gas);
    return this.hasTip
      ? (gas.price + scale(TIP_RESERVE, multiples)) * limit
      : scale(limit * gas.price, multiples);
  }

  private get usualFee(): bigint {
    return this.feeAt(this.chosen(), this.usualGas);
  }

  /** Whether the server names so high a price that it may lie. */
  isOutrageous(units: bigint): boolean {
    return units > this.usualFee * OUTRAGEOUS;
  }

  warningOf(units: bigint): string {
    return highFeeWarning(units, this.usualFee, this.service.config);
  }

  onEthFeeClick({ title }: FeeSpeed): void {
    this.chosen.set(this.speeds.find((speed) => speed.title === title)!);
  }

  async settle({ isToken }: FeeSubject): Promise<void> {
    this.isToken.set(isToken);
    const [limits, price] = await Promise.all([this.service.getGasInfo(), this.service.getGasPrice()]);
    this.gas.set({ ...limits, price: this.highest(price) });
  }

  /**
   * Settles the fee of exactly this transfer: its receiver or contract may need more gas than others. Where the chosen
   * speed covers a price that has risen, and a quarter more, the one on the form stays: an order of "all" leaves no room.
   */
  async settleTransfer(transfer: EvmPayment): Promise<void> {
    this.isToken.set(transfer.assetType !== this.service.config.symbol);
    const { gasLimit, gasPrice } = await this.service.prepareTransfer(transfer);
    const [seen, present] = [this.gas().price, this.highest(gasPrice)];
    const offered = scale(seen, this.chosen().multiples);
    const isCovered = !this.hasTip && seen < present && 4n * offered >= 5n * present;
    this.gas.set({ generalGas: gasLimit, contractGas: gasLimit, price: isCovered ? seen : present });
  }

  /** Ethereum's price may double until the payment is in a block. */
  private highest(price: string | number): bigint {
    return BigInt(price) * (this.hasTip ? 2n : 1n);
  }

  args(): Partial<CreateTransactionArgs> {
    const { multiples } = this.chosen();
    const price = this.hasTip
      ? { maxPriorityFeePerGas: String(scale(TIP, multiples)) }
      : { gasPrice: String(scale(this.gas().price, multiples)) };
    return { ...price, fee: String(this.units()) };
  }
}

/**
 * In sun: the bandwidth of a transfer of TRX and of a token where none is free, the energy of a token's contract, a new
 * account.
 */
const BANDWIDTH = { coin: 271_000n, token: 345_000n };
const ENERGY = 10_000_000n;
const ACTIVATION = 1_100_000n;

/** Tron: nothing to choose, but much that the fee depends on. */
export class TronFee implements Fee {
  readonly family = 'tron';
  private readonly isToken = signal(false);
  /** The receiver has none of the token, which takes twice the energy; or, for TRX, no account yet. */
  private readonly isNewReceiver = signal(false);
  readonly tronAddressNotActive = computed(() => this.isNewReceiver() && !this.isToken());
  /** Bandwidth that the sender has left today, by its price. */
  private readonly free = signal(0n);
  private subject = '';

  /** What the transfer's bandwidth costs. Without that, nodes refuse it. */
  readonly bandwidth = computed(() => {
    const needed = this.isToken() ? BANDWIDTH.token : BANDWIDTH.coin;
    return this.free() < needed ? needed : 0n;
  });

  readonly units = computed(() => {
    if (this.tronAddressNotActive()) return (this.reserve ?? 0n) + ACTIVATION;
    const bandwidth = this.reserve ?? this.bandwidth();
    if (!this.isToken()) return bandwidth;
    return bandwidth + (this.isNewReceiver() ? 2n * ENERGY : ENERGY);
  });

  constructor(
    private readonly service: TronChainService,
    private readonly sender: string,
    private readonly reserve?: bigint,
  ) {}

  async settle({ isToken, contractAddress = '', receiveAddress = '' }: FeeSubject): Promise<void> {
    const subject = `${receiveAddress} ${contractAddress}`;
    this.isToken.set(isToken);
    if (this.subject !== subject) this.isNewReceiver.set(false);
    this.subject = subject;
    const isKnown = () =>
      isToken
        ? this.service.hasToken(receiveAddress, contractAddress)
        : this.service.isAddressActive(receiveAddress);
    const [free, isOld] = await Promise.all([
      this.service.getAddressBandwidth(this.sender, true),
      !receiveAddress || isKnown(),
    ]);
    this.free.set(BigInt(free));
    if (this.subject === subject) this.isNewReceiver.set(!isOld);
  }

  args(): Partial<CreateTransactionArgs> {
    return {};
  }
}
