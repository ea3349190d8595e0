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

/** The fee of a payment, always in the chain's main asset. */
export type PaymentFee = InternalFee | SpeedFee | TronFee;

/** The data of a payment from which `settle` determines the fee. */
export interface FeeSubject {
  readonly isToken: boolean;
  /** An outside chain's token. */
  readonly contractAddress?: string;
  readonly receiveAddress?: string;
  readonly remark?: Record<string, string>;
}

interface Fee {
  /** The fee in the main asset's smallest unit. For tokens on Tron, `fundsError` asks for less. */
  readonly units: Signal<bigint>;
  /** Determines the fee for this payment. May throw, for example if the chosen fee is below the minimum. */
  settle(subject: FeeSubject): Promise<void>;
  /** The fee as arguments for the chain's `createTransaction`. */
  args(): Partial<CreateTransactionArgs>;
}

/** How the fees of transfers, orders and other apps' requests differ. */
export interface FeeRules {
  readonly draw: FeeDraw;
  readonly speeds: readonly FeeSpeed[];
  /** Whether payments on Ethereum have a single gas price instead of a maximum price and a tip. */
  readonly hasOneGasPrice?: boolean;
  /** Set aside on Tron for every payment, in sun, even if its sender has free bandwidth. */
  readonly tronReserve?: bigint;
}

export interface FeeDraw {
  readonly factor: bigint;
  /** If the random fee exceeds this limit, a new one is drawn around `replacement`. */
  readonly limit: number;
  readonly replacement: number;
  readonly offset: number;
}

export interface FeeSpeed {
  readonly title: string;
  readonly time: string;
  /**
   * The gas price, or the tip if there is one, is divided by the first number and multiplied by the second: [10, 15]
   * means 1.5 times as much.
   */
  readonly multiples: readonly [divisor: bigint, multiplier: bigint];
}

/** A speed as the user sees it. */
export interface FeeSpeedOption extends FeeSpeed {
  readonly fee: bigint;
  readonly activeFlag: boolean;
}

/** The speeds to choose from, with a text for the time that each may take. */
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

/** The rules for the operator's orders. The operator expects Ethereum payments with a single gas price. */
export const ORDER_FEES: FeeRules = {
  draw: { factor: 5n, limit: 33_888, replacement: 38_888, offset: 0.528 },
  hasOneGasPrice: true,
  speeds: speedsWithin(
    $localize`:@@orders.seconds15:~15 seconds`,
    $localize`:@@orders.seconds30:~30 seconds`,
    $localize`:@@orders.minute:~1 min`,
  ),
};

/** The rules for transactions that other apps ask the user to sign, and may send much later. */
export const REQUEST_FEES: FeeRules = {
  draw: { factor: 6n, limit: 188_000, replacement: 188_000, offset: 0.5 },
  speeds: [TRANSFER_FEES.speeds[1]!],
  tronReserve: 266_000n,
};

/** A random fee, but at least the minimum fee, so that payments do not all look alike. */
export function drawFee(least: bigint, { factor, limit, replacement, offset }: FeeDraw): bigint {
  const first = Math.floor(Number(least * factor) * (0.288 + Math.random()));
  const drawn = BigInt(first > limit ? Math.floor(replacement * (offset + Math.random())) : first);
  return drawn > least ? drawn : least;
}

/** A fee more than this many times the usual one may mean that the server lies. */
const OUTRAGEOUS = 100n;

/** The text that warns a user who is about to pay far too much. */
function highFeeWarning(units: bigint, usualUnits: bigint, { decimals, symbol }: ChainConfig): string {
  const [high, usual] = [units, usualUnits].map(
    (some) => `${numberFormat(fromBaseUnits(some, decimals))}\u00a0${symbol}`,
  );
  return $localize`:@@payment.highFee:You would pay a network fee of ${high}:fee:. Usually, ${usual}:usual: is enough.`;
}

/**
 * The question about a fee far above the usual one. Its button says "accept", not "pay", because the payment may follow
 * later.
 */
export const highFeeQuestion = (bodyMessage: string): ConfirmDialogInput => ({
  headerTitle: $localize`:@@payment.highFeeTitle:Very high network fee`,
  bodyMessage,
  confirmText: $localize`:@@payment.payHighFee:Accept this fee`,
  footerTheme: 'warn',
});

/** Internal chains: the user may choose any fee from the minimum fee up. */
export class InternalFee implements Fee {
  readonly family = 'internal';
  /** The minimum fee; 0 until the chain has answered. */
  readonly larkspireDefaultFee = signal(0n);
  /** The chosen fee. */
  readonly larkspireUseFee = signal(0n);
  readonly units = this.larkspireUseFee.asReadonly();
  /** The fee that the form suggests at first. A much higher one may be a typing mistake. */
  suggestion = 0n;

  constructor(
    private readonly service: InternalChainService,
    private readonly draw: FeeDraw,
  ) {}

  /** The minimum fee for the last remark. It may differ from request to request, and each request could raise the fee. */
  private remarked?: { readonly text: string; readonly least: bigint };

  /** Whether the last run of `initialize` has failed, or is still in progress. */
  readonly isUnanswered = signal(false);

  /** Requests the minimum fee, once for simultaneous callers, because it may differ from request to request. */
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

  /** Whether the server asks for so high a fee that it may lie. */
  isOutrageous(least: string): boolean {
    return BigInt(least) > this.suggestion * OUTRAGEOUS;
  }

