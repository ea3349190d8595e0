import { inject, Injectable } from '@angular/core';
import type { CreatedTransaction } from '#chains/chain-contract';
import { ChainService } from '#chains/chain-service';
import type { ChainBuildArgs, InternalChainService } from '#chains/internal/internal-chain-service';
import { HOLDING_LABELS, PARENT_ASSET_TYPE } from '#chains/transaction-type-names';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import type { DetailRow } from '#pages/shared/detail-rows';
import { failureText } from '#pages/shared/failures';
import { InternalFee, REQUEST_FEES, type PaymentFee } from '#pages/shared/payment/payment-fees';
import {
  PaymentFlow,
  type PreparedPayment,
  type SignedTransaction,
} from '#pages/shared/payment/payment-flow';
import {
  paySecretOf,
  type PayPasswordCheckEntry,
  type PayPasswordKey,
  type PaymentDetailInput,
} from '#pages/shared/payment/payment-records';
import { fromBaseUnits } from '#toolkit/exact-numbers';
import { UserFacingError } from '#toolkit/user-facing-error';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressInfo } from '#wallet/stores/wallet-records';
import { listText, priceText, type Amount, type Asset, type PricedItem } from './amounts';
import { entityKindOf, incompleteText, priceStep, signStep } from './entity-kinds';
import { movementsOf, type Movements } from './movements';
import { visibleText } from './outside-text';
import {
  WALLET_AUTHORIZE_SIGNATURE_TYPE as TYPE,
  type EntityDetail,
  type SignatureRequest,
} from './signature-request';

/** A request as the user sees it, with the function that signs it. */
export interface SignatureJob {
  readonly title: string;
  /** Empty while the request is being prepared. */
  readonly rows: readonly DetailRow[];
  /** The amounts that the sender gives, and the fees. */
  readonly costs?: readonly Amount[];
  /** The other app's description of the entities. */
  readonly details?: readonly EntityDetail[];
  /** The content to be signed, if the rows cannot show all of it. */
  readonly content?: string;
  /** Why the request cannot be signed. */
  readonly problem?: string;
  readonly payer?: PayPasswordKey;
  readonly sign?: Sign;
}

/**
 * @param turn how many requests of the same sender are signed before this one, not counting messages
 * @param payments the transfers and gifts that are already signed; a further one is added
 */
type Sign = (
  password: PayPasswordCheckEntry | undefined,
  turn: number,
  payments: SignedTransaction[],
) => Promise<unknown>;

interface Prepared extends Partial<Movements> {
  readonly sign: Sign;
  readonly content?: string;
  /** The fee in smallest units. Requests with a fee also need the sender's pay password, if there is one. */
  readonly fee?: string | bigint;
}

/** Prepares requests of other apps so that the user can judge them, and signs exactly what was shown. */
@Injectable({ providedIn: 'root' })
export class SignatureJobs {
  private readonly chains = inject(ChainService);
  private readonly payments = inject(PaymentFlow);
  private readonly walletStore = inject(WalletDataStorageService);

  /**
   * Throws if the chain is unknown, if an address, a message or a transfer is invalid, or if a message must never be
   * signed. The user never sees such requests. `prepare` finds other faults, and shows them.
   */
  async check(request: SignatureRequest): Promise<void> {
    const { type, chainName: chain, senderAddress, receiveAddress, message, balance } = request;
    const { service } = this.chains.getChainInfo(chain);
    for (const address of [senderAddress, receiveAddress]) {
      if (address && !(await service.isAddress(address)))
        throw new Error(`${address} is no address of ${chain}`);
    }
    if (type === TYPE.message || type === TYPE.json) {
      if (!message) throw new Error('There is no message to sign.');
      if (type === TYPE.json) JSON.parse(message);
      await service.readMessage(message);
    }
    if (type === TYPE.transfer) {
      if (!receiveAddress || !balance) throw new Error('The transfer is not complete.');
      const asset = await this.findAsset(request);
      const claimed = request.contractInfo?.decimals;
      if (asset && claimed !== undefined && Number(claimed) !== asset.decimals)
        throw new Error(`${asset.symbol} has ${asset.decimals} decimals, not ${claimed}.`);
    }
  }

