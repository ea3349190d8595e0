import { chainTable, type InternalChainRow, type OutsideChainRow } from './chain-table';

type Table = typeof chainTable;
type Row = Table[keyof Table];

/** The chains that the app serves: their names in code, with those in stored keys, such as `Pellor: 'Pellor Chain'`. */
export const CHAIN_NAME = Object.fromEntries(
  Object.entries(chainTable).map(([name, { id }]) => [id, name]),
) as { readonly [Name in keyof Table as Table[Name]['id']]: Name };
export type CHAIN_NAME = keyof Table;

type ChainOf<Family extends Row['family']> = {
  [Name in CHAIN_NAME]: Table[Name]['family'] extends Family ? Name : never;
}[CHAIN_NAME];

export type InternalChain = ChainOf<'internal'>;
export type EvmChain = ChainOf<'evm'>;

/** The chain's row of the table, or undefined for an unknown name. */
export function rowOf(chain: string): InternalChainRow | OutsideChainRow | undefined {
  return Object.hasOwn(chainTable, chain) ? chainTable[chain as CHAIN_NAME] : undefined;
}

/** Whether the chain is an internal one. Unknown names count as internal. */
export function isInternalChain(chain: string | undefined): chain is InternalChain {
  return !!chain && (rowOf(chain)?.family ?? 'internal') === 'internal';
}

/** Whether the chain is Ethereum or BNB Smart Chain, whose fees are paid for gas. */
export function isEvmChain(chain: string): chain is EvmChain {
  return rowOf(chain)?.family === 'evm';
}

export const allChains = Object.keys(chainTable) as CHAIN_NAME[];
export const internalChains = allChains.filter(isInternalChain);

/** The chain that `WalletListSortRules` puts first. Its wallets cannot be renamed. */
export const LEADING_CHAIN = CHAIN_NAME.Ravelin;

/** Chains that an earlier release served; the wallet store removes the identity's wallets there when it upgrades. */
export enum RETIRED_CHAIN {
  Orvane = 'Orvane',
  Sorrel = 'Sorrel',
}

/** Chain names that stand unchanged in front of an icon's name. */
export const ICON_CHAIN_LIST: readonly string[] = allChains;

/** The colours of the chains that have one: `tron`, `pellor` … */
export const chainColors = Object.fromEntries(
  Object.values(chainTable).flatMap(({ id, color }) => (color ? [[id.toLowerCase(), color.value]] : [])),
) as Readonly<Record<Lowercase<Extract<Row, { color: object }>['id']>, string>>;

// The operator's names

type TaggedRow = Extract<Row, { operatorTag: string }>;
type InternalTagged = Extract<TaggedRow, { family: 'internal' }>;
type OutsideTagged = Exclude<TaggedRow, InternalTagged>;

/** The chains for which the operator offers payment services. */
const taggedRows = Object.values(chainTable).filter((row): row is TaggedRow => row.operatorTag !== null);
export const operatorsInternalChains = taggedRows.filter((row) => row.family === 'internal');
export const operatorsOutsideChains = taggedRows.filter((row) => row.family !== 'internal');

/** The operator's tags of the internal chains, including that of a retired one. */
export const InternalChainName = {
  ...Object.fromEntries(operatorsInternalChains.map(({ operatorTag }) => [operatorTag, operatorTag])),
  SORREL: 'SORREL',
} as { readonly [Tag in InternalTagged['operatorTag'] | 'SORREL']: Tag };
export type InternalChainName = keyof typeof InternalChainName;

/** The operator's tags of the outside chains. */
export const ExternalChainName = Object.fromEntries(
  operatorsOutsideChains.map(({ operatorTag }) => [operatorTag, operatorTag]),
) as { readonly [Tag in OutsideTagged['operatorTag']]: Tag };
export type ExternalChainName = keyof typeof ExternalChainName;

export type OperatorChainName = InternalChainName | ExternalChainName;

/** The operator's tag for each chain. Bitcoin and Tamsin have none. */
export const LOCAL_TO_NODE_CHAIN_NAME: Readonly<Partial<Record<string, OperatorChainName>>> =
  Object.fromEntries(taggedRows.map(({ id, operatorTag }) => [CHAIN_NAME[id], operatorTag]));

/** The chain for each of the operator's tags, except those of retired chains. */
export const NODE_CHAIN_NAME_TRANSFER: Readonly<Partial<Record<string, CHAIN_NAME>>> = Object.fromEntries(
  taggedRows.map(({ id, operatorTag }) => [operatorTag, CHAIN_NAME[id]]),
);

/** The name of each chain's token standard. */
export const LOCAL_CHAIN_NAME_TRANSFER_NORM = Object.fromEntries(
  Object.entries(chainTable).map(([chain, { tokenStandard }]) => [chain, tokenStandard]),
) as Readonly<Record<CHAIN_NAME, string>>;
