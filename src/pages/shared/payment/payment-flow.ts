import { inject, Injectable } from '@angular/core';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import { ChainService } from '#chains/chain-service';
import {
  FROM_TYPE,
  type ChainServiceInterface,
  type CreatedTransaction,
  type CreateTransactionArgs,
  type EarlierPayment,
  type SentTransaction,
} from '#chains/chain-contract';
import type { OutsideChain } from '#chains/chain-configs';
import { CHAIN_NAME, isEvmChain, isInternalChain } from '#chains/vocabulary/chain-names';
import type { InternalChain } from '#chains/vocabulary/genesis-identities';
import { isNamedTruly, isSameContract } from '#chains/vocabulary/known-tokens';
import { showFailure } from '#pages/shared/failures';
import { NetworkPlugin } from '#shell/device/network';
import { StandardDialogs } from '#shell/framework/dialogs';
import { Environment } from '#shell/framework/environment';
import { FetchError } from '#shell/framework/fetch-service';
import { LoggerService } from '#shell/framework/logger';
import { toBaseUnits } from '#toolkit/exact-numbers';
import { UserFacingError } from '#toolkit/user-facing-error';
import { FeeError } from '#wallet/client/wallet-fetch-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey } from '#wallet/stores/wallet-records';
import { fundsError, spendable } from './amount-rules';
import {
  highFeeQuestion,
  InternalFee,
  SpeedFee,
  TronFee,
  type FeeRules,
  type PaymentFee,
} from './payment-fees';
import {
  PAYMENT_DETAILS_PAGE_STATUS,
  paySecretOf,
  type PayPasswordCheckEntry,
  type PaymentDetailInput,
} from './payment-records';

/** A payment as a page requests it. */
export interface Payment {
  readonly chain: string;
  /** The key of the payer's address. */
  readonly addressKey: AddressKey;
  readonly assetType: string;
  /** The amount in whole coins, as typed, or `ALL`. */
  readonly amount: string;
  readonly receiveAddress: string;
  readonly remark?: Record<string, string>;
  readonly fee: PaymentFee;
  /** The asset that an order pays. The user may not have added it, so the stored assets may not contain it. */
  readonly order?: OrderedAsset;
}

export interface OrderedAsset {
  /** The contract of an outside chain's token. */
  readonly contractAddress?: string;
  /** The decimals with which the amount was typed. */
  readonly decimals: number;
}

/** The balances of an address, in smallest units. */
export interface Holdings {
  readonly balance: bigint;
  /** The balance of the chain's main asset, which pays the fee. */
  readonly mainBalance: bigint;
  /** The decimals of the asset that is paid. */
  readonly decimals: number;
}
/** As `amount`, stands for the whole balance, less the fee if the same asset pays it. */
export const ALL = 'all';
/** Marks payments for orders of all kinds. On Ethereum, it gives them a single gas price, as the operator expects. */
const ONE_GAS_PRICE = FROM_TYPE.MINT;

/** A checked payment, ready for the user to confirm. It contains the payer's keys. */
export interface PreparedPayment {
  readonly detail: PaymentDetailInput;
  readonly args: CreateTransactionArgs;
  readonly fee: PaymentFee;
}

/** A signed transaction. It can be sent several times, but is paid only once. */
export interface SignedTransaction extends SentTransaction {
  readonly chain: string;
  readonly fee?: PaymentFee;
}

/** The result of sending a payment. */
type Delivery =
  | { readonly state: 'taken' }
  | { readonly state: 'unknown' }
  | { readonly state: 'refused'; readonly reason: unknown };

const expiredText = $localize`:@@payment.expired:The payment has expired without being confirmed. Check your transactions before you pay again`;
const repeatedText = $localize`:@@payment.repeated:Since your first try, you have paid the same amount to the same receiver, perhaps from another phone. If you send this payment too, you pay twice.`;
const refusedText = $localize`:@@payment.refused:The payment was not accepted`;
export const outdatedText = $localize`:@@payment.outdated:Data has been updated, please resubmit`;

const arrivedText = $localize`:@@chains.refused-arrived:An earlier payment that was not confirmed has gone through after all. Check your transactions before you pay again.`;
const openText = $localize`:@@chains.refused-open:Your previous payment to this address was not confirmed, but may have gone through. Ask the receiver before you pay again.`;
const openElsewhereText = $localize`:@@chains.refused-elsewhere:Your previous payment from this address was not confirmed, but may have gone through. Ask its receiver, or check your order history, before you pay again.`;
/**
 * Replaces `openText` for orders. They pay to the operator, so users can't ask the receiver, but can look at the
 * order's history.
 */
