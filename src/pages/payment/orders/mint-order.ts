/*
 * Supplies the order form with the terms for minting ZUSK, and hands over the signed payment.
 * `loadTerms` combines three of the operator's configurations: the supported tokens with their
 * limits, the gift, and the current rates. Ratio and limits are worked out once and are the same
 * for every asset and wallet; gift and bonus texts are built per asset. `place` reports the
 * payment along with the receiving address.
 */
import { inject, Injectable } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { FROM_TYPE } from '#chains/chain-contract';
import { CHAIN_NAME, LOCAL_TO_NODE_CHAIN_NAME, type InternalChainName } from '#chains/vocabulary/chain-names';
import type { SignedTransaction } from '#pages/shared/payment/payment-flow';
import { PAYMENT_DETAILS_PAGE_STATUS } from '#pages/shared/payment/payment-records';
import { expandExponent, parseDecimal, toBigInt } from '#toolkit/exact-numbers';
import { RechargeService } from '../client/order-services';
import { StakingHistoryPage } from '../history/staking-history-page';
import type { OrderKind, OrderReceiver, OrderTerms } from './order-kind';
import { OutsideTokens } from './outside-tokens';
import { ZUSK_CHAINS, zuskOn } from './zusk';

/**
 * Gives ZUSK on an internal chain for a dollar token on an outside one, with a gift in the internal chain's main asset.
 */
@Injectable({ providedIn: 'root' })
export class MintOrder implements OrderKind {
  readonly fromType = FROM_TYPE.MINT;
  readonly status = PAYMENT_DETAILS_PAGE_STATUS.MintDetails;
  readonly detailTitle = 'Mint Detail';
  readonly defaultChains = { pay: CHAIN_NAME.Tron, receive: CHAIN_NAME.Ravelin };
  readonly history: OrderKind['history'] = {
    path: 'staking/history',
    query: { tabIndex: 0 },
    page: StakingHistoryPage,
  };

  private readonly recharges = inject(RechargeService);
  private readonly tokens = inject(OutsideTokens);
  private readonly chains = inject(ChainService);

  async loadTerms(): Promise<OrderTerms> {
    const [support, { giftMainAsset }, { zusk, main }] = await Promise.all([
      this.recharges.getMintSupportConfig(),
      this.recharges.getMintRuleConfig(),
      this.recharges.getMintCurrentRuleConfig(),
    ]);
    const { min, max } = support.depositLimit;
    const limits = { min: toBigInt(min), max: toBigInt(max) };
    // Small numbers turn into text such as "1e-7", so the exponent is expanded before parsing. A
    // rate of zero gives no ratio, and the draft then stays incomplete.
    const ratio = zusk > 0 ? parseDecimal(expandExponent(String(zusk))) : undefined;
    return {
      payable: await this.tokens.listOf(support),
      receivable: ZUSK_CHAINS.map((chain) => zuskOn(chain)),
      ratio: () => ratio,
      limits: () => limits,
      // The gift follows the receiving chain, whose symbol names the asset. `OrderDraft.keeps`
      // compares it, so a changed gift makes an order outdated.
      gift: ({ chain }) => ({
        chain,
        assetType: this.chains.getChainInfo(chain).symbol,
        amount: giftMainAsset,
      }),
      // Undefined if `main` is zero, so that no bonus of 0 is announced. Unlike the gift, it names
      // Ravelin whichever chain receives.
      bonus: ({ assetType }) =>
        main > 0
          ? $localize`:@@orders.bonus:+ ${expandExponent(String(main))}:amount: RVLN per ${assetType}:asset:, on Ravelin`
          : undefined,
    };
  }

  /**
   * Needs a transaction with a `note`, which supplies the paid token's symbol. The receiving asset
   * is not passed on: the wallet's chain and address are enough.
   */
  async place({ chain, created, note }: SignedTransaction, { wallet }: OrderReceiver): Promise<void> {
    const chainName = LOCAL_TO_NODE_CHAIN_NAME[wallet.chain] as InternalChainName;
    await this.recharges.initiateRecharge(
      { chainName, address: wallet.address },
      {
        chain,
        assetType: note!.assetSymbol,
        mainAssetType: this.chains.getChainInfo(chain).symbol,
        transaction: created.transaction,
      },
    );
  }
}