  /** The asset with the wallet's own decimals. The other app only names it; `check` refuses other decimals. */
  private async findAsset(request: SignatureRequest): Promise<Asset | undefined> {
    const { chainName: chain, senderAddress, contractInfo, assetType } = request;
    const { symbol: main, decimals } = this.chains.getChainInfo(chain);
    const symbol = contractInfo?.assetType ?? assetType ?? main;
    // Internal chains have one number of decimals for all assets.
    if (symbol === main || isInternalChain(chain)) return { symbol, decimals };
    const sender = await this.findSender(chain, senderAddress);
    const stored = sender?.assets.find((asset) => asset.assetType === symbol);
    return stored && { symbol, decimals: Number(stored.decimals) };
  }

  private async assetOf(request: SignatureRequest): Promise<Asset> {
    const asset = await this.findAsset(request);
    if (!asset)
      throw new UserFacingError($localize`:@@dapp.unknownToken:Add this token to your token list first`);
    return asset;
  }

  private async findSender(chain: string, address: string): Promise<ChainAddressInfo | undefined> {
    for (const info of await this.walletStore.getAllChainAddressInfoList()) {
      if (info.chain === chain && (await this.chains.isAddressEqual(chain, info.address, address)))
        return info;
    }
    return undefined;
  }

  async prepare(request: SignatureRequest): Promise<SignatureJob> {
    const { type, chainName: chain, senderAddress } = request;
    const { symbol, decimals } = this.chains.getChainInfo(chain);
    const details = type === TYPE.ENTITY ? request.details : undefined;
    const subject = { title: titleOf(request), details };
    // The app can make its own facts so long that nobody scrolls to what follows them.
    const facts: Fact[] = [
      [$localize`:@@payment.chain:Network`, chain],
      [$localize`:@@payment.from:From`, senderAddress],
    ];
    const asked: Fact[] = [];
    try {
      asked.push(...(await this.factsOf(request)));
      const sender = await this.findSender(chain, senderAddress);
      if (!sender)
        throw new UserFacingError($localize`:@@dapp.notImported:This address is not in your wallet`);
      const prepared = await this.prepareKind(request, sender);
      const { fee, gives = [], gets = [], offers = [], content, sign } = prepared;
      const fees = fee === undefined ? [] : [{ symbol, decimals, units: BigInt(fee) }];
      facts.push([$localize`:@@payment.fee:Network fee`, listText(fees, chain)]);
      if (type === TYPE.ENTITY) {
        asked.push([givesLabel, listText(gives, chain)]);
        asked.push([getsLabel, offers.length ? priceText(offers, chain) : listText(gets, chain)]);
      }
      const { address, mnemonic } = sender;
      const key = fee === undefined ? '' : await this.payments.getPayPasswordKey(chain, address);
      const payer = { chain, address, mnemonic, larkspirePasswordPublicKey: key ?? '' };
      const rows = rowsOf([...facts, ...asked]);
      return { ...subject, rows, costs: [...gives, ...fees], content, payer, sign };
    } catch (error) {
      return { ...subject, rows: rowsOf([...facts, ...asked]), problem: visibleText(failureText(error)) };
    }
  }

  /** The facts that rows can show from the request itself. What is not signed is left out. */
  private async factsOf(request: SignatureRequest): Promise<readonly Fact[]> {
    const { type, chainName, receiveAddress, certificate, balance = '', remark = {} } = request;
    const facts: Fact[] = [];
    if (type === TYPE.transfer || type === TYPE.larkspireChainCertificateTransfer) {
      facts.push([toLabel, receiveAddress]);
      if (type === TYPE.transfer) {
        const amount = { ...(await this.assetOf(request)), units: BigInt(balance) };
        facts.push([$localize`:@@transfer.amount:Amount`, listText([amount], chainName)]);
      } else facts.push([$localize`:@@dapp.certificate:Certificate`, certificate]);
      const memo = Object.entries(remark).map(([name, text]) => `${name}: ${text}`);
      if (isInternalChain(chainName)) facts.push([$localize`:@@transfer.memo:Memo`, memo.join('\n')]);
    }
    const steps = type === TYPE.ENTITY ? entityKindOf(request)?.steps(request) : undefined;
    if (steps?.some(({ parties }) => parties)) facts.push([toLabel, receiveAddress]);
    return facts;
  }

