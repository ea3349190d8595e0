import { ensure } from '#chain-core/model/errors/refusals';
import type { Judgment } from '../judgment';
import type { VerifierTable } from './verifier-rules';

export const assetVerifiers = {
  TRANSFER_ASSET: {
    first: async (record, judgment) => void (await assetOf(judgment, record)),
    accounts: ({ assetType }, judgment) => checkRecipient(judgment, assetType),
  },
} satisfies VerifierTable;

interface NamedAsset {
  readonly sourceChainName: string;
  readonly sourceChainMagic: string;
  readonly assetType: string;
}

export function assetOf({ verifiers, book }: Judgment, asset: NamedAsset) {
  const { sourceChainName, sourceChainMagic, assetType } = asset;
  return verifiers.helperLogicVerifier.isAssetExist(sourceChainName, sourceChainMagic, assetType, book);
}

/** An account that is frozen for an issue of its own receives the main asset only. The home chain lets it have all. */
async function checkRecipient(judgment: Judgment, assetType: string): Promise<void> {
  const { transaction, book, config, generation } = judgment;
  if (generation === 'homeChain') return;
  const { address, accountStatus } = (await book.getAccountInfo(transaction.recipientId!))!;
  ensure(accountStatus !== 16 || assetType === config.assetType, 'PERMISSION_DENIED', {
    operationName: `Transfer asset ${assetType} to ${address}, because ${address} was frozen`,
  });
}
