/*
 * Creates and signs the transactions of an internal chain and works out their minimum fees. Both
 * need the chain core, which `createCore` sets up from the genesis document when a method first
 * asks for it. A creating method demands the main secret, awaits the core, takes the block
 * heights, fills in a missing fee and only then lets the core's controller or an exchange
 * operation sign. The methods for exchanges, issues, gifts and grabs are fields made by
 * `builderOf`, `minFeeOf` and `minFeeTo`, so they share one order of steps and differ only in the
 * operation they were given.
 */
import { inject, InjectionToken } from '@angular/core';
import type { GenesisDocument, LarkspireChainBundleCore } from '#chain-core/index';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import type { ApplyTransactionEvent } from '#chain-core/transactions/types/apply-events';
import { onPhone } from '#shell/device/phone';
import type { ChainServiceInterface, CreatedTransaction, CreateTransactionArgs } from '../chain-contract';
import { loadOnce } from '#toolkit/call-once';
import { CHAIN_NAME } from '../vocabulary/chain-names';
import { chainTable } from '../vocabulary/chain-table';
import * as operations from './exchange-operations';
import type { ExchangeOperation } from './exchange-operations';
import { InternalChainServiceBase } from './internal-chain-service-base';

/** Reads a genesis document of the app's own site. */
export const GENESIS_READER = new InjectionToken<(path: string) => Promise<GenesisDocument>>(
  'genesis-reader',
  {
    providedIn: 'root',
    // A relative path resolves against the page's base URL. A body that isn't JSON makes `json()`
    // reject, so the caller gets a failed promise and not an empty document.
    factory: () => async (path) => (await fetch(path)).json() as Promise<GenesisDocument>,
  },
);

/**
 * What signing needs. `secretsOf` insists on `mainSecret` alone and passes the other two on as
 * they are, even undefined.
 */
type Secrets = Pick<CreateTransactionArgs, 'mainSecret' | 'paySecret' | 'usePaySecretV1'>;

export interface PasswordTransactionArgs extends Secrets {
  newPaySecret: string;
  fee?: string;
}

export interface CertificateTransferArgs extends Secrets {
  receiveAddress: string;
  /** The certificate's id. */
  certificate: string;
  fee?: string;
  remark?: Record<string, string>;
}

export interface ChainBuildArgs extends Secrets {
  fee?: string;
  /** For how many blocks the transaction is valid, within the chain's limits: on home chains, at least two rounds. */
  validityHeight?: number;
  recipientId?: string;
  /** The id of the accepted offer, if several things were offered. */
  transactionSignature?: string;
}

type Remark = Record<string, string>;
/**
 * The fields of a transaction that `askMinFee` reads from its caller's arguments. A fee can thus
 * be asked for without any secret.
 */
type Parties = Pick<ChainBuildArgs, 'recipientId' | 'transactionSignature'>;

/** For how many blocks a new transaction is valid by default. On home chains, it is valid for at least two rounds. */
const VALID_BLOCKS = 28;