const openOrderText = $localize`:@@chains.refused-order:Your previous payment to this address was not confirmed, but may have gone through. Check your order history before you pay again.`;

function earlierTextOf(earlier: EarlierPayment, isOrder: boolean): string {
  if (earlier === 'arrived') return arrivedText;
  if (earlier === 'openElsewhere') return openElsewhereText;
  return isOrder ? openOrderText : openText;
}

/** Sends a signed transaction, and returns whether it was accepted. */
export type Broadcast = (payment: SignedTransaction) => Promise<unknown>;

/** Makes payments in these steps: `prepare`, let the user confirm, `sign`, `deliver`. */
@Injectable({ providedIn: 'root' })
export class PaymentFlow {
  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  private readonly dialogs = inject(StandardDialogs);
  private readonly environment = inject(Environment);
  private readonly console = inject(LoggerService).createLoggerForService(this, 'payment');

  /** Creates the fee for a page's payments from an address. */
  feeOf(chain: string, address: string, rules: FeeRules): PaymentFee {
    const { draw, speeds, hasOneGasPrice, tronReserve } = rules;
    if (chain === CHAIN_NAME.Tron)
      return new TronFee(this.chains.getChainService(chain), address, tronReserve);
    if (isEvmChain(chain)) {
      const usualPrice = BigInt(this.environment.binanceGasPrice);
      const service = this.chains.getChainService(chain);
      const hasTip = chain === CHAIN_NAME.Ethereum && !hasOneGasPrice;
      return new SpeedFee(service, hasTip, speeds, usualPrice);
    }
    return new InternalFee(this.chains.getChainService(chain as InternalChain), draw);
  }

  /** Why a payment to this address would be lost, as a text for the user. Undefined if nothing speaks against it. */
  async receiverError({
    chain,
    addressKey,
    receiveAddress,
    order,
  }: Pick<Payment, 'chain' | 'addressKey' | 'receiveAddress' | 'order'>): Promise<string | undefined> {
    const { assets } = await this.walletStore.getPublicAddressInfo(addressKey);
    const contracts = [...assets, { ...order }].flatMap(({ contractAddress }) => contractAddress || []);
    const service: ChainServiceInterface = this.chains.getChainService(chain);
    return (await service.isDeadEnd(receiveAddress, contracts))
      ? $localize`:@@payment.deadEnd:Nobody holds the key to this address. Anything sent to it is lost`
      : undefined;
  }

  /**
   * Checks whether a payment can be made now, and determines its fee. Throws a `UserFacingError` if it cannot be made,
   * and other errors, for example, if the chain does not answer.
   */
  async prepare({ chain, addressKey, fee, order, ...payment }: Payment): Promise<PreparedPayment> {
    if (!NetworkPlugin.getOnlineStatus$().value) {
      throw new UserFacingError($localize`:@@payment.offline:Network not connected`);
    }
    const { assetType, receiveAddress, remark } = payment;
    const lossText = await this.receiverError({ chain, addressKey, receiveAddress, order });
    if (lossText) throw new UserFacingError(lossText);
    const { symbol, decimals } = this.chains.getChainInfo(chain);
    const { address, assets, mnemonic, privateKey } = await this.walletStore.getChainAddressInfo(addressKey);
    const isToken = assetType !== symbol;
    // The user may have listed another token with the same name.
    const stored = assets.find((asset) =>
      order?.contractAddress
        ? isSameContract(chain, asset.contractAddress, order.contractAddress)
        : asset.assetType === assetType,
    );
    const { contractAddress } = order ?? stored ?? {};
    if (isToken && contractAddress && (await this.isMisnamed(chain, contractAddress, assetType))) {
      throw new UserFacingError(
        $localize`:@@payment.contract:The contract stored for ${assetType}:asset: belongs to another token. Add the right one to your token list`,
      );
    }
    const [larkspirePasswordPublicKey, holdings] = await Promise.all([
      this.getPayPasswordKey(chain, address),
      this.getHoldings(chain, address, assetType, contractAddress),
      fee.family !== 'speeds' && fee.settle({ isToken, contractAddress, receiveAddress, remark }),
    ]);

    const { balance, mainBalance, decimals: contractDecimals } = holdings;
    if (stored) {
      this.publish(chain, address, { [symbol]: String(mainBalance), [stored.assetType]: String(balance) });
    }
    const funds = { balance, mainBalance, isToken, symbol, fee };
    // If the decimals have changed since the user typed the amount, the payment would not be what they meant.
    if (order && order.decimals !== contractDecimals) throw new UserFacingError(outdatedText);
    if (stored && !stored.useDefaultDecimals && Number(stored.decimals) !== contractDecimals) {
      throw new UserFacingError(
        $localize`:@@payment.decimals:The decimals of ${assetType}:asset: have changed. Remove it from your token list and add it again`,
      );
    }
    const wanted = () =>
      payment.amount === ALL ? spendable(funds) : toBaseUnits(payment.amount, contractDecimals);
    const transferNow = () => ({ receiveAddress, assetType, amount: String(wanted()) });
    // Nodes estimate no gas for an amount that the sender does not have.
    if (fee.family === 'speeds' && wanted() <= balance) {
      await fee.settleTransfer({ ...transferNow(), sendAddress: address, contractAddress });
    }
    const problem = fundsError(wanted(), funds);
    if (problem) throw new UserFacingError(problem);

    const transfer = transferNow();
    const keys = larkspirePasswordPublicKey === undefined ? { privateKey } : { mainSecret: mnemonic, remark };
    const feeInfo = { fee: String(fee.units()), symbol, decimals, mainBalance: String(mainBalance) };
    return {
      fee,
      args: {
        ...transfer,
        ...keys,
        ...fee.args(),
        sendAddress: address,
        contractAddress,
        fromType: order && ONE_GAS_PRICE,
      },
      detail: {
        ...transfer,
        ...feeInfo,
        chain,
        senderAddress: address,
        contractDecimals,
        mnemonic,
        larkspirePasswordPublicKey,
        status: PAYMENT_DETAILS_PAGE_STATUS.TransferDetails,
      },
    };
  }

