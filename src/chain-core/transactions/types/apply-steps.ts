import { chainAssetInfoHelper, type ChainAssetInfo } from '#chain-core/model/config/chain-asset-info';
import { STATUS } from '#chain-core/model/statuses';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { cacheGetter } from '#toolkit/members';
import type { TransactionHelper } from '../transaction-helper';
import type { Account, ApplyStep, Frozen, FrozenReason, Source } from './apply-events';
import { BodyChecks } from './body-checks';
import { isZero, taxOf, type HoldingChange, type Item, type Tax } from './holdings';
import type { Parties } from './type-rules';

/** The events that most changes consist of: an item is handed over, frozen, or released again. */
export abstract class ApplySteps extends BodyChecks {
  abstract readonly recordName: string;
  abstract readonly transactionHelper: TransactionHelper;
  protected abstract readonly rules: { readonly frozenReason?: FrozenReason };

  // Items of any kind

  *handOver(item: Item, { sender, recipientId }: Parties): Iterable<ApplyStep> {
    if (item.parentAssetType === PARENT_ASSET_TYPE.ASSETS) {
      yield* this.move(this.assetInfo(item), item.amount, sender, recipientId);
    } else yield this.aboutHolding('handOver', item, { ...sender, possessorAddress: recipientId });
  }

  /** Announces the tax of an entity, but doesn't freeze it: `freezeTaxes` does that. */
  *freeze(item: Item, sender: Account, frozen: Frozen): Iterable<ApplyStep> {
    if (item.parentAssetType === PARENT_ASSET_TYPE.ASSETS) {
      yield this.freezeAmount(this.assetInfo(item), item.amount, sender, frozen);
    } else {
      yield this.aboutHolding('freeze', item, { address: sender.address, ...frozen, status: STATUS.FROZEN });
      yield* this.payTax(item, taxOf(item));
    }
  }

  /** Freezes the taxes of all these items as one amount. */
  *freezeTaxes(items: readonly Item[], sender: Account, frozen: Frozen): Iterable<ApplyStep> {
    const taxes = items.map((item) => BigInt(taxOf(item)?.taxAssetPrealnum ?? 0));
    const sum = taxes.reduce((total, tax) => total + tax, 0n);
    if (sum) yield this.freezeAmount(this.mainAsset, String(sum), sender, frozen);
  }

  /**
   * Releases an item that the recipient had frozen: the sender gets the item, and the tax collector gets the tax.
   * `item.amount` is what the sender takes. A holding with the amount "0" returns to the recipient, except on Dunmore.
   */
  *release(item: Item, parties: Parties, frozenId: string, taxFrozenId = frozenId): Iterable<ApplyStep> {
    const { sender, recipientId } = parties;
    const { parentAssetType, amount } = item;
    if (parentAssetType === PARENT_ASSET_TYPE.ASSETS) {
      return yield this.releaseAmount(this.assetInfo(item), amount, sender, { frozenId, recipientId });
    }
    const isReturned = isZero(amount) && this.generation !== 'dunmore';
    const possessorAddress = isReturned ? recipientId : sender.address;
    yield this.aboutHolding('release', item, { ...sender, possessorAddress, status: 0, frozenId });

    const tax = taxOf(item);
    if (!tax) return;
    const { taxAssetPrealnum, taxCollector: address } = tax;
    if (isZero(taxAssetPrealnum)) yield* this.pay(taxAssetPrealnum, sender, address);
    else {
      const frozen = { frozenId: taxFrozenId, recipientId };
      yield this.releaseAmount(this.mainAsset, taxAssetPrealnum, { address }, frozen);
    }
  }

  /** Lets the listeners compare the tax with that of the item. */
  *payTax(item: Item, tax: Tax | undefined): Iterable<ApplyStep> {
    if (!tax) return;
    const { sourceChainName, sourceChainMagic, parentAssetType, assetType } = item;
    const { taxCollector, taxAssetPrealnum } = tax;
    const taxed = { sourceChainName, sourceChainMagic, parentAssetType, assetType };
    yield ['payTax', { ...taxed, taxInformation: { taxCollector, taxAssetPrealnum } }];
  }

  private aboutHolding(change: HoldingChange, item: Item, info: object): ApplyStep {
    const { sourceChainName, sourceChainMagic, parentAssetType, assetType } = item;
    const { events, id } = this.holdingKind(
      parentAssetType,
      'parentAssetType',
      `transaction.asset.${this.recordName}`,
    );
    const applyInfo = { ...info, sourceChainName, sourceChainMagic, [id]: assetType };
    return [events[change], applyInfo] as unknown as ApplyStep;
  }

  // Amounts

  /** Moves an amount of an asset from one account to another. */
  *move(assetInfo: ChainAssetInfo, amount: string, from: Account, to: string): Iterable<ApplyStep> {
    yield ['asset', { ...from, assetInfo, amount: `-${amount}`, sourceAmount: amount }];
    yield ['asset', { address: to, assetInfo, amount, sourceAmount: amount }];
  }

  /** Pays a tax or a price in the main asset. On Dunmore, yields no events for an amount of 0. */
  *pay(amount: string, from: Account, to: string): Iterable<ApplyStep> {
    if (this.generation !== 'dunmore' || !isZero(amount)) {
      yield* this.move(this.mainAsset, amount, from, to);
    }
  }

  freezeAmount(
    assetInfo: ChainAssetInfo,
    amount: string,
    sender: Account,
    frozen: Frozen & { readonly totalUnfrozenTimes?: number },
  ): ApplyStep {
    const change = { ...sender, assetInfo, amount: `-${amount}`, sourceAmount: amount };
    return ['frozenAsset', { ...change, ...frozen, ...this.frozenReason }];
  }

  /** @param frozen has the account that froze the amount as `recipientId`. */
  releaseAmount(
    assetInfo: ChainAssetInfo,
    amount: string,
    to: Account,
    frozen: { readonly frozenId: string; readonly recipientId: string },
  ): ApplyStep {
    const change = { ...to, assetInfo, amount, sourceAmount: amount };
    return ['unfrozenAsset', { ...change, ...frozen, ...this.frozenReason }];
  }

  get frozenReason(): { frozenReason?: FrozenReason } {
    return this.generation === 'homeChain' ? { frozenReason: this.rules.frozenReason } : {};
  }

  frozenBy(transaction: Transaction): Frozen {
    return {
      maxEffectiveHeight: this.transactionHelper.getTransactionMaxEffectiveHeight(transaction),
      minEffectiveHeight: this.transactionHelper.getTransactionMinEffectiveHeight(transaction),
      frozenId: transaction.signature,
    };
  }

  @cacheGetter
  get mainAsset(): ChainAssetInfo {
    const { chainName, magic, assetType } = this.configHelper;
    return this.assetInfo({ sourceChainName: chainName, sourceChainMagic: magic, assetType });
  }

  /** Only the home chain identifies assets by the name of their chain, too. */
  assetInfo({
    sourceChainName,
    sourceChainMagic,
    assetType,
  }: Source & { readonly assetType: string }): ChainAssetInfo {
    return this.generation === 'homeChain'
      ? chainAssetInfoHelper.getAssetInfo(sourceChainName, sourceChainMagic, assetType)
      : chainAssetInfoHelper.getAssetInfo(sourceChainMagic, assetType);
  }
}
