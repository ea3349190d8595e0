import { inject, Injectable } from '@angular/core';
import { PAYSECRET_CHECK_RESULT } from '#chains/chain-contract';
import { ChainService } from '#chains/chain-service';
import type { ChainBuildArgs, InternalChainService } from '#chains/internal/internal-chain-service';
import type { DetailRow } from '#pages/shared/detail-rows';
import { failureText } from '#pages/shared/failures';
import { InternalFee, REQUEST_FEES, type PaymentFee } from '#pages/shared/payment/payment-fees';
import { PaymentFlow, type PreparedPayment } from '#pages/shared/payment/payment-flow';
import type { PayPasswordCheckEntry, PayPasswordKey } from '#pages/shared/payment/payment-records';
import { fromBaseUnits, trimZeros } from '#toolkit/exact-numbers';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressInfo } from '#wallet/stores/wallet-records';
import { entityKindOf, thingText, type EntityStep } from './entity-kinds';
import { visibleText } from './outside-text';
import {
  WALLET_AUTHORIZE_SIGNATURE_TYPE as TYPE,
  type OutsideRecord,
  type SignatureRequest,
} from './signature-request';

/** A request as the user sees it, and the way to its signature. */
export interface SignatureJob {
  readonly request: SignatureRequest;
  readonly title: string;
  readonly rows: readonly DetailRow[];
  /** What is signed, to the letter, where rows cannot say it all. */
  readonly content?: string;
  /** Why it cannot be signed. */
  readonly problem?: string;
  readonly payer?: PayPasswordKey;
  /** @param turn how many transactions of the same sender are signed together with this one, and before it */
  readonly sign?: (password: PayPasswordCheckEntry | undefined, turn: number) => Promise<unknown>;
}

type Prepared = Pick<SignatureJob, 'rows' | 'content' | 'sign'> & { readonly paid?: boolean };

/** Makes of other apps' requests what the user can judge, and signs what was judged. */
@Injectable({ providedIn: 'root' })
export class SignatureJobs {
  private readonly chains = inject(ChainService);
  private readonly payments = inject(PaymentFlow);
  private readonly wallets = inject(WalletDataStorageService);

  /** Fails for a request that lies, or that asks for what is never signed: the user is not bothered with it. */
  async check(request: SignatureRequest): Promise<void> {
    const { type, chainName: chain, senderAddress, receiveAddress, message, balance } = request;
    const { service, symbol, decimals } = this.chains.getChainInfo(chain);
    for (const address of [senderAddress, receiveAddress]) {
      if (address && !(await service.isAddress(address)))
        throw new Error(`${address} is no address of ${chain}`);
    }
    if (type === TYPE.message || type === TYPE.json) {
      if (!message) throw new Error('There is no message to sign.');
      if (type === TYPE.json) JSON.parse(message);
      service.checkMessage(message);
    }
    if (type === TYPE.transfer) {
      if (!receiveAddress || !balance) throw new Error('The transfer is not complete.');
      const { contractInfo } = request;
      const asset = await this.assetOf(request);
      const claimed = contractInfo?.decimals ?? asset.decimals;
      if (Number(claimed) !== asset.decimals)
        throw new Error(`${asset.assetType} has ${asset.decimals} decimals, not ${claimed}.`);
      const isToken = asset.assetType !== symbol;
      if (!isToken && contractInfo && asset.decimals !== decimals) throw new Error('Not the main asset.');
    }
  }

  /** As it is stored: what another app says of an asset counts for nothing. */
  private async assetOf({ chainName: chain, senderAddress, contractInfo, assetType }: SignatureRequest) {
    const { symbol, decimals } = this.chains.getChainInfo(chain);
    const wanted = contractInfo?.assetType ?? assetType ?? symbol;
    const sender = await this.findSender(chain, senderAddress);
    const stored = sender?.assets.find((asset) => asset.assetType === wanted);
    // Internal chains have one number of decimals for all assets.
    const isKnown = wanted === symbol || this.chains.isLarkspireChainByChainName(chain);
    if (!stored && !isKnown)
      throw new Error(
        $localize`:@@dapp.unknownToken:${visibleText(wanted)}:asset: is not among the assets of your wallet`,
      );
    return { assetType: wanted, decimals: isKnown ? decimals : Number(stored!.decimals) };
  }