  /**
   * Whether a known token's contract is stored under another name. A thief of the locked device could have stored it, so
   * that "3 USDC" would pay 3 WBTC. `isDeadEnd` recognises known contracts in every spelling.
   */
  private async isMisnamed(chain: string, contract: string, name: string): Promise<boolean> {
    return !isNamedTruly(chain, contract, name) && this.serviceOf({ chain }).isDeadEnd(contract, []);
  }

  /**
   * The public key of the address's pay password, empty if it has none. Undefined on outside chains. Throws if the
   * address is frozen.
   */
  async getPayPasswordKey(chain: string, address: string): Promise<string | undefined> {
    if (!isInternalChain(chain)) return undefined;
    const { isFreezed, secondPublicKey } = await this.chains.getChainService(chain).getAddressInfo(address);
    if (isFreezed)
      throw new UserFacingError($localize`:@@payment.frozen:The frozen address cannot be transferred`);
    return secondPublicKey ?? '';
  }

  /** Asks the chain for the current balances, and for the token's decimals, which the stored record may lack. */
  async getHoldings(chain: string, address: string, assetType: string, contract?: string): Promise<Holdings> {
    const { service, symbol, decimals } = this.chains.getChainInfo(chain);
    const [main, token] = await Promise.all([
      service.getAddressBalance(address, true),
      assetType === symbol ? undefined : this.getTokenBalance(chain, address, assetType, contract),
    ]);
    const mainBalance = BigInt(main);
    return token ? { mainBalance, ...token } : { mainBalance, balance: mainBalance, decimals };
  }

  /** Updates the balances on all pages, which would otherwise show the old ones until the next refresh. */
  private publish(chain: string, address: string, read: Readonly<Record<string, string>>): void {
    const known = this.chains.getChainBalanceSubject(chain).value[address];
    if (known) this.chains.updateChainBalance(chain, address, { ...known, ...read });
  }

  private async getTokenBalance(
    chain: string,
    address: string,
    assetType: string,
    contract = '',
  ): Promise<Omit<Holdings, 'mainBalance'>> {
    if (isInternalChain(chain)) {
      const service = this.chains.getChainService(chain);
      const { magic, decimals } = service.config;
      const holdings = await service.getAddressAssets(address);
      return { balance: BigInt(holdings?.assets[magic]?.[assetType]?.assetNumber ?? 0), decimals };
    }
    const service = this.chains.getChainService(chain as OutsideChain);
    const [token] = await service.getBalanceV2(address, [contract]);
    if (!token) throw new Error(`${assetType} has no contract address`);
    return { balance: BigInt(token.amount), decimals: Number(token.decimals) };
  }

