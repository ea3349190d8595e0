import type { ApplyEventName, ApplyEvents, ApplyTransactionEvent } from '#chain-core/node';
import type { Ledger, Movement } from '../ledger';
import { demand } from '../routes';

export interface AccountFact {
  readonly secondPublicKey?: string;
  /** With 16 or 17 an account can send nothing, with 17 it can receive nothing either. */
  readonly accountStatus?: number;
}

export interface AssetFact {
  /** Who applied for the asset, and who got the whole issue. */
  readonly applyAddress: string;
  readonly genesisAddress: string;
  readonly issuedAssetPrealnum: string;
}

/** Names an asset in the ledger. */
export function assetKey({ magic, assetType }: { magic: string; assetType: string }): string {
  return `${magic}/${assetType}`;
}

/**
 * Books the events of one transaction: the only place where transactions change an internal chain. It knows balances,
 * frozen amounts, pay-secret keys, frozen accounts and who possesses what; other events change nothing here.
 */
export class EventBooking {
  readonly movements: Movement[] = [];
  private readonly facts = new Map<string, object>();

  constructor(readonly ledger: Ledger) {}

  take({ type, applyInfo }: ApplyTransactionEvent): void {
    const listener = listeners[type as ApplyEventName] ?? possession;
    if (applyInfo) listener(applyInfo as never, this, type);
  }

  /** Writes down what the transaction changes besides balances. */
  settle(): void {
    for (const [key, fact] of this.facts) this.ledger.setFact(key, fact);
  }

  move({ address, assetInfo, amount }: Pick<ApplyEvents['asset'], 'address' | 'assetInfo' | 'amount'>): void {
    this.movements.push({ address, asset: assetKey(assetInfo), amount: BigInt(amount) });
  }

  read<T extends object>(key: string): T | undefined {
    return (this.facts.get(key) ?? this.ledger.fact(key)) as T | undefined;
  }

  write(key: string, fact: object): void {
    this.facts.set(key, fact);
  }
}

type Listener<Info> = (info: Info, booking: EventBooking, event: string) => void;

const listeners: { readonly [Name in ApplyEventName]?: Listener<ApplyEvents[Name]> } = {
  fee(info, booking) {
    booking.move(info);
    booking.move({ ...info, address: booking.ledger.bank, amount: info.sourceAmount });
  },
  asset: (info, booking) => booking.move(info),

  frozenAsset(info, booking) {
    booking.move(info);
    booking.write(`frozen ${info.frozenId} ${assetKey(info.assetInfo)}`, { amount: info.sourceAmount });
  },
  unfrozenAsset(info, booking) {
    const key = `frozen ${info.frozenId} ${assetKey(info.assetInfo)}`;
    const frozen = BigInt(booking.read<{ amount: string }>(key)?.amount ?? 0);
    const left = frozen - BigInt(info.sourceAmount);
    demand(left >= 0n, `Asset not enough, ${info.frozenId} has frozen ${frozen}`);
    booking.write(key, { amount: String(left) });
    booking.move(info);
  },

  issueAsset(info, booking) {
    const key = `asset ${info.assetInfo.assetType}`;
    demand(!booking.read(key), `Asset ${info.assetInfo.assetType} already exist`);
    const { address: applyAddress, genesisAddress, sourceAmount: issuedAssetPrealnum } = info;
    booking.write(key, { applyAddress, genesisAddress, issuedAssetPrealnum } satisfies AssetFact);
    booking.move({ ...info, address: info.genesisAddress });
  },
  destroyAsset: (info, booking) =>
    booking.move({ ...info, address: info.assetsApplyAddress, amount: `-${info.sourceAmount}` }),

  setSecondPublicKey({ address, secondPublicKeyBuffer }, booking) {
    const secondPublicKey = Buffer.from(secondPublicKeyBuffer).toString('hex');
    booking.write(`account ${address}`, { ...booking.read(`account ${address}`), secondPublicKey });
  },
  frozenAccount({ address, accountStatus }, booking) {
    booking.write(`account ${address}`, { ...booking.read(`account ${address}`), accountStatus });
  },
};

/** A DApp id, location name, entity or certificate comes up, passes on, is frozen, released, or ends. */
function possession(info: Possession, booking: EventBooking, event: string): void {
  for (const { entityId } of info.entityStructList ?? [])
    possession({ ...info, entityStructList: [], entityId }, booking, event);
  const id = info.dappid ?? info.name ?? info.entityId ?? info.certificateId;
  if (!id) return;
  const held = booking.read<EntityHolding>(`holding ${id}`) ?? { possessor: '', status: 255 };
  const expected = /^(issue|register)/.test(event) ? 255 : event.startsWith('unfrozen') ? 17 : 0;
  const mayChange = held.status === expected && (expected > 0 || held.possessor === info.address);
  demand(mayChange, `${info.address} can not ${event} ${id}`);
  const { possessorAddress: possessor = held.possessor, status = 0 } = info;
  const { issueId = held.issueId, entityFrozenAssetPrealnum: deposit = held.deposit } = info;
  if (event === 'destroyEntity') {
    // What is released next must be the deposit of this very entity, not what somebody else has frozen.
    const isOwn = info.frozenId === issueId && info.entityFactory?.entityFrozenAssetPrealnum === deposit;
    demand(isOwn, `${id} was not issued by ${info.frozenId} with this deposit`);
  }
  booking.write(`holding ${id}`, { possessor, status, issueId, deposit } satisfies EntityHolding);
}

export interface EntityHolding {
  readonly possessor: string;
  readonly status: number;
  /** Of an entity: the transaction that issued it, and what that froze for it. */
  readonly issueId?: string;
  readonly deposit?: string;
}

interface Possession {
  readonly address: string;
  readonly possessorAddress?: string;
  /** 0 in use, 17 frozen, 255 gone. */
  readonly status?: number;
  readonly dappid?: string;
  readonly name?: string;
  readonly entityId?: string;
  /** Of entities that are issued together. */
  readonly entityStructList?: readonly { readonly entityId: string }[];
  readonly issueId?: string;
  readonly entityFrozenAssetPrealnum?: string;
  readonly entityFactory?: { readonly entityFrozenAssetPrealnum: string };
  readonly frozenId?: string;
  readonly certificateId?: string;
}
