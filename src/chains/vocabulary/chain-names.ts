/** The chains that the app serves. The values stand in stored keys: they can never change. */
export enum CHAIN_NAME {
  Tron = 'Tron',
  Ethereum = 'Ethereum',
  Binance = 'Binance',
  Bitcoin = 'Bitcoin',
  Caltris = 'Caltris',
  OrvaneV2 = 'OrvaneV2',
  Dunmore = 'Dunmore',
  Pellor = 'Pellor Chain',
  Virelle = 'Virelle',
  Ravelin = 'Ravelin',
  Tamsin = 'Tamsin',
}

/** Chains that an earlier release served; the wallet store removes their wallets when it upgrades. */
export enum RETIRED_CHAIN {
  Orvane = 'Orvane',
  Sorrel = 'Sorrel',
}

/** Chain names that stand unchanged in front of an icon's name. */
export const ICON_CHAIN_LIST: readonly string[] = Object.values(CHAIN_NAME);

/** The operator's tags of the internal chains. */
export enum InternalChainName {
  ORVANEV2 = 'ORVANEV2',
  CLQCHAIN = 'CLQCHAIN',
  DUNMORE = 'DUNMORE',
  PELLOR = 'PELLOR',
  VIRELLE = 'VIRELLE',
  RAVELIN = 'RAVELIN',
  SORREL = 'SORREL',
}

/** The operator's tags of the outside chains. */
export enum ExternalChainName {
  ETH = 'ETH',
  BSC = 'BSC',
  TRON = 'TRON',
}

export type OperatorChainName = InternalChainName | ExternalChainName;

/** From a chain to the operator's tag of it; Bitcoin and Tamsin have none. */
export const LOCAL_TO_NODE_CHAIN_NAME: Readonly<Partial<Record<string, OperatorChainName>>> = {
  [CHAIN_NAME.Tron]: ExternalChainName.TRON,
  [CHAIN_NAME.Ethereum]: ExternalChainName.ETH,
  [CHAIN_NAME.Binance]: ExternalChainName.BSC,
  [CHAIN_NAME.Caltris]: InternalChainName.CLQCHAIN,
  [CHAIN_NAME.OrvaneV2]: InternalChainName.ORVANEV2,
  [CHAIN_NAME.Dunmore]: InternalChainName.DUNMORE,
  [CHAIN_NAME.Pellor]: InternalChainName.PELLOR,
  [CHAIN_NAME.Virelle]: InternalChainName.VIRELLE,
  [CHAIN_NAME.Ravelin]: InternalChainName.RAVELIN,
};

/** The way back: from the operator's tag to the chain. */
export const NODE_CHAIN_NAME_TRANSFER: Readonly<Partial<Record<string, CHAIN_NAME>>> = Object.fromEntries(
  Object.entries(LOCAL_TO_NODE_CHAIN_NAME).map(([chain, tag]) => [tag, chain]),
);

/** The token-standard label shown beside an asset. */
export const LOCAL_CHAIN_NAME_TRANSFER_NORM: Readonly<Record<CHAIN_NAME, string>> = {
  ...(Object.fromEntries(Object.values(CHAIN_NAME).map((chain) => [chain, chain])) as Record<
    CHAIN_NAME,
    string
  >),
  [CHAIN_NAME.Tron]: 'TRC20',
  [CHAIN_NAME.Ethereum]: 'ERC20',
  [CHAIN_NAME.Binance]: 'BEP20',
};