  /** Signs a prepared payment. Returns undefined if the user declines a warning. */
  async sign(
    { args, detail, fee }: PreparedPayment,
    password?: Pick<PayPasswordCheckEntry, 'status' | 'paysecret'>,
  ): Promise<SignedTransaction | undefined> {
    const { chain, senderAddress } = detail;
    if (!(await this.confirmFee(detail, fee))) return undefined;
    const service = this.serviceOf(detail);
    const create = () =>
      service.createTransaction({ ...args, ...paySecretOf(password) }).catch((error: unknown) => {
        // The fee may have risen: show on the form what the next try costs.
        if (fee.family === 'speeds') void this.resultOrUndefined(fee.settleTransfer(args));
        throw error;
      });
    const { sendAddress: from, receiveAddress: to, amount, assetType: assetSymbol } = args;
    const note = { from, to, amount, fee: detail.fee, assetSymbol };
    const payment = { chain, senderAddress, note, fee };
    return this.signOnce(payment, create, (earlier) => earlierTextOf(earlier, !!args.fromType));
  }

  /** Signs a payment. If it could repeat an earlier one, asks the user, and returns undefined if they decline. */
  async signOnce(
    payment: Omit<SignedTransaction, 'created'>,
    create: () => Promise<CreatedTransaction>,
    questionOf: (earlier: EarlierPayment) => string,
  ): Promise<SignedTransaction | undefined> {
    const created = await create();
    const earlier = await this.serviceOf(payment).earlierPayment({ ...payment, created });
    if (!earlier) return { ...payment, created };
    if (!(await this.confirmSecond(questionOf(earlier)))) return undefined;
    return { ...payment, created: await create() }; // the first one may have expired
  }

  /** Asks the user about a fee far above the usual one on EVM chains, or a fee that exceeds the balance on Tron. */
  private async confirmFee(detail: PaymentDetailInput, fee: PaymentFee): Promise<boolean> {
    const cost = BigInt(detail.fee);
    if (fee.family === 'speeds' && fee.isOutrageous(cost)) {
      return this.dialogs.confirm(highFeeQuestion(fee.warningOf(cost)));
    }
    // Unless the sender has energy, such a payment fails and still uses up the TRX.
    if (fee.family === 'tron' && cost > BigInt(detail.mainBalance)) {
      return this.dialogs.confirm({
        bodyMessage: $localize`:@@payment.lowTrx:At present, there is less TRX, and continued transfers may fail due to insufficient handling fees.`,
      });
    }
    return true;
  }

  /**
   * Sends a signed transaction, again and again if the user wants, until its result is known. Returns false if the user
   * stops before that. Throws if the payment is refused. Also throws, without sending anything, if the chain already
   * has this transaction, or if another one with its nonce is waiting, perhaps from another phone.
   *
   * @param order sends an order's payment to the operator, who sends it to the chain
   */
  async deliver(payment: SignedTransaction, order?: Broadcast): Promise<boolean> {
    const service = this.serviceOf(payment);
    // Another phone with the same keys may have sent this very transaction.
    if (await this.findOnChain(payment)) throw new UserFacingError(outdatedText);
    await this.resultOrUndefined(service.noteDelivery(payment, 'unknown'));
    let delivery = await this.send(payment, order);
    while (delivery.state === 'unknown') {
      if (!(await this.confirmRepetition(payment))) return false;
      delivery = (await this.findOnChain(payment)) ?? (await this.send(payment, order, true));
    }
    if (delivery.state === 'taken') {
      await this.resultOrUndefined(service.noteDelivery(payment, order ? 'ordered' : 'taken'));
      return true;
    }
    const hasRival = await this.resultOrUndefined(service.hasRival(payment));
    await this.resultOrUndefined(service.noteDelivery(payment, hasRival ? 'replaced' : 'refused'));
    // Another payment has taken this one's nonce, perhaps from another window or phone. The server's own error text
    // would not help the user.
    if (hasRival || (await this.resultOrUndefined(service.isLate(payment))))
      throw new UserFacingError(outdatedText);
    const { reason } = delivery;
    const { fee, chain } = payment;
    if (!(reason instanceof FeeError) || fee?.family !== 'internal') throw reason;
    throw await this.raiseFee(fee, reason.minFee, chain);
  }

  /** Records a payment that another app has received, and may send. That app tells its user the result. */
  async noteHandedOver(payment: SignedTransaction): Promise<void> {
    await this.resultOrUndefined(this.serviceOf(payment).noteDelivery(payment, 'handedOver'));
  }

