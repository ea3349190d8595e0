/*
 * Compares acceptances with the offer that they carry a copy of, and works out the least payment
 * for what is taken. Each matcher sets up a `Comparison` of offer and copy and goes through the
 * fields and the proof of the key. Prices are read from the copy, so they mean something only
 * together with the comparison. `leastPayment` holds the rounding rule for all rates, and the
 * checks of lists share it through `leastByRatio`.
 */
import { ensure } from '#chain-core/model/errors/refusals';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import type { MessageModel } from '#chain-core/model/wire/message-model';
import type { ModelOf } from '#chain-core/transactions/types/type-rules';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { multiplyByFraction, type IntegerLike } from '#toolkit/exact-numbers';
import type { Judgment } from '../judgment';
import { checkKeyOfProof, Comparison } from './answers';

// Checks for acceptances that carry a copy of their offer. The copy must be right, and the payment high enough. Senders
// who take back their own offer pay no price.

type Plain<Key extends TransactionTypeKey> = Omit<ModelOf<Key>, keyof MessageModel | '_json'>;

export function matchAsset(
  judgment: Judgment,
  acceptance: Plain<'BE_EXCHANGE_ASSET'>,
  offer: Plain<'TO_EXCHANGE_ASSET'>,
): void {
  const { exchangeAsset: copy, toExchangeNumber: taken, beExchangeNumber: paid } = acceptance;
  const comparison = comparisonOf(
    offer,
    copy,
    'exchangeAsset',
    'ExchangeAssetTransaction',
    'beExchangeAsset',
  );
  comparison.same('toExchangeSource', 'beExchangeSource', 'toExchangeChainName', 'beExchangeChainName');
  comparison.same('toExchangeAsset', 'beExchangeAsset', 'toExchangeNumber');
  comparison.sameOptional('exchangeRate', ['prevWeight', 'nextWeight']);
  // On Dunmore, the check of the body has compared the payment with the rate.
  if (judgment.generation !== 'dunmore') {
    const target = 'BeExchangeAssetTransaction.beExchangeAsset';
    const paidProp = `beExchangeNumber ${paid}`;
    // Taking back your own offer costs exactly 0, but something must be taken.
    if (isOwn(judgment)) {
      ensure(taken !== '0', 'PROP_SHOULD_GT_FIELD', {
        prop: `toExchangeNumber ${taken}`,
        field: '0',
        target,
      });
      ensure(paid === '0', 'PROP_SHOULD_EQ_FIELD', { prop: paidProp, field: '0', target });
    } else {
      // This refuses only an exchange of nothing for nothing. Whether a payment of 0 is enough for
      // what is taken is left to the rate below.
      const isSomething = taken !== '0' || paid !== '0';
      ensure(isSomething, 'PROP_SHOULD_GT_FIELD', { prop: paidProp, field: '0', target: 'beExchangeAsset' });
      // Without a rate, both weights are undefined, and `leastPayment` refuses them as invalid.
      const { prevWeight, nextWeight } = copy.exchangeRate ?? {};
      // `nextWeight` counts for the wanted side and `prevWeight` for the offered one. With a
      // `prevWeight` of 2 and a `nextWeight` of 3, taking 10 costs at least 15.
      checkPaid(paidProp, paid, leastPayment(taken, nextWeight, prevWeight), target);
    }
  }
  comparison.sameList('cipherPublicKeys');
  checkKeyOfProof(
    copy.cipherPublicKeys,
    acceptance.ciphertextSignature,
    'beExchangeAsset',
    'toExchangeAsset',
  );
}

/**
 * Compares the copy and the proof only, with no payment to work out. The unused judgment keeps the
 * signature that `accepting` calls.
 */
export function matchSpecial(
  _: Judgment,
  { exchangeSpecialAsset: copy, ciphertextSignature: proof }: Plain<'BE_EXCHANGE_SPECIAL_ASSET'>,
  offer: Plain<'TO_EXCHANGE_SPECIAL_ASSET'>,
): void {
  const names = 'ExchangeSpecialAssetTransaction';
  const comparison = comparisonOf(offer, copy, 'exchangeSpecialAsset', names, 'beExchangeSpecialAsset');
  comparison.same('toExchangeSource', 'beExchangeSource', 'toExchangeAsset', 'beExchangeAsset');
  comparison.same('toExchangeChainName', 'beExchangeChainName', 'exchangeNumber');
  comparison.same('exchangeAssetType', 'exchangeDirection');
  comparison.sameList('cipherPublicKeys');
  checkKeyOfProof(copy.cipherPublicKeys, proof, 'beExchangeSpecialAsset', 'toExchangeSpecialAsset');
}

