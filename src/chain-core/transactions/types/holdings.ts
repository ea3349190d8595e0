import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { Account, ApplyStep, HoldingWord, Source } from './apply-events';

/** What is owned as a whole, unlike amounts of an asset. */
interface HoldingKind {
  /** The word for it in the names of its events. */
  readonly word: HoldingWord;
  /** The event's field for what the transaction calls `assetType`. */
  readonly id: 'dappid' | 'name' | 'entityId' | 'certificateId';
  readonly validator: 'isValidDAppId' | 'isValidLocationName' | 'isValidEntityId' | 'isValidCertificateId';
}

export const holdingKinds: Readonly<Partial<Record<PARENT_ASSET_TYPE, HoldingKind>>> = {
  [PARENT_ASSET_TYPE.DAPP]: { word: 'DApp', id: 'dappid', validator: 'isValidDAppId' },
  [PARENT_ASSET_TYPE.LOCATION_NAME]: { word: 'LocationName', id: 'name', validator: 'isValidLocationName' },
  [PARENT_ASSET_TYPE.ENTITY]: { word: 'Entity', id: 'entityId', validator: 'isValidEntityId' },
  [PARENT_ASSET_TYPE.CERTIFICATE]: {
    word: 'Certificate',
    id: 'certificateId',
    validator: 'isValidCertificateId',
  },
};

/** The event by which a holding passes from the sender to another account. */
export function handOver(
  { word, id }: HoldingKind,
  { sourceChainName, sourceChainMagic, assetType }: Source & { readonly assetType: string },
  sender: Account,
  possessorAddress: string,
): ApplyStep {
  const applyInfo = { ...sender, possessorAddress, sourceChainName, sourceChainMagic, [id]: assetType };
  return [`change${word}Possessor`, applyInfo] as unknown as ApplyStep;
}
