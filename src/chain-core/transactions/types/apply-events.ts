import type { ChainAssetInfo } from '#chain-core/model/config/chain-asset-info';
import { spelled, type GenerationName } from '#chain-core/model/generation';
import type { STATUS } from '#chain-core/model/statuses';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { Tax } from './holdings';

/**
 * Applying a transaction changes nothing by itself. It emits events in a fixed order, beginning with the fee, and the
 * listeners check and store the changes. An `amount` with a minus sign ("-5") is a debit; the `sourceAmount` beside it
 * never has a sign. A `frozenId` is usually the signature of the transaction that froze something.
 */
export interface ApplyTransactionEvent<Name extends ApplyEventName = ApplyEventName> {
  /** The name of the event, in the spelling of the generation. */
  readonly type: string;
  readonly transaction: Transaction;
  readonly applyInfo: ApplyEvents[Name];
}

export interface ApplyEmitter {
  emit(event: string, payload: object): unknown;
}

export type ApplyEventName = keyof ApplyEvents;

/** An event as a type yields it: its name and its details. */
export type ApplyStep = { [Name in ApplyEventName]: readonly [Name, ApplyEvents[Name]] }[ApplyEventName];

type Spellings = Readonly<Partial<Record<GenerationName, string>>>;

/** Events that have other names on the home chain or on Dunmore, besides those that `spelled` changes. */
const spellings: Readonly<Partial<Record<ApplyEventName, Spellings>>> = {
  issueDApp: { homeChain: 'issueDAppid', dunmore: 'issueDAppid' },
  frozenDApp: { homeChain: 'frozenDAppid', dunmore: 'frozenDAppid' },
  unfrozenDApp: { homeChain: 'unfrozenDAppid', dunmore: 'unfrozenDAppid' },
  changeDAppPossessor: { homeChain: 'changeDAppidPossessor', dunmore: 'changeDAppidPossessor' },
  issueEntityV1: { homeChain: 'issueEntity' },
  issueEntityMultiV1: { homeChain: 'issueEntityMulti' },
};

export function spelledEvent(name: ApplyEventName, generation: GenerationName): string {
  return spellings[name]?.[generation] ?? spelled(name, generation);
}

export type ApplyEvents = AssetEvents & AccountEvents & HoldingEvents & ChainEvents;

interface AssetEvents {
  fee: AmountChange;
  /** Counts the transaction in the block's statistics, only on the home chain. */
  count: undefined;
  asset: AmountChange;
  frozenAsset: AmountChange & Frozen & Reason & { totalUnfrozenTimes?: number };
  /** Assets that the account `recipientId` had frozen go to `address`. */
  unfrozenAsset: AmountChange & Reason & { frozenId: string; recipientId: string };
  signForAsset: Account &
    Reason & {
      assetInfo: ChainAssetInfo;
      frozenId: string;
      frozenAddress: string;
      recipientId: string;
    };
  issueAsset: AmountChange & { genesisAddress: string; sourceChainName: string };
  /** Doesn't pay `frozenMainAssetPrealnum` to the account that applied for the asset: `asset` events do. */
  increaseAsset: AmountChange & {
    applyAddress: string;
    sourceChainName: string;
    frozenMainAssetPrealnum: string;
  };
  destroyAsset: AmountChange & { assetsApplyAddress: string };
  destroyMainAsset: AmountChange;
  payTax: Source & { parentAssetType: number; assetType: string; taxInformation: Tax };
}

interface AccountEvents {
  setUsername: Account & { alias: string };
  setSecondPublicKey: Account & { secondPublicKeyBuffer: Uint8Array };
  registerToDelegate: Account;
  voteEquity: Account & { equity: string; sourceEquity: string; recipientId: string };
  acceptVote: Account;
  rejectVote: Account;
  frozenAccount: Account & { accountStatus: typeof STATUS.SILENT | typeof STATUS.FROZEN };
}

/** The kinds of holdings that can change their owner, with the fields that identify them in events. */
interface Holdings {
  DApp: { dappid: string };
  LocationName: { name: string };
  Entity: { entityId: string };
  Certificate: { certificateId: string };
}
export type HoldingWord = keyof Holdings;