  private async findSender(chain: string, address: string): Promise<ChainAddressInfo | undefined> {
    for (const info of await this.wallets.getAllChainAddressInfoList()) {
      if (info.chain === chain && (await this.chains.isAddressEqual(chain, info.address, address)))
        return info;
    }
    return undefined;
  }

  async prepare(request: SignatureRequest): Promise<SignatureJob> {
    const { chainName: chain, senderAddress } = request;
    const title = titleOf(request);
    const sender = await this.findSender(chain, senderAddress);
    const rows = [
      { label: $localize`:@@payment.chain:Network`, text: chain },
      { label: $localize`:@@payment.from:From`, text: senderAddress },
    ];
    if (!sender) {
      const problem = $localize`:@@dapp.notImported:This address is not in your wallet`;
      return { request, title, rows, problem };
    }
    try {
      const { paid, ...job } = await this.prepareKind(request, sender);
      const { address, mnemonic } = sender;
      const key = paid ? await this.payments.getPayPasswordKey(chain, address) : undefined;
      const payer = { chain, address, mnemonic, larkspirePasswordPublicKey: key ?? '' };
      return { request, title, payer, ...job, rows: [...rows, ...job.rows] };
    } catch (error) {
      return { request, title, rows: [...rows, ...this.staticRows(request)], problem: failureText(error) };
    }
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
        throw new Error(unknownText);
    }
  }

  private async prepareMessage(
    { chainName: chain, message = '' }: SignatureRequest,
    { mnemonic, privateKey }: ChainAddressInfo,
  ): Promise<Prepared> {
    const secret = this.chains.isLarkspireChainByChainName(chain) ? mnemonic : privateKey;
    const sign = () => this.chains.getChainService(chain).signMessage(message, secret);
    return { rows: [], content: visibleText(message), sign };
  }

  private async prepareTransfer(request: SignatureRequest, sender: ChainAddressInfo): Promise<Prepared> {
    const { chainName: chain, receiveAddress = '', balance = '', remark } = request;
    const { assetType, decimals } = await this.assetOf(request);
    const fee = this.payments.feeOf(chain, sender.address, REQUEST_FEES);
    await chooseFee(fee, request);
    const amount = fromBaseUnits(balance, decimals);
    const { addressKey } = sender;
    const transfer = { chain, addressKey, assetType, amount, receiveAddress, remark, fee };
    const payment = await this.payments.prepare(transfer);
    if (payment.args.amount !== balance) throw new Error(`${assetType} has other decimals now.`);
    return {
      paid: true,
      rows: [...this.staticRows(request, decimals), this.feeRow(chain, payment.detail.fee)],
      sign: async (password, turn) => {
        const inTurn: PreparedPayment = { ...payment, args: { ...payment.args, turn } };
        const signed = await this.payments.sign(inTurn, password);
        if (!signed) throw new Error(cancelledText);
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
      paid: true,
      rows: [...this.staticRows(request), this.feeRow(chain, fee.units())],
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
    if (!kind) throw new Error(unknownText);
    const service = this.internalService(request.chainName);
    const steps = kind.steps(request);
    if (!steps.length) throw new Error('The request is not complete.');
    const fees: string[] = [];
    for (const step of steps) fees.push(await askMinFee(service, step));
    const total = fees.reduce((sum, fee) => sum + BigInt(fee), 0n);
    const signed = steps.map(({ remark, records }) => ({ remark, records }));
    return {
      paid: true,
      rows: [...this.staticRows(request), this.feeRow(request.chainName, total)],
      content: visibleText(JSON.stringify(signed.length === 1 ? signed[0] : signed, null, 1)),
      sign: async (password) => {
        const transactions: unknown[] = [];
        for (const [index, step] of steps.entries()) {
          const args = { ...secretsOf(sender, password), ...step.parties, fee: fees[index] };
          transactions.push(await create(service, step, args));
        }
        return transactions;
      },
    };
  }

  private internalService(chain: string): InternalChainService {
    if (!this.chains.isLarkspireChainByChainName(chain)) throw new Error(unknownText);
    return this.chains.getChainService(chain);
  }

  /** What the request says itself. */
  private staticRows(request: SignatureRequest, assetDecimals?: number): DetailRow[] {
    const { chainName, type, balance, certificate, contractInfo, assetType, remark } = request;
    const { symbol, decimals } = this.chains.getChainInfo(chainName);
    const rows: [label: string, text: string | undefined][] = [
      [$localize`:@@payment.to:To`, request.receiveAddress],
      [$localize`:@@dapp.certificate:Certificate`, certificate],
    ];
    if (type === TYPE.transfer && balance && assetDecimals !== undefined) {
      const asset = contractInfo?.assetType ?? assetType ?? symbol;
      rows.push([
        $localize`:@@transfer.amount:Amount`,
        `${trimZeros(fromBaseUnits(balance, assetDecimals))} ${asset}`,
      ]);
    }
    if (type === TYPE.ENTITY) {
      const kind = entityKindOf(request);
      const list = (things: readonly OutsideRecord[] = []) =>
        things.map((thing) => thingText(thing, decimals, symbol)).join('\n');
      rows.push([$localize`:@@dapp.gives:You give`, list(kind?.gives?.(request))]);
      rows.push([$localize`:@@dapp.gets:You get`, list(kind?.gets?.(request))]);
    } else if (remark) {
      const lines = Object.entries(remark).map(([name, text]) => `${name}: ${text}`);
      rows.push([$localize`:@@transfer.memo:Memo`, lines.join('\n')]);
    }
    return rows.flatMap(([label, text]) => (text ? [{ label, text: visibleText(text) }] : []));
  }

  private feeRow(chain: string, units: string | bigint): DetailRow {
    const { symbol, decimals } = this.chains.getChainInfo(chain);
    const text = `${trimZeros(fromBaseUnits(units, decimals))} ${symbol}`;
    return { label: $localize`:@@payment.fee:Network fee`, text };
  }
}

const unknownText = $localize`:@@dapp.unknown:Unknown`;
const cancelledText = $localize`:@@dapp.cancelled:Nothing was signed`;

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

/** On internal chains the app may name a fee. One below the least is refused like the user's own. */
async function chooseFee(fee: PaymentFee, { fee: wanted }: SignatureRequest): Promise<void> {
  if (!wanted || !(fee instanceof InternalFee)) return;
  await fee.settle({ isToken: false });
  fee.larkspireUseFee.set(BigInt(wanted));
}

function secretsOf(
  { mnemonic: mainSecret }: ChainAddressInfo,
  password?: PayPasswordCheckEntry,
): ChainBuildArgs {
  const usePaySecretV1 = password?.status === PAYSECRET_CHECK_RESULT.OLD_SUCCESS;
  return { mainSecret, paySecret: password?.paysecret, usePaySecretV1 };
}

// The records come from outside: the chain core judges them.

const askMinFee = (service: InternalChainService, { minFee, remark, records, parties }: EntityStep) => {
  const ask = service[minFee] as (...args: unknown[]) => Promise<string>;
  return parties ? ask(parties, remark, ...records) : ask(remark, ...records);
};
const create = (service: InternalChainService, step: EntityStep, args: ChainBuildArgs) =>
  (service[step.create] as (...args: unknown[]) => Promise<unknown>)(args, step.remark, ...step.records);