export function matchAny(
  judgment: Judgment,
  acceptance: Plain<'BE_EXCHANGE_ANY'>,
  offer: Plain<'TO_EXCHANGE_ANY'>,
): void {
  const { exchangeAny: copy } = acceptance;
  const comparison = comparisonOf(offer, copy, 'exchangeAny', 'ExchangeAnyTransaction', 'beExchangeAny');
  comparison.same('toExchangeSource', 'beExchangeSource', 'toExchangeParentAssetType');
  comparison.same('beExchangeParentAssetType', 'toExchangeAssetType', 'beExchangeAssetType');
  comparison.same('toExchangeAssetPrealnum');
  comparison.sameOptional('beExchangeAssetPrealnum');
  comparison.sameOptional('assetExchangeWeightRatio', ['toExchangeAssetWeight', 'beExchangeAssetWeight']);
  comparison.sameOptional('taxInformation', ['taxCollector', 'taxAssetPrealnum']);
  comparison.sameList('cipherPublicKeys');
  checkKeyOfProof(copy.cipherPublicKeys, acceptance.ciphertextSignature, 'beExchangeAny', 'toExchangeAny');
  checkPriceOfAny(judgment, acceptance);
}

/**
 * The first case that fits decides: own offer, ratio, fixed price of an asset, and last a single
 * thing that isn't an asset. So a ratio wins over a fixed price, and a missing price counts as 0.
 */
function checkPriceOfAny(judgment: Judgment, acceptance: Plain<'BE_EXCHANGE_ANY'>): void {
  const { exchangeAny: offer, toExchangeAssetPrealnum: taken, beExchangeAssetPrealnum: paid } = acceptance;
  const { assetExchangeWeightRatio: ratio, beExchangeAssetPrealnum: price = '0' } = offer;
  const target = 'beExchangeAny';
  const prop = `beExchangeAssetPrealnum ${paid}`;
  const isPriced = offer.beExchangeParentAssetType === PARENT_ASSET_TYPE.ASSETS;
  if (isOwn(judgment)) ensure(paid === '0', 'PROP_SHOULD_EQ_FIELD', { prop, field: '0', target });
  else if (ratio) checkPaid(prop, paid, leastByRatio(taken, ratio), target);
  else if (isPriced) checkPaid(prop, paid, BigInt(price), target);
  else ensure(paid === '1', 'PROP_SHOULD_EQ_FIELD', { prop, field: '1', target });
}

function comparisonOf<T extends object>(
  offer: T,
  copy: T,
  name: string,
  type: string,
  record: string,
): Comparison<T> {
  // A function, so that both records are turned into JSON only when the details are asked for.
  const detail = () => ({
    to_compare_prop: `trsAsset: ${JSON.stringify(offer)}`,
    be_compare_prop: `${name}: ${JSON.stringify(copy)}`,
    to_target: `Be${type}`,
    be_target: `To${type}`,
  });
  return new Comparison(offer, copy, detail, `Be${type}.${record}.${name}`);
}

// Amounts

export function isOwn({ transaction: { senderId, recipientId } }: Judgment): boolean {
  // The waiver of the price rests on this comparison alone. That is why `accepting` calls
  // `checkAddressee` with the offer before it matches anything.
  return senderId === recipientId;
}

/**
 * Paying more than the least is allowed. Amounts are compared as numbers, because as text '9'
 * would be greater than '10'.
 */
export function checkPaid(prop: string, paid: string, least: bigint, target: string): void {
  ensure(BigInt(paid) >= least, 'PROP_SHOULD_GTE_FIELD', { prop, field: String(least), target });
}

type Ratio = NonNullable<Plain<'TO_EXCHANGE_ANY'>['assetExchangeWeightRatio']>;

export function leastByRatio(taken: string, ratio: Ratio): bigint {
  // The wanted weight goes first, as the numerator. Swapped, the price would be turned upside
  // down.
  return leastPayment(taken, ratio.beExchangeAssetWeight, ratio.toExchangeAssetWeight);
}

/**
 * Returns the least payment for what is taken. The price is rounded, half a unit up. Rounding down may give away no
 * more than one unit of what is taken: if 1000 coins cost one share, 400 coins also cost one.
 */
function leastPayment(taken: string, wanted?: IntegerLike, offered?: IntegerLike): bigint {
  // An offered weight of 0 must be refused here, as it becomes the denominator. A wanted weight of
  // 0 is allowed, and makes the price 0.
  const isRate = wanted !== undefined && offered !== undefined && BigInt(offered) > 0n;
  ensure(isRate, 'PROP_IS_INVALID', { prop: `exchange rate ${wanted}/${offered}`, target: 'transaction' });
  const payment = multiplyByFraction(taken, { numerator: wanted, denominator: offered }, 'round');
  // Tests whether the payment covers all but one unit of what is taken, by multiplying instead of
  // dividing, so nothing is lost. At 1000 for 1, taking 1400 rounds to 1, but 1399 is more than
  // 1000, so the price becomes 2. At 3 for 1, taking 10 rounds to 3, and 9 is no more than 9, so
  // it stays 3. Taking 0 costs 0.
  const isPaid = (BigInt(taken) - 1n) * BigInt(wanted) <= payment * BigInt(offered);
  return isPaid ? payment : payment + 1n;
}