  private prepareKind(request: SignatureRequest, sender: ChainAddressInfo): Promise<Prepared> {
    switch (request.type) {
      case TYPE.message:
      case TYPE.json:
        return this.prepareMessage(request, sender);
      case TYPE.transfer:
        return this.prepareTransfer(request, sender);
      case TYPE.larkspireChainCertificateTransfer:
        return this.prepareCertificate(request, sender);
      case TYPE.ENTITY:
        return this.prepareEntity(request, sender);
      default:
        throw new UserFacingError(unknownText);
    }
  }

  private async prepareMessage(
    { chainName: chain, message = '' }: SignatureRequest,
    { mnemonic, privateKey }: ChainAddressInfo,
  ): Promise<Prepared> {
    const service = this.chains.getChainService(chain);
    const secret = isInternalChain(chain) ? mnemonic : privateKey;
    const said = await service.readMessage(message);
    const reading = said === message ? '' : `${$localize`:@@dapp.says:You are signing: ${said}:text:`}\n\n`;
    return { content: visibleText(reading + message), sign: () => service.signMessage(message, secret) };
  }

  private async prepareTransfer(request: SignatureRequest, sender: ChainAddressInfo): Promise<Prepared> {
    const { chainName: chain, receiveAddress = '', balance = '', remark } = request;
    const asset = await this.assetOf(request);
    const { symbol: assetType, decimals } = asset;
    const fee = this.payments.feeOf(chain, sender.address, REQUEST_FEES);
    await chooseFee(fee, request);
    const amount = fromBaseUnits(balance, decimals);
    const { addressKey } = sender;
    const transfer = { chain, addressKey, assetType, amount, receiveAddress, remark, fee };
    const payment = await this.payments.prepare(transfer);
    if (payment.args.amount !== balance) throw new Error(`${assetType} has other decimals now.`);
    return {
      fee: payment.detail.fee,
      gives: [{ ...asset, units: BigInt(balance) }],
      sign: async (password, turn, payments) => {
        const detail = { ...payment.detail, mainBalance: leftAfter(payments, payment.detail) };
        const inTurn: PreparedPayment = { ...payment, detail, args: { ...payment.args, turn } };
        const signed = await this.payments.sign(inTurn, password);
        if (!signed) throw new UserFacingError(cancelledText);
        payments.push(signed);
        return signed.created.transaction;
      },
    };
  }

  private async prepareCertificate(request: SignatureRequest, sender: ChainAddressInfo): Promise<Prepared> {
    const { chainName: chain, receiveAddress = '', certificate = '', remark } = request;
    const service = this.internalService(chain);
    const fee = this.payments.feeOf(chain, sender.address, REQUEST_FEES);
    await chooseFee(fee, request);
    await fee.settle({ isToken: true, remark });
    return {
      fee: fee.units(),
      gives: [{ symbol: `${HOLDING_LABELS[PARENT_ASSET_TYPE.CERTIFICATE]}: ${certificate}`, decimals: 0 }],
      sign: (password) =>
        service.createCertificateTransferTransaction({
          ...secretsOf(sender, password),
          receiveAddress,
          certificate,
          remark,
          fee: String(fee.units()),
        }),
    };
  }

  private async prepareEntity(request: SignatureRequest, sender: ChainAddressInfo): Promise<Prepared> {
    const kind = entityKindOf(request);
    if (!kind) throw new UserFacingError(unknownText);
    const service = this.internalService(request.chainName);
    const steps = kind.steps(request);
    if (!steps.length) throw new UserFacingError(incompleteText);
    const fees: string[] = [];
    const contents: object[] = [];
    const gives: Amount[] = [];
    const gets: Amount[] = [];
    const offers: PricedItem[] = [];
    for (const step of steps) {
      const fee = await priceStep(service, step);
      // The app's records may contain more than what is signed, so the user sees the data of the chain's own
      // transaction.
      const sample = await signStep(service, step, { mainSecret: 'nobody', fee });
      const moved = await movementsOf(service, { ...sample, senderId: sender.address });
      fees.push(fee);
      contents.push({ remark: sample.remark, ...sample.asset });
      gives.push(...moved.gives);
      gets.push(...moved.gets);
      offers.push(...moved.offers);
    }
    if (kind.pays === 'purchase' && !gets.length) throw new UserFacingError(incompleteText);
    return {
      gives,
      gets,
      offers,
      fee: fees.reduce((sum, fee) => sum + BigInt(fee), 0n),
      content: visibleText(JSON.stringify(contents.length === 1 ? contents[0] : contents, null, 1)),
      sign: async (password, _turn, payments) => {
        const transactions: unknown[] = [];
        for (const [index, step] of steps.entries()) {
          const fee = fees[index]!;
          const create = async () => {
            const transaction = await signStep(service, step, { ...secretsOf(sender, password), fee });
            return { transaction, txId: transaction.signature, fee };
          };
          const created = await (kind.pays === 'gift'
            ? this.signGift(request, fee, create, payments)
            : create());
          transactions.push(created.transaction);
        }
        return transactions;
      },
    };
  }