  warningOf(units: bigint): string {
    return highFeeWarning(units, this.suggestion, this.service.config);
  }

  /** Adopts a higher minimum fee after a refusal, so that the next try pays it. Returns the error for the user. */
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

  /** An amount of the main asset in whole coins. */
  textOf(units: bigint): string {
    return trimZeros(fromBaseUnits(units, this.service.config.decimals));
  }

  args(): Partial<CreateTransactionArgs> {
    return { fee: String(this.larkspireUseFee()) };
  }
}

// Ethereum's tip for the block's maker in wei per gas, and the larger sum set aside for it in case prices rise
const TIP = 1_000_000_000n;
const TIP_RESERVE = 1_500_000_000n;

interface Gas extends GasInfo {
  /** The price of one gas, in wei. For payments with a tip, it includes a reserve in case prices rise. */
  readonly price: bigint;
}

const scale = (value: bigint, [divisor, multiplier]: FeeSpeed['multiples']): bigint =>
  (value / divisor) * multiplier;

/** Ethereum and BNB Smart Chain: a higher fee makes the payment faster. */
export class SpeedFee implements Fee {
  readonly family = 'speeds';
  private readonly chosen = signal(this.speeds[1] ?? this.speeds[0]!);
  private readonly isToken = signal(false);
  private readonly usualGas: Gas = {
    generalGas: 21_000,
    contractGas: 210_000,
    price: this.hasTip ? (this.usualPrice * 3n) / 2n : this.usualPrice,
  };
  /** Begins with usual values, so that the form can show fees before the server has answered. */
  private readonly gas = signal(this.usualGas);

  /** The speeds to choose from. */
  readonly bscFeeArr = computed(() =>
    this.speeds.map((speed): FeeSpeedOption => {
      return { ...speed, fee: this.feeAt(speed), activeFlag: speed === this.chosen() };
    }),
  );
  readonly units = computed(() => this.feeAt(this.chosen()));

  /**
   * @param hasTip whether payments name a maximum price and a tip, as transfers on Ethereum do
   * @param usualPrice the usual price of one gas, in wei
   */
  constructor(
    private readonly service: EthereumChainService | BinanceChainService,
    private readonly hasTip: boolean,
    private readonly speeds: readonly FeeSpeed[],
    private readonly usualPrice: bigint,
  ) {}

  private gasLimitOf({ generalGas, contractGas }: Gas): bigint {
    return BigInt(this.isToken() ? contractGas : generalGas);
  }

  private feeAt({ multiples }: FeeSpeed, gas = this.gas()): bigint {
    const limit = this.gasLimitOf(gas);
    return this.hasTip
      ? (gas.price + scale(TIP_RESERVE, multiples)) * limit
      : scale(limit * gas.price, multiples);
  }

  private get usualFee(): bigint {
    return this.feeAt(this.chosen(), this.usualGas);
  }

  /** Whether the fee is so high that the server may lie. */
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
    this.gas.set({ ...limits, price: this.withReserve(price) });
  }

  /**
   * Sets the fee for exactly this transfer: its receiver or contract may need more gas than others. Payments without a
   * tip keep the chosen gas price if it is still a quarter above the risen one: a payment of "all" has nothing left for
   * a higher price.
   */
  async settleTransfer(transfer: EvmPayment): Promise<void> {
    this.isToken.set(transfer.assetType !== this.service.config.symbol);
    const { gasLimit, gasPrice } = await this.service.prepareTransfer(transfer);
    const [seen, present] = [this.gas().price, this.withReserve(gasPrice)];
    const offered = scale(seen, this.chosen().multiples);
    const isCovered = !this.hasTip && seen < present && 4n * offered >= 5n * present;
    this.gas.set({ generalGas: gasLimit, contractGas: gasLimit, price: isCovered ? seen : present });
  }

  /** With a tip, allows for the price to double before the payment is in a block. */
  private withReserve(price: string | number): bigint {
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

// Costs on Tron, in sun: the bandwidth of a transfer if the sender has too little left, the energy for a token's
// contract, and the activation of a new account
const BANDWIDTH = { coin: 271_000n, token: 345_000n };
const ENERGY = 10_000_000n;
const ACTIVATION = 1_100_000n;

/** Tron: the user can't choose the fee. */
export class TronFee implements Fee {
  readonly family = 'tron';
  private readonly isToken = signal(false);
  /**
   * Whether the receiver has none of the token yet, which doubles the energy; or, for TRX, no account yet. Also true if
   * only the request for this has failed.
   */
  private readonly isNewReceiver = signal(false);
  readonly tronAddressNotActive = computed(() => this.isNewReceiver() && !this.isToken());
  /** The bandwidth that the sender has left, as its price in sun. */
  private readonly freeBandwidth = signal(0n);
  /** The receiver and token of the last call of `settle`. */
  private subject = '';

  /**
   * The price of the transfer's bandwidth in sun, 0 if the sender has enough left. If the sender can't pay it, nodes
   * refuse the transfer.
   */
  readonly bandwidth = computed(() => {
    const needed = this.isToken() ? BANDWIDTH.token : BANDWIDTH.coin;
    return this.freeBandwidth() < needed ? needed : 0n;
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
    this.freeBandwidth.set(BigInt(free));
    if (this.subject === subject) this.isNewReceiver.set(!isOld);
  }

  args(): Partial<CreateTransactionArgs> {
    return {};
  }
}