/** Something that an account does with a holding. */
type About<Word extends HoldingWord> = Account & Source & Holdings[Word];

type Freeze<Word extends HoldingWord> = About<Word> & Frozen & Status;
type Release<Word extends HoldingWord> = About<Word> & NewPossessor & Status & { frozenId: string };
type HandOver<Word extends HoldingWord> = About<Word> & NewPossessor;

/** Each kind in `Holdings` can be frozen, released and handed over. */
interface PossessionEvents {
  frozenDApp: Freeze<'DApp'>;
  frozenLocationName: Freeze<'LocationName'>;
  frozenEntity: Freeze<'Entity'>;
  frozenCertificate: Freeze<'Certificate'>;
  unfrozenDApp: Release<'DApp'>;
  unfrozenLocationName: Release<'LocationName'>;
  unfrozenEntity: Release<'Entity'>;
  unfrozenCertificate: Release<'Certificate'>;
  changeDAppPossessor: HandOver<'DApp'>;
  changeLocationNamePossessor: HandOver<'LocationName'>;
  changeEntityPossessor: HandOver<'Entity'>;
  changeCertificatePossessor: HandOver<'Certificate'>;
}
export type PossessionEventName = keyof PossessionEvents;

interface HoldingEvents extends PossessionEvents {
  issueDApp: About<'DApp'> & NewPossessor & Status & { type: number; purchaseAsset?: string };
  registerLocationName: About<'LocationName'> & NewPossessor & Status;
  cancelLocationName: About<'LocationName'> & Status;
  setLnsManager: About<'LocationName'> & { manager: string };
  setLnsRecordValue: About<'LocationName'> & {
    operationType: number;
    addRecord?: object;
    deleteRecord?: object;
  };
  issueEntityFactoryByFrozen: EntityFactory;
  issueEntityFactoryByDestroy: EntityFactory;
  issueEntityV1: EntityIssue & { entityId: string; taxAssetPrealnum: string };
  issueEntityMultiV1: EntityIssue & { entityStructList: object[] };
  destroyEntity: About<'Entity'> &
    Status & {
      entityFactoryApplicantAddress: string;
      entityFactoryPossessorAddress: string;
      entityFactory: object;
      frozenId: string;
    };
  issueCertificate: About<'Certificate'> & NewPossessor & Status & { type: number; issueId: string };
  destroyCertificate: About<'Certificate'> & NewPossessor & Status;
}

interface ChainEvents {
  registerChain: Account & { genesisBlock: object };
  migrateCertificate: {
    migrateCertificateId: string;
    assetInfo: ChainAssetInfo;
    assets: string;
    migrateIdBuffer: Uint8Array;
  };
  promiseResolve: { promiseId: string; recipientId: string };
  macroCall: { macroId: string; inputs: object };
}

export interface Account {
  readonly address: string;
  /** Only in events about the sender, whose key is in the transaction. */
  readonly publicKeyBuffer?: Uint8Array;
}

interface AmountChange extends Account {
  readonly assetInfo: ChainAssetInfo;
  readonly amount: string;
  readonly sourceAmount: string;
}

export interface Source {
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
}

interface NewPossessor {
  readonly possessorAddress: string;
}

interface Status {
  readonly status: typeof STATUS.FREE | typeof STATUS.FROZEN | typeof STATUS.GONE;
}

/** Something frozen can be claimed from the first to the last height, both included. */
export interface Frozen {
  readonly frozenId: string;
  readonly minEffectiveHeight: number;
  readonly maxEffectiveHeight: number;
}

/** Why an amount is frozen. Only the home chain's events contain it. */
export type FrozenReason = 'EXCHANGE' | 'GIFT' | 'TRUST' | 'STAKE' | 'ENTITY';

interface Reason {
  readonly frozenReason?: FrozenReason;
}

interface EntityFactory extends Account, Source, NewPossessor, Status {
  readonly factoryId: string;
  readonly entityPrealnum: string;
  readonly entityFrozenAssetPrealnum: string;
  readonly purchaseAssetPrealnum: string;
}

interface EntityIssue extends Account, Source, NewPossessor, Status {
  readonly issueId: string;
  readonly factoryId: string;
  readonly entityFactoryPossessorAddress: string;
  readonly entityFrozenAssetPrealnum: string;
}