/** An internal chain. Builds and signs transactions on the device, and asks the operator about the chain. */
export class InternalChainService
  extends InternalChainServiceBase
  implements ChainServiceInterface<TransactionJson>
{
  /**
   * `inject` works only while the injector constructs the object, so this has to stay a field and
   * can't move into the function below.
   */
  private readonly readGenesis = inject(GENESIS_READER);
  private readonly genesis = loadOnce(() => this.readGenesis(this.config.genesisDocument));
  private readonly bundleCore = loadOnce(() => this.createCore());

  // Transactions that other apps ask to have signed. A missing fee is calculated and written into the caller's record.

  readonly createToExchangeAnyTransaction = this.builderOf(operations.toExchangeAny);
  /**
   * These fields hold functions bound to this instance by closure, so they can be handed on
   * without `bind`. They are no prototype methods: a subclass can't reach them through `super`.
   */
  readonly createBeExchangeAnyTransaction = this.builderOf(operations.beExchangeAny);
  readonly createToExchangeAnyMultiTransaction = this.builderOf(operations.toExchangeAnyMulti);
  readonly createBeExchangeAnyMultiTransaction = this.builderOf(operations.beExchangeAnyMulti);
  readonly createIssueEntityTransactionJSON = this.builderOf(operations.issueEntity);
  readonly createIssueEntityMultiTransactionJSON = this.builderOf(operations.issueEntityMulti);
  readonly createIssueEntityFactoryTransactionJSON = this.builderOf(operations.issueEntityFactory);
  readonly createGiftAnyTransactionJSON = this.builderOf(operations.giftAny);
  readonly createGrabAnyTransactionJSON = this.builderOf(operations.grabAny);

  /**
   * Functions from `minFeeOf` take the remark first. Those from `minFeeTo` take the receiver, or
   * receiver and offer, before it.
   */
  readonly getCreateToExchangeAnyTransactionMinFee = this.minFeeOf(operations.toExchangeAny);
  readonly getCreateBeExchangeAnyTransactionMinFee = this.minFeeTo(operations.beExchangeAny);
  readonly getCreateToExchangeAnyMultiTransactionMinFee = this.minFeeOf(operations.toExchangeAnyMulti);
  readonly getCreateBeExchangeAnyMultiTransactionMinFee = this.minFeeTo(operations.beExchangeAnyMulti);
  readonly getCreateIssueEntityTransactionMinFee = this.minFeeTo(operations.issueEntity);
  readonly getCreateIssueEntityMultiTransactionMinFee = this.minFeeTo(operations.issueEntityMulti);
  readonly getCreateIssueEntityFactoryTransactionMinFee = this.minFeeTo(operations.issueEntityFactory);
  readonly getCreateGiftTransactionMinFee = this.minFeeTo(operations.giftAny);
  readonly getCreateGrabTransactionMinFee = this.minFeeTo(operations.grabAny);

  /**
   * Loads the library and the genesis document side by side; if either fails, the whole call
   * rejects. The library is imported here and not at the top, where only its types are, so that
   * its code is fetched when a core is first needed.
   */
  private async createCore(): Promise<LarkspireChainBundleCore> {
    const [core, genesis] = await Promise.all([import('#chain-core/index'), this.genesis()]);
    const isHomeChain = chainTable[this.chain].generation === 'homeChain';
    const setup = isHomeChain ? core.RavelinBundleSetup : core.LarkspireChainBundleSetup;
    // Read as a property of `globalThis`, because the bare name would throw a ReferenceError where
    // nobody has defined it.
    const { APP_CHANNEL = '' } = globalThis as { APP_CHANNEL?: string };
    return setup(genesis, undefined, { n: 'Ravelin', m: String(onPhone), a: APP_CHANNEL });
  }

  /** The address of the genesis account, which issued the main asset. Some genesis documents do not contain it. */
  async getGenesisAddress(): Promise<string | undefined> {
    const { generatorPublicKey } = await this.genesis();
    // A missing or empty public key ends here with undefined, before an address is computed.
    return generatorPublicKey ? this.getAddressByPublicKeyString(generatorPublicKey) : undefined;
  }

  /**
   * Signs a transfer on this chain: the source chain's name and magic come from the core itself,
   * not from the caller. The calculated fee stays in `args`, so a second call with the same object
   * uses it again.
   */
  async createTransaction(args: CreateTransactionArgs): Promise<CreatedTransaction<TransactionJson>> {
    const { sendAddress, receiveAddress: recipientId, amount, assetType, remark = {}, validityHeight } = args;
    const secrets = secretsOf(args, `Missing address:${this.chain}-${sendAddress} mainSecret`);
    this.checkAmount(amount);
    const core = await this.bundleCore();
    // Only Caltris heeds the caller's validity height here. Elsewhere `getTiming` gets undefined
    // and falls back to `VALID_BLOCKS`.
    const timing = await this.getTiming(this.chain === CHAIN_NAME.Caltris ? validityHeight : undefined);
    // Replaces only null and undefined: a fee of '0' is kept, and no fee is asked for.
    args.fee ??= await this.getTransferTransactionMinFee(args.remark);
    const transaction = await core.transactionController.createTransferTransactionJSON({
      secrets,
      transaction: { ...timing, fee: args.fee, recipientId, remark },
      assetInfo: {
        sourceChainName: core.getChainName(),
        sourceChainMagic: core.getMagic(),
        assetType,
        amount,
      },
    });
    // `created` adds no amount, because it also serves password transactions, which have none.
    return { ...created(transaction), amount };
  }

  /** Signs a transaction that registers a new pay password. */
  async createPasswordTransaction(
    args: PasswordTransactionArgs,
  ): Promise<CreatedTransaction<TransactionJson>> {
    const secrets = secretsOf(args, 'createPasswordTransaction Missing mainSecret');
    const { transactionController } = await this.bundleCore();
    const timing = await this.getTiming();
    args.fee ??= await this.getSignatureTransactionMinFee();
    // Taken apart only now: before the line above, `fee` could still be undefined.
    const { newPaySecret, fee } = args;
    return created(
      await transactionController.createSignatureTransactionJSON(secrets, { ...timing, newPaySecret, fee }),
    );
  }

  /**
   * Moves one whole certificate: its id serves as the asset type, and the amount is '1'. A missing
   * fee is that of an ordinary transfer with the same remark. The result is the bare transaction,
   * not the record that `created` makes.
   */
  async createCertificateTransferTransaction(args: CertificateTransferArgs): Promise<TransactionJson> {
    const secrets = secretsOf(args, 'createPasswordTransaction Missing mainSecret');
    const { transactionController } = await this.bundleCore();
    const timing = await this.getTiming();
    const { receiveAddress: recipientId, certificate: assetType, remark } = args;
    args.fee ??= await this.getTransferTransactionMinFee(remark);
    return transactionController.createCertificateTransferTransactionJSON({
      secrets,
      transaction: { ...timing, fee: args.fee, recipientId, remark },
      assetInfo: { assetType, amount: '1' },
    });
  }

  /**
   * Asks about a sample transfer of the core's own asset type, with the caller's remark, so
   * neither a receiver nor a secret is needed. On Pellor, two calls can differ because of
   * `raised`; to keep a fee that was shown, pass it on in `args.fee`.
   */
  async getTransferTransactionMinFee(remark?: Record<string, string>): Promise<string> {
    const core = await this.bundleCore();
    const fee = await core.transactionController.getTransferTransactionMinFee({
      transaction: { ...(await this.getCreateTransactionBlockInfo()), remark },
      assetInfo: {
        sourceChainName: core.getChainName(),
        sourceChainMagic: core.getMagic(),
        assetType: core.getAssetType(),
        // A long amount, because the fee depends on the transaction's length.
        amount: '9'.repeat(17),
      },
    });
    return this.raised(fee);
  }

  async getSignatureTransactionMinFee(): Promise<string> {
    const { transactionController } = await this.bundleCore();
    const timing = await this.getCreateTransactionBlockInfo();
    // Fills the place of the new pay secret, which the caller doesn't give when asking for a fee.
    const newPaySecret = `${Date.now()}getSignatureTransactionMinFee`;
    return this.raised(
      await transactionController.getSignatureTransactionMinFee({ ...timing, newPaySecret }),
    );
  }

  /** The apply events that the transaction emits. */
  async getTransactionChanges(signed: TransactionJson): Promise<readonly ApplyTransactionEvent[]> {
    // Turns the JSON back into a transaction of its type and applies it with an emitter that
    // merely collects. The events come back in the order in which they were emitted.
    const { transaction: types } = (await this.bundleCore()).orvaneCore;
    const type = types.getTransactionFactoryFromType(signed.type);
    const changes: ApplyTransactionEvent[] = [];
    // Keeps the event's data and drops the name that comes with it.
    const emit = (_name: string, change: object) => changes.push(change as ApplyTransactionEvent);
    await type.applyTransaction(await type.fromJSON(signed), { emit });
    return changes;
  }

  /**
   * Makes a creating method from an operation. `Given` carries the operation's own arguments
   * through, so the compiler checks them at each call of the finished method.
   */
  private builderOf<Given extends readonly object[]>(operation: ExchangeOperation<Given>) {
    return async (args: ChainBuildArgs, remark: Remark, ...given: Given): Promise<TransactionJson> => {
      const secrets = secretsOf(args, `Missing address:${this.chain}- mainSecret`);
      const core = await this.bundleCore();
      const timing = await this.getTiming(args.validityHeight);
      // Must precede the next line, which copies the fee out of `args`.
      args.fee ??= await this.askMinFee(operation, args, remark, given);
      const { fee, recipientId, transactionSignature } = args;
      const transaction = { ...timing, fee, remark, recipientId, transactionSignature };
      return operation.create(core, secrets, transaction, given);
    };
  }

  /**
   * Leaves receiver and offer undefined in the fee question.
   */
  private minFeeOf<Given extends readonly object[]>(operation: ExchangeOperation<Given>) {
    return (remark: Remark, ...given: Given) => this.askMinFee(operation, {}, remark, given);
  }

  /** Like `minFeeOf`, for transactions whose receiver or accepted offer adds to the fee. */
  private minFeeTo<Given extends readonly object[]>(operation: ExchangeOperation<Given>) {
    // A text is the receiver alone: 'abc' becomes `{ recipientId: 'abc' }`. An object must name
    // both receiver and offer, as `Required` demands.
    return (to: string | Required<Parties>, remark: Remark, ...given: Given) =>
      this.askMinFee(operation, typeof to === 'string' ? { recipientId: to } : to, remark, given);
  }

  /**
   * The common end of all fee questions about exchange operations, also for `builderOf` when the
   * fee is missing. The validity height that a caller wants plays no part, and the operation's
   * answer is returned without `raised`.
   */
  private async askMinFee<Given extends readonly object[]>(
    operation: ExchangeOperation<Given>,
    { recipientId, transactionSignature }: Parties,
    remark: Remark,
    given: Given,
  ): Promise<string> {
    const core = await this.bundleCore();
    const timing = await this.getCreateTransactionBlockInfo();
    return operation.minFee(core, { ...timing, remark, recipientId, transactionSignature }, given);
  }

  /** On Pellor, multiplies a low fee by a random number from 15 to 20. */
  private raised(fee: string): string {
    // The chain is compared first, so `BigInt`, which throws on a text that is no whole number,
    // runs only on Pellor. There, '1000' with a random value of 0.5 gives 15 + 3 = 18 and thus
    // '18000', while '28888' stays as it is.
    const isLow = this.chain === CHAIN_NAME.Pellor && BigInt(fee) < 28888n;
    return isLow ? String(BigInt(fee) * BigInt(15 + Math.floor(Math.random() * 6))) : fee;
  }

  /**
   * Adds the last height at which the transaction is valid. With an `applyBlockHeight` of 1000, a
   * given 50 ends at 1050; undefined, zero, a negative number or NaN ends at 1028.
   */
  private async getTiming(validityHeight?: number) {
    const info = await this.getCreateTransactionBlockInfo();
    const isGiven = typeof validityHeight === 'number' && validityHeight > 0;
    const blocks = isGiven ? validityHeight : VALID_BLOCKS;
    return { ...info, effectiveBlockHeight: info.applyBlockHeight + blocks };
  }
}

/**
 * Called before anything is loaded, so a missing or empty main secret fails at once with the
 * caller's message. Picking three fields keeps the rest of the arguments out of the signing call.
 */
function secretsOf({ mainSecret, paySecret, usePaySecretV1 }: Secrets, missing: string) {
  if (!mainSecret) throw new Error(missing);
  return { mainSecret, paySecret, usePaySecretV1 };
}

/**
 * The signature doubles as the transaction's id. The fee is read from the finished transaction,
 * not from the arguments.
 */
function created(transaction: TransactionJson): CreatedTransaction<TransactionJson> {
  const { fee, signature, signSignature } = transaction;
  return { transaction, fee, txId: signature, trsSignSignature: signSignature };
}
