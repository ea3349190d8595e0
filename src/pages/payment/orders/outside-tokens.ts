import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { NODE_CHAIN_NAME_TRANSFER, type CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { isNamedTruly, knownToken } from '#chains/vocabulary/known-tokens';
import type { MintDepositInfo, MintSupportConfig } from '../client/order-services';
import type { SupportAsset } from './order-kind';

/** The operator's tokens and addresses on outside chains, in the form in which people know them. */
@Injectable({ providedIn: 'root' })
export class OutsideTokens {
  private readonly chains = inject(ChainService);

  /** What can be minted with, and redeemed to. USDT leads each chain's tokens. */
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
   * Converts one of the operator's assets. Returns nothing for a token that the app does not know, or not by this name:
   * a user who pays "100 USDT" would pay 100 of that one.
   */
  async read(chain: CHAIN_NAME, asset: MintDepositInfo): Promise<SupportAsset | undefined> {
    const { assetType, icon, contract, depositAddress } = asset;
    // A main asset has no contract. With one, the payment would become an empty call of that address.
    const contractAddress = (await this.chains.fromOperatorAddress(contract, chain)) || undefined;
    if (contractAddress && !isNamedTruly(chain, contractAddress, assetType)) return undefined;
    return {
      chain,
      assetType,
      logoUrl: icon,
      contractAddress,
      decimals: knownToken(chain, contractAddress ?? '')?.decimals,
      depositAddress: await this.chains.fromOperatorAddress(depositAddress[0], chain),
    };
  }
}
