import type { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import type { SelectWalletItem } from '#pages/shared/wallet-directory';
import type { OrderTerms, SupportAsset } from './order-kind';

/** The payer and receiver of an order, with their assets. */
export interface OrderSides {
  readonly payer: { readonly wallet: SelectWalletItem; readonly asset: SupportAsset };
  /** Has no asset if nothing on the receiving wallet's chain can be bought with the payment. */
  readonly receiver: { readonly wallet: SelectWalletItem; readonly asset?: SupportAsset };
}

/** The user's new choices. The others stay as they are, if the terms allow it. */
export interface ChosenSides {
  readonly payer?: SelectWalletItem;
  readonly pay?: SupportAsset;
  readonly receiver?: SelectWalletItem;
  readonly receive?: SupportAsset;
}

/**
 * Applies a choice and adapts the rest to it: another chain, for example, has other assets. The first call has to
 * choose both wallets.
 */
export function sidesWith(terms: OrderTerms, chosen: ChosenSides, former?: OrderSides): OrderSides {
  const wallet = chosen.payer ?? former!.payer.wallet;
  const asset = sameOrFirst(payableBy(terms, wallet), chosen.pay ?? former?.payer.asset)!;
  const payer = { wallet, asset };
  const receiver = { wallet: chosen.receiver ?? former!.receiver.wallet };
  const receivable = receivableBy(terms, { payer, receiver });
  const received = sameOrFirst(receivable, chosen.receive ?? former?.receiver.asset);
  return { payer, receiver: { ...receiver, asset: received } };
}

export const payableBy = ({ payable }: OrderTerms, { chain }: SelectWalletItem): SupportAsset[] =>
  payable.filter((asset) => asset.chain === chain);

/**
 * The assets that the receiver can get for the payment. In the same wallet, an asset cannot be exchanged for itself.
 */
export function receivableBy(terms: OrderTerms, { payer, receiver }: OrderSides): SupportAsset[] {
  const isOneWallet = isSameWallet(payer.wallet, receiver.wallet);
  return terms.receivable.filter(
    (asset) =>
      asset.chain === receiver.wallet.chain &&
      fits(terms, payer.asset, asset) &&
      !(isOneWallet && isSameAsset(payer.asset, asset)),
  );
}

/** Exchanges the two sides. Undefined if the operator does not offer that. */
export function exchangedSides(terms: OrderTerms, { payer, receiver }: OrderSides): ChosenSides | undefined {
  const pay = terms.payable.find((asset) => isSameAsset(asset, receiver.asset));
  const receive = terms.receivable.find((asset) => isSameAsset(asset, payer.asset));
  if (!pay || !receive || !fits(terms, pay, receive)) return undefined;
  return { payer: receiver.wallet, pay, receiver: payer.wallet, receive };
}

/** Whether users can both pay and get at least one asset. If not, payer and receiver can never change places. */
export const offersExchange = ({ payable, receivable }: OrderTerms): boolean =>
  receivable.some((asset) => payable.some((other) => isSameAsset(asset, other)));

export const chainsOf = (assets: readonly SupportAsset[]): CHAIN_NAME[] => [
  ...new Set(assets.map(({ chain }) => chain)),
];

interface Address {
  readonly chain: string;
  readonly address: string;
}

export const isSameWallet = (a: Address, b?: Address): boolean =>
  a.chain === b?.chain && a.address === b.address;

export const isSameAsset = (a: SupportAsset, b?: SupportAsset): boolean =>
  a.chain === b?.chain && a.assetType === b.assetType && a.contractAddress === b.contractAddress;

const fits = (terms: OrderTerms, pay: SupportAsset, receive: SupportAsset): boolean =>
  terms.fits?.(pay, receive) ?? true;

/** The asset with the same name as the wanted one, otherwise the first one. */
const sameOrFirst = (assets: readonly SupportAsset[], wanted?: SupportAsset): SupportAsset | undefined =>
  assets.find(({ assetType }) => assetType === wanted?.assetType) ?? assets[0];