  private serviceOf({ chain }: Pick<SignedTransaction, 'chain'>): ChainServiceInterface {
    return this.chains.getChainService(chain) as ChainServiceInterface;
  }

  /** The result of some work, or undefined if it fails: a failure must not stop the payment. */
  private resultOrUndefined<Answer>(work: Promise<Answer>): Promise<Answer | undefined> {
    return work.catch((error: unknown) => void this.console.warn(error));
  }

  private readonly broadcast: Broadcast = (payment) =>
    this.serviceOf(payment).broadcast(payment.created.transaction, payment.note);

  private async confirmRepetition({ chain, created }: SignedTransaction): Promise<boolean> {
    const again = await this.dialogs.confirm({
      headerTitle: $localize`:@@payment.unknownTitle:Not confirmed yet`,
      bodyMessage: $localize`:@@payment.unknown:Your transaction was sent, but is not confirmed yet. Tap Send again to resend this same transaction: you pay only once. Or check your transactions later (for an order, its history) before you start a new one.`,
      confirmText: $localize`:@@payment.sendAgain:Send again`,
      cancelText: $localize`:@@payment.later:Check later`,
    });
    // On outside chains, this hardly ever pays twice: on EVM chains, a later payment has used the nonce, and on Tron,
    // this one expires after a minute.
    if (!again || !isInternalChain(chain)) return again;
    const service = this.chains.getChainService(chain);
    const isRepeated = await this.resultOrUndefined(
      service.hasRepetition(created.transaction as TransactionJson),
    );
    return !isRepeated || this.confirmSecond(repeatedText);
  }

  private confirmSecond(bodyMessage: string): Promise<boolean> {
    return this.dialogs.confirm({
      headerTitle: $localize`:@@payment.secondTitle:Pay twice?`,
      bodyMessage,
      confirmText: $localize`:@@payment.second:Pay anyway`,
      footerTheme: 'warn',
    });
  }

  /** Looks for the payment on the chain, or for another one in its place. Returns undefined if it finds neither. */
  private async findOnChain(payment: SignedTransaction): Promise<Delivery | undefined> {
    const service = this.serviceOf(payment);
    const [hasArrived, hasRival] = await Promise.all([
      this.resultOrUndefined(service.hasArrived(payment.senderAddress, payment.created.txId)),
      this.resultOrUndefined(service.hasRival(payment)),
    ]);
    if (hasRival) return { state: 'refused', reason: new UserFacingError(outdatedText) };
    return hasArrived ? { state: 'taken' } : undefined;
  }

  /**
   * Sends the payment once. It only counts as refused if the chain doesn't have it. After an earlier try, it must also
   * have expired, because the server may have received it then.
   */
  private async send(payment: SignedTransaction, order?: Broadcast, isRepeated = false): Promise<Delivery> {
    const service = this.serviceOf(payment);
    let refusal: unknown;
    try {
      if (await (order ?? this.broadcast)(payment)) return { state: 'taken' };
      refusal = new UserFacingError(refusedText);
    } catch (error) {
      this.console.warn(error);
      if (error instanceof FetchError && error.reply !== undefined) refusal = error;
    }
    try {
      // Ask in this order: if the payment is missing after its expiry, it can never arrive.
      const isOver = await service.isOver(payment);
      if (await service.hasArrived(payment.senderAddress, payment.created.txId)) return { state: 'taken' };
      if (isOver) return { state: 'refused', reason: new UserFacingError(expiredText) };
    } catch (error) {
      this.console.warn(error);
      return { state: 'unknown' };
    }
    if (!refusal) return { state: 'unknown' };
    if (!isRepeated) return { state: 'refused', reason: refusal };
    showFailure(refusal);
    return { state: 'unknown' };
  }

  /** Raises the fee for the next try after a refusal. If the new fee is extremely high, the user decides. */
  private async raiseFee(fee: InternalFee, least: string, chain: string): Promise<Error> {
    if (!fee.isOutrageous(least)) return fee.raise(least);
    const { symbol } = this.chains.getChainInfo(chain);
    const [high, usual] = [BigInt(least), fee.suggestion].map((units) => `${fee.textOf(units)} ${symbol}`);
    const question = highFeeQuestion(
      $localize`:@@payment.raisedFee:The server rejected the payment and asks for a network fee of ${high}:fee:. Usually, ${usual}:usual: is enough.`,
    );
    if (!(await this.dialogs.confirm(question))) return new UserFacingError(refusedText);
    fee.raise(least);
    return new UserFacingError(outdatedText);
  }
}
