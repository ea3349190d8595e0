import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { TaxInformationModel } from '#chain-core/model/transactions/shared-models';
import type { JsonOf } from '#chain-core/model/wire/message-model';
import type { HoldingWord, PossessionEventName, Source } from './apply-events';

/** Anything that can change its owner: an amount of an asset, or a holding, which is owned as a whole. */
export interface Item extends Source {
  readonly parentAssetType: PARENT_ASSET_TYPE;
  /** The type of an asset, or the id of a holding. */
  readonly assetType: string;
  readonly amount: string;
  readonly taxInformation?: Tax;
}

export type Tax = JsonOf<TaxInformationModel>;

export interface HoldingKind {
  readonly word: HoldingWord;
  /** The name of the field with the holding's id in events. An `Item` has the id in `assetType`. */
  readonly id: 'dappid' | 'name' | 'entityId' | 'certificateId';
  readonly validator: 'isValidDAppId' | 'isValidLocationName' | 'isValidEntityId' | 'isValidCertificateId';
  /** The events for a holding that is frozen, released, or handed over. */
  readonly events: Readonly<Record<HoldingChange, PossessionEventName>>;
}

export type HoldingChange = 'freeze' | 'release' | 'handOver';

export const holdingKinds: Readonly<Partial<Record<PARENT_ASSET_TYPE, HoldingKind>>> = {
  [PARENT_ASSET_TYPE.DAPP]: {
    word: 'DApp',
    id: 'dappid',
    validator: 'isValidDAppId',
    events: { freeze: 'frozenDApp', release: 'unfrozenDApp', handOver: 'changeDAppPossessor' },
  },
  [PARENT_ASSET_TYPE.LOCATION_NAME]: {
    word: 'LocationName',
    id: 'name',
    validator: 'isValidLocationName',
    events: {
      freeze: 'frozenLocationName',
      release: 'unfrozenLocationName',
      handOver: 'changeLocationNamePossessor',
    },
  },
  [PARENT_ASSET_TYPE.ENTITY]: {
    word: 'Entity',
    id: 'entityId',
    validator: 'isValidEntityId',
    events: { freeze: 'frozenEntity', release: 'unfrozenEntity', handOver: 'changeEntityPossessor' },
  },
  [PARENT_ASSET_TYPE.CERTIFICATE]: {
    word: 'Certificate',
    id: 'certificateId',
    validator: 'isValidCertificateId',
    events: {
      freeze: 'frozenCertificate',
      release: 'unfrozenCertificate',
      handOver: 'changeCertificatePossessor',
    },
  },
};

/** Only entities are taxed. Some old blocks name a tax for other items, too, which has no effect. */
export function taxOf({ parentAssetType, taxInformation }: Item): Tax | undefined {
  return parentAssetType === PARENT_ASSET_TYPE.ENTITY ? taxInformation : undefined;
}

/** Also true for "00". */
export function isZero(amount: string): boolean {
  return BigInt(amount) === 0n;
}
