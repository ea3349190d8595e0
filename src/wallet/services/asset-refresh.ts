import { inject, Injectable } from '@angular/core';
import { isLocalLogo } from '#chains/asset-logos';
import { ChainService } from '#chains/chain-service';
import type { OutsideAddressAssets } from '#chains/chain-contract';
import type { OutsideChain } from '#chains/chain-configs';
import { isInternalChain } from '#chains/vocabulary/chain-names';
import { isPossibleFigure, isSameContract, knownTokensOf } from '#chains/vocabulary/known-tokens';
import { toBigInt } from '#toolkit/exact-numbers';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, ChainAddressAsset, PublicAddressInfo } from '#wallet/stores/wallet-records';

/** An asset as its chain reports it. */
export interface ReportedAsset {
  readonly assetType: string;
  readonly amount: string;
  readonly icon?: string;
  /** The decimals of an asset on an outside chain. They may be 0 or missing if the server doesn't know the number. */
  readonly decimals?: number | string;
  readonly contractAddress?: string;
}

/** Updates the stored assets of an address from its chain. */
@Injectable({ providedIn: 'root' })
export class AssetRefresh {
  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  /** Number of requests so far; `answered` holds the latest answered one of each address. */
  private asked = 0;
  private readonly answered = new Map<AddressKey, number>();

  /** Returns the new amounts, or undefined if the chain's answer is uncertain or comes too late. */
  async refresh(stored: PublicAddressInfo): Promise<Record<string, string> | undefined> {
    const { addressKey, chain } = stored;
    const question = ++this.asked;
    const reported = await this.ask(stored);
    // The answer to a later request has come first. This one is older, and could show coins that have been spent since.
    if (!reported || question < (this.answered.get(addressKey) ?? 0)) return undefined;
    this.answered.set(addressKey, question);
    // Read the record again: during the request, the user may have chosen further assets, whose balances are unknown.
    const current = await this.walletStore.getPublicAddressInfo(addressKey);
    const asked = stored.assets.map(({ contractAddress }) => contractAddress);
    const isUnasked = ({ contractAddress }: ChainAddressAsset) =>
      !!contractAddress && !asked.includes(contractAddress);
    if (current.assets.some(isUnasked)) return this.refresh(current);
    const { kept, gone } = mergeAssets(current, reported, this.chains.getChainInfo(chain));
    for (const asset of kept) asset.logoUrl = await this.logoOf(chain, asset, reported);
    await this.walletStore.updateChainAddressAssetsInfo(addressKey, kept, { delAssets: gone });
    return balancesOf(kept);
  }

  /**
   * Asks the chain for the assets. If the list is empty, the address seems to hold nothing. Returns undefined if the
   * answer is uncertain.
   */
  private async ask(stored: PublicAddressInfo): Promise<ReportedAsset[] | undefined> {
    const { chain, address, assets } = stored;
    let reported: ReportedAsset[];
    if (isInternalChain(chain)) {
      const service = this.chains.getChainService(chain);
      const answer = await service.getAddressAssets(address);
      reported = Object.values(answer?.assets[service.config.magic] ?? {}).map(
        ({ assetType, assetNumber: amount, iconUrl: icon }) => ({ assetType, amount, icon }),
      );
      // A server that lags behind may know no assets, or not even the address. So ask for each balance before showing 0.
      // If the server does not know the balance either, the last known one stays.
      if (reported.length === 0) {
        const held = assets.filter(({ amount }) => amount !== '0');
        const left = await Promise.all(
          held.map(async ({ assetType, amount = '0' }) => {
            return (await service.getAssetBalance(address, assetType)) ?? amount;
          }),
        );
        if (left.every((amount) => toBigInt(amount) === 0n)) return [];
      }
    } else {
      const { service, symbol } = this.chains.getChainInfo(chain);
      const listed = assets.flatMap(({ assetType, contractAddress }) =>
        contractAddress && assetType !== symbol ? contractAddress : [],
      );
      const others = this.unlistedTokens(stored);
      const answer = await service.getAddressAssets(address, [...listed, ...others]);
      reported = Object.values((answer as OutsideAddressAssets).assets).filter(
        ({ contractAddress = '', amount }) => !others.includes(contractAddress) || Number(amount) > 0,
      );
    }
    if (reported.length === 0) return undefined;
    if (!reported.every(({ amount }) => isPossibleFigure(amount)))
      throw new Error(`${address} cannot have that much on ${chain}`);
    return reported.map((asset) => ({ ...asset, amount: String(toBigInt(asset.amount ?? 0)) }));
  }

