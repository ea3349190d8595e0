import type { Ledger } from '../ledger';
import { outsideAssets, type OutsideAsset, type OutsideChainName } from '../outside-assets';
import type { Gift } from './chain';
import { filled, get, listOf, paged, post, text, whole, type Route } from '../routes';

/** What the ledger keeps of an outside chain's transaction. */
export interface OutsideRecord {
  /** In smallest units, as are all amounts here. */
  readonly value: string;
  readonly fee: string;
  /** The signed transaction as it was broadcast. */
  readonly extra: object;
  /** The chain's own words for a line of its history. */
  readonly details: object;
}

type Address = (value: unknown) => string | undefined;

/** The paths that Ethereum, BNB Smart Chain and Tron have in common. */
export function commonPaths(
  prefix: string,
  chain: OutsideChainName,
  ledger: Ledger<OutsideRecord>,
  address: Address,
): Route[] {
  const assets = outsideAssets[chain];
  const [main, ...tokens] = assets;

  return [
    get(`${prefix}/balance`, { address }, (ask) => String(ledger.balance(ask.address, main.symbol))),

    post(`${prefix}/account/balance/v2`, { address, contracts: listOf(address) }, (ask) =>
      tokens
        .filter(({ contract }) => ask.contracts.includes(contract))
        .map(({ symbol, decimals, contract }) => ({
          amount: String(ledger.balance(ask.address, symbol)),
          decimals,
          symbol,
          icon: '',
          contractAddress: contract,
        })),
    ),

    post(`${prefix}/trans/pending`, { address, 'assetSymbol?': text }, (ask) =>
      ledger
        .pending(ask.address)
        .filter(({ asset }) => !ask.assetSymbol || asset === ask.assetSymbol)
        .map(({ id, sender, recipient, asset, accepted, record: { value, fee, extra } }) => ({
          state: 2,
          txHash: id,
          from: sender,
          to: recipient,
          value,
          fee,
          assetSymbol: asset,
          createdTime: new Date(accepted).toISOString(),
          extra,
        })),
    ),

    post(
      `${prefix}/contract/tokens`,
      { page: whole, pageSize: whole, 'contractAddress?': address, 'keywords?': text },
      ({ page, pageSize, contractAddress, keywords = '' }) => {
        const found = tokens.filter(
          ({ contract, symbol }) =>
            (!contractAddress || contract === contractAddress) && symbol.includes(keywords.toUpperCase()),
        );
        const data = found.map(({ contract, symbol, decimals }) => ({
          address: contract,
          symbol,
          icon: '',
          decimals,
        }));
        return paged('data', data, page, pageSize);
      },
    ),

    post(`${prefix}/contract/token/detail`, { symbol: filled }, (ask) => {
      const asset = assets.find(({ symbol }) => symbol === ask.symbol);
      if (!asset) return null;
      const { symbol, name, decimals, contract } = asset;
      return {
        chain,
        address: contract,
        symbol,
        name,
        decimals,
        icon: '',
        publishTime: new Date(ledger.findBlock(1)!.time).toISOString(),
        totalSupply: String(ledger.total(symbol)),
        website: '',
      };
    }),
  ];
}

/** A million gifts of each asset. */
export function issuedOf(assets: readonly OutsideAsset[]): Gift[] {
  return giftsOf(assets).map(({ asset, amount }) => ({ asset, amount: amount * 1_000_000n }));
}

export function giftsOf(assets: readonly OutsideAsset[]): Gift[] {
  return assets.map(({ symbol, gift, decimals }) => ({
    asset: symbol,
    amount: BigInt(gift) * 10n ** BigInt(decimals),
  }));
}
