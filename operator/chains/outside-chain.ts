import { Interface } from 'ethers';
import { ExternalTransStateID } from '#chains/vocabulary/payment-types';
import type { OutsideLedger, StoredEntry } from './outside-ledger';
import { outsideAssets, type OutsideAsset, type OutsideChainName } from './outside-assets';
import { attempt, filled, get, listOf, paged, post, text, whole, type Route } from '../routes';
import type { Coin, Gift } from './chain';

/** The data that the ledger stores for a transaction on an EVM chain or Tron. */
export interface OutsideRecord {
  /** In smallest units, like all amounts here. */
  readonly value: string;
  readonly fee: string;
  /** The transaction fails in its block: it costs its fee, but moves nothing. */
  readonly hasFailed?: boolean;
  /** The signed transaction as it was broadcast. */
  readonly extra: object;
  /** The fields that the chain's own API adds to a line of the history. */
  readonly details: object;
  /** The payment that the sender intended, if the call of a token's contract fails. */
  readonly awaited?: { readonly to: string; readonly value: string; readonly assetSymbol: string };
}

const { WAIT_ON_CHAIN, ON_CHAIN_FAIL } = ExternalTransStateID;

type ReadAddress = (value: unknown) => string | undefined;

/** The paths that Ethereum, BNB Smart Chain and Tron have in common. */
export function commonPaths(
  prefix: string,
  chain: OutsideChainName,
  ledger: OutsideLedger<OutsideRecord>,
  address: ReadAddress,
): Route[] {
  const assets = outsideAssets[chain];
  const [main, ...tokens] = assets;

  return [
    get(`${prefix}/balance`, { address }, (args) => String(ledger.balance(args.address, main.symbol))),

    post(`${prefix}/account/balance/v2`, { address, contracts: listOf(filled) }, (args) =>
      args.contracts.flatMap((contractAddress) => {
        const token = tokens.find(({ contract }) => contract === address(contractAddress));
        if (!token) return [];
        const { symbol, decimals } = token;
        const amount = String(ledger.balance(args.address, symbol));
        return [{ amount, decimals, symbol, icon: '', contractAddress }];
      }),
    ),

    post(`${prefix}/trans/pending`, { address, 'assetSymbol?': text }, (args) =>
      [...ledger.pending(args.address), ...ledger.failed(args.address)]
        .map(({ id, sender, recipient, asset, accepted, height, record }) => ({
          state: height === null ? WAIT_ON_CHAIN : ON_CHAIN_FAIL,
          txHash: id,
          from: sender,
          to: recipient,
          value: record.value,
          fee: record.fee,
          assetSymbol: asset,
          createdTime: new Date(accepted).toISOString(),
          extra: record.extra,
          ...record.awaited,
        }))
        .filter(({ assetSymbol }) => !args.assetSymbol || assetSymbol === args.assetSymbol),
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

    post(`${prefix}/contract/token/detail`, { symbol: filled }, (args) => {
      const asset = assets.find(({ symbol }) => symbol === args.symbol);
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

/** The payment of a checked transaction, in smallest units. The fee is in the main asset. */
export interface Payment extends Pick<OutsideRecord, 'hasFailed' | 'extra' | 'details'> {
  readonly id: string;
  readonly sender: string;
  readonly recipient: string;
  readonly asset: OutsideAsset;
  readonly sum: bigint;
  readonly fee: bigint;
}

export function acceptPayment(
  ledger: OutsideLedger<OutsideRecord>,
  main: OutsideAsset,
  { id, sender, recipient, asset: { symbol, contract }, sum, fee, hasFailed, extra, details }: Payment,
  now: number,
  settle?: () => void,
  replaced?: StoredEntry<OutsideRecord>,
): void {
  const movements = [
    { address: sender, asset: main.symbol, amount: -fee },
    { address: ledger.bank, asset: main.symbol, amount: fee },
    { address: sender, asset: symbol, amount: -sum },
    { address: hasFailed ? sender : recipient, asset: symbol, amount: sum },
  ];
  const value = String(sum);
  const record: OutsideRecord = { value, fee: String(fee), hasFailed, extra, details };
  const entry = { id, sender, recipient, asset: symbol, movements, record };
  // A token's history lists only successful transfers. A failed call of its contract is listed for the main asset.
  const awaited = { to: recipient, value, assetSymbol: symbol };
  const call = { recipient: contract, asset: main.symbol, record: { ...record, value: '0', awaited } };
  ledger.accept({ ...entry, ...(hasFailed && contract && call) }, now, settle, replaced);
}

export const hasFailedInBlock = ({ height, record }: StoredEntry<OutsideRecord>): boolean =>
  height !== null && !!record.hasFailed;

const tokenInterface = new Interface(['function transfer(address to, uint256 amount)']);

/** Encodes a transfer as a call of the token's contract. Addresses are in Ethereum's form, also on Tron. */
export function transferCall(recipient: string, amount: bigint): string {
  return tokenInterface.encodeFunctionData('transfer', [recipient, amount]);
}

export function readTransferCall(data: string): [recipient: string, amount: bigint] {
  const [recipient, amount] = attempt(
    () => tokenInterface.decodeFunctionData('transfer', data),
    'execution reverted',
  );
  return [recipient, amount];
}

export function coinsOf(assets: readonly OutsideAsset[]): Coin[] {
  return assets.map(({ symbol, decimals, contract, gift }) => ({
    symbol,
    asset: symbol,
    decimals,
    contract,
    gift: BigInt(gift) * 10n ** BigInt(decimals),
  }));
}

/** The supply of each asset: a million times the faucet's gift. */
export function issuedOf(coins: readonly Coin[]): Gift[] {
  return coins.map(({ asset, gift }) => ({ asset, amount: gift * 1_000_000n }));
}