  /**
   * Known tokens that the address may hold but does not list, for example after its phrase was restored. None if the
   * user has chosen the list.
   */
  private unlistedTokens({ chain, assets, isCustomAssets }: PublicAddressInfo): string[] {
    if (isCustomAssets) return [];
    const { network } = this.chains.getChainService(chain as OutsideChain).config;
    return knownTokensOf(chain, network)
      .map(({ contract }) => contract)
      .filter(
        (known) => !assets.some(({ contractAddress }) => isSameContract(chain, contractAddress, known)),
      );
  }

  /**
   * The asset's logo: what the chain reports, none if the app has its own, or else the stored one. Internal chains
   * generate a missing one.
   */
  private async logoOf(
    chain: string,
    asset: ChainAddressAsset,
    reported: readonly ReportedAsset[],
  ): Promise<string | undefined> {
    const { assetType, logoUrl } = asset;
    const icon = reportOf(asset, reported)?.icon;
    if (icon) return icon;
    if (isLocalLogo(assetType, chain)) return undefined;
    if (logoUrl || !isInternalChain(chain)) return logoUrl;
    return this.chains.getChainService(chain).getAssetsLogoUrl(assetType);
  }
}

/** The known balances. An asset that was never asked for is left out, because its balance is unknown, not 0. */
export function balancesOf(assets: readonly ChainAddressAsset[]): Record<string, string> {
  return Object.fromEntries(
    assets.flatMap(({ assetType, amount }) => (amount === undefined ? [] : [[assetType, amount]])),
  );
}

/**
 * Merges a report into the stored assets. Assets that are missing in the report are removed, except the main asset,
 * tokens with a contract, which no chain reports by itself, and those that the user chose: these stay with a balance of
 * 0.
 */
export function mergeAssets(
  { assets, isCustomAssets }: PublicAddressInfo,
  reported: readonly ReportedAsset[],
  main: { readonly symbol: string; readonly decimals: number },
): { kept: ChainAddressAsset[]; gone: ChainAddressAsset[] } {
  const isNew = ({ assetType }: ReportedAsset) => !assets.some((asset) => asset.assetType === assetType);
  const added = isCustomAssets ? [] : reported.filter(isNew).map((asset) => newAsset(asset, main.decimals));
  const stays = (asset: ChainAddressAsset) =>
    isCustomAssets ||
    asset.assetType === main.symbol ||
    !!asset.contractAddress ||
    reportOf(asset, reported) !== undefined;
  return {
    kept: [...assets.filter(stays), ...added].map((asset) => ({
      ...asset,
      amount: reportOf(asset, reported)?.amount ?? '0',
    })),
    gone: assets.filter((asset) => !stays(asset)),
  };
}

/**
 * The report of an asset. Anybody can issue a token under another token's name, so if a report names the contract, only
 * the contract counts.
 */
function reportOf(
  { assetType, contractAddress }: ChainAddressAsset,
  reported: readonly ReportedAsset[],
): ReportedAsset | undefined {
  return reported.find((asset) =>
    asset.contractAddress ? asset.contractAddress === contractAddress : asset.assetType === assetType,
  );
}

function newAsset(
  { assetType, decimals, contractAddress }: ReportedAsset,
  chainDecimals: number,
): ChainAddressAsset {
  const useDefaultDecimals = !(Number(decimals) > 0);
  return { assetType, decimals: Number(decimals ?? chainDecimals), useDefaultDecimals, contractAddress };
}
