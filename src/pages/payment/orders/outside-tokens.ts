import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { NODE_CHAIN_NAME_TRANSFER, type CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { isNamedTruly, knownToken } from '#chains/vocabulary/known-tokens';
import type { MintDepositInfo, MintSupportConfig } from '../client/order-services';
import type { SupportAsset } from './order-kind';

/** Converts the operator's assets and addresses into the form that users know. */
@Injectable({ providedIn: 'root' })
export class OutsideTokens {
  private readonly chains = inject(ChainService);

  /** The tokens with which users can mint ZUSK, and for which they can redeem it. USDT comes first on each chain. */
  async listOf({ depositSupport }: MintSupportConfig): Promise<SupportAsset[]> {
    const tokens = Object.entries(depositSupport).flatMap(([tag, { depositInfo }]) => {
      const chain = NODE_CHAIN_NAME_TRANSFER[tag];
      return chain ? Object.values(depositInfo).map((token) => this.read(chain, token)) : [];
    });
    const assets = (await Promise.all(tokens)).filter((asset) => asset !== undefined);
    const isUsdt = ({ assetType }: SupportAsset) => Number(assetType.toLowerCase() === 'usdt');
    return assets.sort((a, b) => isUsdt(b) - isUsdt(a));
  }

  /**
   * Converts one of the operator's assets. Returns undefined for a token that the app does not know, or knows by
   * another name: a user who pays "100 USDT" would otherwise pay 100 of that other token.
   */
  async read(chain: CHAIN_NAME, asset: MintDepositInfo): Promise<SupportAsset | undefined> {
    const { assetType, icon, contract, depositAddress } = asset;
    // The operator sends an empty contract for a main asset.
    const contractAddress = (await this.chains.fromOperatorAddress(contract, chain)) || undefined;
    if (contractAddress && !isNamedTruly(chain, contractAddress, assetType)) return undefined;
    return {
      chain,
      assetType,
      logoUrl: icon,
      contractAddress,
      decimals: knownToken(chain, contractAddress ?? '')?.decimals,
      depositAddress: await this.chains.fromOperatorAddress(depositAddress?.[0] ?? '', chain),
    };
  }
}
