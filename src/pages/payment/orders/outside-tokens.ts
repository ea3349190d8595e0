import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { CHAIN_NAME, NODE_CHAIN_NAME_TRANSFER } from '#chains/vocabulary/chain-names';
import type { MintSupportConfig } from '../client/order-services';
import type { SupportAsset } from './order-kind';

/** The operator's tokens and addresses on outside chains, in the form in which people know them. */
@Injectable({ providedIn: 'root' })
export class OutsideTokens {
  private readonly chains = inject(ChainService);

  /** What can be minted with, and redeemed to. USDT leads each chain's tokens. */
  async listOf({ depositSupport }: MintSupportConfig): Promise<SupportAsset[]> {
    const tokens = Object.entries(depositSupport).flatMap(([tag, { depositInfo }]) => {
      const chain = NODE_CHAIN_NAME_TRANSFER[tag];
      return chain ? Object.values(depositInfo).map((token) => ({ chain, token })) : [];
    });
    const assets = await Promise.all(
      tokens.map(async ({ chain, token }): Promise<SupportAsset> => ({
        chain,
        assetType: token.assetType,
        logoUrl: token.icon,
        contractAddress: await this.shown(chain, token.contract),
        depositAddress: await this.shown(chain, token.depositAddress[0]),
      })),
    );
    const isUsdt = ({ assetType }: SupportAsset) => Number(assetType.toLowerCase() === 'usdt');
    return assets.sort((a, b) => isUsdt(b) - isUsdt(a));
  }

  /** The operator writes Tron's addresses in hex. */
  async shown(chain: CHAIN_NAME, address = ''): Promise<string> {
    return chain === CHAIN_NAME.Tron ? this.chains.getChainService(chain).addressfromHex(address) : address;
  }
}
