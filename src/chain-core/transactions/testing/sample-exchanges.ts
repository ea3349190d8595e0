import type { TransactionTypeKey } from '../../model/transactions/transaction-types';
import { chains, recipientId, signature, tax, type Changes, type create } from './sample-transactions';

export type ExchangeKey = Extract<TransactionTypeKey, `${'TO' | 'BE'}_EXCHANGE_${string}`>;

/** An offered or wanted item. Further members replace the fields of its side. */
export interface Side {
  readonly kind: number;
  readonly id: string;
  readonly taxInformation?: object;
  readonly [field: string]: unknown;
}

export const coins: Side = { kind: 5, id: 'COIN' };
export const gold: Side = { kind: 5, id: 'GOLD' };
export const silver: Side = { kind: 5, id: 'SILVER' };
export const dapp: Side = { kind: 1, id: 'ABCDEFG8' };
export const name: Side = { kind: 2, id: 'a.caltris' };
export const entity: Side = { kind: 3, id: 'forge_one', taxInformation: tax };
export const untaxed: Side = { kind: 3, id: 'forge_two', taxInformation: { ...tax, taxAssetPrealnum: '0' } };
export const certificate: Side = { kind: 6, id: 'diploma' };

export const ratio = { toExchangeAssetWeight: '2', beExchangeAssetWeight: '3' };

/**
 * Returns a valid offer or acceptance, as arguments for `create`, with changes to its sides, record and body. An
 * acceptance takes the whole offer.
 */
export function exchange(
  key: ExchangeKey,
  offered: Side | readonly Side[],
  wanted: Side | readonly Side[],
  record: object = {},
  changes: Changes = {},
): Parameters<typeof create> {
  const { magic, chainName } = chains[changes.chain ?? 'general'].orvaneCore.config;
  const wantedSides = [wanted].flat();
  const isForAsset = wantedSides[0].kind === 5;
  const toExchangeAssets = [offered].flat().map(({ kind, id, ...fields }) => ({
    toExchangeSource: magic,
    toExchangeChainName: chainName,
    toExchangeParentAssetType: kind,
    toExchangeAssetType: id.replace('caltris', chainName),
    toExchangeAssetPrealnum: kind === 5 ? '10' : '1',
    assetExchangeWeightRatio: kind === 5 && isForAsset ? ratio : undefined,
    ...fields,
  }));
  const isRated =
    !/BE_EXCHANGE_ANY_MULTI|MULTI_ALL/.test(key) &&
    toExchangeAssets.every((entry) => entry.assetExchangeWeightRatio);
  const beExchangeAssets = wantedSides.map(({ kind, id, ...fields }) => ({
    beExchangeSource: magic,
    beExchangeChainName: chainName,
    beExchangeParentAssetType: kind,
    beExchangeAssetType: id,
    beExchangeAssetPrealnum: isRated ? undefined : kind === 5 ? '100' : '1',
    ...fields,
  }));

  const [[entry], [beExchangeAsset]] = [toExchangeAssets, beExchangeAssets];
  const { taxInformation, ...side } = beExchangeAsset as typeof beExchangeAsset &
    Pick<Side, 'taxInformation'>;
  const isAssetOffered = entry.toExchangeParentAssetType === 5;
  const price = isForAsset ? '100' : '1';
  // One record serves all offers of a single item: each type takes the fields that it knows.
  const offer = {
    cipherPublicKeys: [],
    exchangeRate: { prevWeight: '3', nextWeight: '2' },
    ...entry,
    ...side,
    toExchangeAsset: entry.toExchangeAssetType,
    beExchangeAsset: side.beExchangeAssetType,
    toExchangeNumber: entry.toExchangeAssetPrealnum,
    exchangeNumber: isAssetOffered ? '10' : '100',
    exchangeAssetType: Math.min(entry.toExchangeParentAssetType, side.beExchangeParentAssetType) - 1,
    exchangeDirection: isAssetOffered ? 1 : 0,
  };
  const lists = { toExchangeAssets, beExchangeAsset, beExchangeAssets };
  const acceptance = {
    transactionSignature: signature,
    taxInformation,
    toExchangeAssetPrealnum: entry.toExchangeAssetPrealnum,
    beExchangeAssetPrealnum: price,
    toExchangeNumber: entry.toExchangeAssetPrealnum,
    beExchangeNumber: price,
    exchangeAny: offer,
    exchangeAsset: offer,
    exchangeSpecialAsset: offer,
  };
  const isOffer = key.startsWith('TO');
  const good = key.includes('MULTI')
    ? { ...lists, ...(isOffer ? { cipherPublicKeys: [] } : { transactionSignature: signature }) }
    : isOffer
      ? offer
      : acceptance;
  return [key, { ...good, ...record }, { recipientId: isOffer ? undefined : recipientId, ...changes }];
}
