/*
 * Describes a redemption to the order pages: its fixed settings, the terms it runs under, and how
 * a signed payment is passed on. loadTerms asks two services at once and turns their answers into
 * assets, limits, ratio and fees; place later reports the signed transaction. The terms are a
 * snapshot, so new conditions show up only after another loadTerms, which also refreshes
 * increaseInfo.
 */
import { inject, Injectable, signal } from '@angular/core';
import { FROM_TYPE } from '#chains/chain-contract';
import { CHAIN_NAME, LOCAL_TO_NODE_CHAIN_NAME, type ExternalChainName } from '#chains/vocabulary/chain-names';
import type { SignedTransaction } from '#pages/shared/payment/payment-flow';
import { PAYMENT_DETAILS_PAGE_STATUS } from '#pages/shared/payment/payment-records';
import { expandExponent, parseDecimal, toBigInt } from '#toolkit/exact-numbers';
import { RechargeService, RedemptionService, type RedemptionConfig } from '../client/order-services';
import { StakingHistoryPage } from '../history/staking-history-page';
import type { OrderKind, OrderTerms } from './order-kind';
import { OutsideTokens } from './outside-tokens';
import { ZUSK_CHAINS, zuskOn } from './zusk';

/** Gives a dollar token on an outside chain for ZUSK, less the operator's fee. */
@Injectable({ providedIn: 'root' })
export class RedemptionOrder implements OrderKind {
  readonly fromType = FROM_TYPE.REDEMPTION;
  readonly status = PAYMENT_DETAILS_PAGE_STATUS.RedemptionDetails;
  readonly detailTitle = 'Redemption Detail';
  readonly defaultChains = { pay: CHAIN_NAME.Ravelin, receive: CHAIN_NAME.Tron };
  readonly history: OrderKind['history'] = {
    path: 'staking/history',
    query: { tabIndex: 1 },
    page: StakingHistoryPage,
  };

  private readonly recharges = inject(RechargeService);
  private readonly redemptions = inject(RedemptionService);
  private readonly tokens = inject(OutsideTokens);

  /** How the exchange ratio grows, for the page with the rules. */
  readonly increaseInfo = signal<RedemptionConfig['increaseInfo'] | undefined>(undefined);

  async loadTerms(): Promise<OrderTerms> {
    // If either request fails, loadTerms rejects before increaseInfo is touched, so the former
    // value remains.
    const [support, config] = await Promise.all([
      this.recharges.getMintSupportConfig(),
      this.redemptions.getRedemptionConfig(),
    ]);
    const { min, max, fee, redemptionRatio, redemptionAddress } = config;
    this.increaseInfo.set(config.increaseInfo);
    const limits = { min: toBigInt(min), max: toBigInt(max) };
    // A ratio that is zero, negative or not a number becomes undefined instead of a fraction.
    // String() writes a number like 0.0000001 as 1e-7, so the exponent is expanded before parsing.
    const ratio =
      Number(redemptionRatio) > 0 ? parseDecimal(expandExponent(String(redemptionRatio))) : undefined;
    return {
      payable: ZUSK_CHAINS.map((chain) => zuskOn(chain, redemptionAddress?.[0])),
      receivable: await this.tokens.listOf(support),
      ratio: () => ratio,
      limits: () => limits,
      // The fees are keyed by the node's chain names, so the local name is translated first. A
      // chain without an entry costs '0'.
      payoutFee: ({ chain }) => fee[LOCAL_TO_NODE_CHAIN_NAME[chain] as ExternalChainName] ?? '0',
    };
  }

  /** The payment's remark tells the operator who gets the payout. */
  async place({ chain, created }: SignedTransaction): Promise<void> {
    await this.redemptions.initiateRedemption(created.transaction, chain);
  }
}