  /** Signs a gift. If an earlier payment may still be carried out, the user decides whether the app gets the gift. */
  private async signGift(
    { chainName: chain, senderAddress, receiveAddress: to = '' }: SignatureRequest,
    fee: string,
    create: () => Promise<CreatedTransaction>,
    payments: SignedTransaction[],
  ): Promise<CreatedTransaction> {
    const note = { from: senderAddress, to, amount: '0', fee, assetSymbol: '' };
    const gift = await this.payments.signOnce({ chain, senderAddress, note }, create, () => earlierText);
    if (!gift) throw new UserFacingError(cancelledText);
    payments.push(gift);
    return gift.created;
  }

  private internalService(chain: string): InternalChainService {
    if (!isInternalChain(chain)) throw new UserFacingError(unknownText);
    return this.chains.getChainService(chain);
  }
}

const toLabel = $localize`:@@payment.to:To`;
const givesLabel = $localize`:@@dapp.gives:You give`;
const getsLabel = $localize`:@@dapp.gets:You get`;
const unknownText = $localize`:@@dapp.unknown:Unknown`;
const earlierText = $localize`:@@dapp.earlierGift:An earlier payment from this address was not confirmed, but may have gone through. Ask its receiver before you sign again.`;
const cancelledText = $localize`:@@dapp.cancelled:Nothing was signed`;

type Fact = readonly [label: string, text?: string];

/** Leaves out facts without a text. */
const rowsOf = (facts: readonly Fact[]): DetailRow[] =>
  facts.flatMap(([label, text]) => (text ? [{ label, text: visibleText(text) }] : []));

export function titleOf(request: SignatureRequest): string {
  switch (request.type) {
    case TYPE.message:
    case TYPE.json:
      return $localize`:@@dapp.message:Message Signature`;
    case TYPE.transfer:
      return $localize`:@@dapp.transfer:Initiate Transfer`;
    case TYPE.larkspireChainCertificateTransfer:
      return $localize`:@@dapp.certificateTransfer:Certificate Transfer`;
    case TYPE.ENTITY:
      return entityKindOf(request)?.label ?? $localize`:@@dapp.entityTransfer:Entity transfer`;
    default:
      return unknownText;
  }
}

/**
 * On internal chains, the other app may choose the fee. Refuses one that is far too high: whoever makes the blocks
 * would earn it.
 */
async function chooseFee(fee: PaymentFee, { fee: wanted }: SignatureRequest): Promise<void> {
  if (!wanted || !(fee instanceof InternalFee)) return;
  await fee.settle({ isToken: false });
  if (fee.isOutrageous(wanted)) throw new UserFacingError(fee.warningOf(BigInt(wanted)));
  fee.larkspireUseFee.set(BigInt(wanted));
}

/**
 * The payer's balance of the main asset after the transfers that are already signed, and after the fees of the gifts.
 */
function leftAfter(payments: readonly SignedTransaction[], payer: PaymentDetailInput): string {
  const { chain, senderAddress, symbol, mainBalance } = payer;
  const own = payments.filter((paid) => paid.chain === chain && paid.senderAddress === senderAddress);
  const spent = own.map(
    ({ note }) => BigInt(note!.fee) + BigInt(note!.assetSymbol === symbol ? note!.amount : 0),
  );
  return String(spent.reduce((left, cost) => left - cost, BigInt(mainBalance)));
}

function secretsOf(
  { mnemonic: mainSecret }: ChainAddressInfo,
  password?: PayPasswordCheckEntry,
): ChainBuildArgs {
  return { mainSecret, ...paySecretOf(password) };
}
