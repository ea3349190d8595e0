/*
 * Moves amounts between balances, frozen records and asset issues. Debits and credits of balances
 * pass through `applyChange`, which reads the balance from the book and stores the new one, so a
 * later event sees what earlier ones left. Freezing debits the account and then files a record by
 * address, frozen id and asset type; releasing and signing load it with `claimable` and update it
 * with `claim`. An issue is a record of its own: issuing creates it, and increasing or destroying
 * changes its remaining amount through `changeIssue`.
 */
import type { FrozenAsset, IssuedAsset } from '#chain-core/host/host-modules';
import { jsbiHelper } from '#chain-core/model/config/fraction-rules';
import { ensure } from '#chain-core/model/errors/refusals';
import { spelled } from '#chain-core/model/generation';
import type { ApplyEvents } from '#chain-core/transactions/types/apply-events';
import type { Judgment } from '../judgment';
import type { AssetId } from '../ledger-book';
import type { EffectsOf } from './effect';
import { checkFreezable, checkMainBalance } from './freezing';

/**
 * The shape that `applyChange` needs. The richer events, such as a freeze, are passed to it as
 * they are.
 */
type AmountChange = ApplyEvents['asset'];

/** Paying, freezing and releasing amounts; issuing and destroying assets. */
export const amountEffects = {
  /** Fees are always paid in the main asset. */
  async fee(info, judgment) {
    const { mainAsset, generation } = judgment;
    // The charge below goes to the main asset whatever asset the event names. On `homeChain`, an
    // event that names another one is refused first.
    if (generation === 'homeChain') checkMainAsset(info, judgment);
    await applyChange(judgment, info, 'spendFee', mainAsset);
  },
  asset: (info, judgment) => applyChange(judgment, info, 'spendAsset'),

  async frozenAsset(info, judgment) {
    const { address, assetInfo, frozenId, minEffectiveHeight, maxEffectiveHeight } = info;
    const { totalUnfrozenTimes: times } = info;
    // The account is debited before the record is touched, so an amount that the balance can't
    // cover is refused before anything is frozen.
    await applyChange(judgment, info, 'frozenAsset');
    const ids = [address, frozenId, assetInfo.assetType];
    const before = await judgment.book.getFrozenAsset(address, frozenId, assetInfo.assetType);
    // Only stakes and deposits can grow, which never expire. A macro call freezes under the signature of the macro's
    // template: if that is a trust or a gift, its sender could end it early, or keep it from being paid out.
    const { MAX_UINT_32_INTEGER: limit } = judgment.verifiers.transactionCore.baseHelper;
    ensure(!before || before.maxEffectiveHeight >= limit - 1, 'ALREADY_EXIST', {
      prop: `frozenId ${frozenId}`,
      target: 'blockChain',
      errorId: judgment.errorId('TRANSACTION_IN_TRS'),
    });
    // An addition is merged into the record under the same ids. With 100 frozen and 50 added, the
    // amount becomes 150; with 2 releases left and 1 added, 3 remain. If the event gives no number
    // of releases, the record has none either, which `claim` treats as no limit.
    judgment.book.write('getFrozenAsset', ids, {
      sourceChainName: assetInfo.chainName ?? '',
      sourceChainMagic: assetInfo.magic,
      assetType: assetInfo.assetType,
      amount: String(BigInt(before?.amount ?? 0) + BigInt(info.sourceAmount)),
      // An addition to a stake must not release the rest of it early.
      minEffectiveHeight: Math.max(before?.minEffectiveHeight ?? 0, minEffectiveHeight),
      maxEffectiveHeight,
      remainUnfrozenTimes: times && times + (before?.remainUnfrozenTimes ?? 0),
    });
  },

  /** Credits nobody in the book, so the released amount can't be spent before this transaction has been applied. */
  async unfrozenAsset({ assetInfo, frozenId, recipientId, amount }, judgment) {
    const { magic, assetType } = assetInfo;
    const frozen = await claimable(judgment, recipientId, frozenId, assetInfo);
    // A part may be released: from 100, a claim of 40 leaves 60 for later, and a claim of 100
    // leaves a record with amount 0.
    ensure(BigInt(amount) <= BigInt(frozen.amount), 'ASSET_NOT_ENOUGH', {
      reason: `No enough asset to unfrozen magic ${magic} assetType ${assetType} remain ${frozen.amount} spend ${amount}`,
    });
    claim(judgment, [recipientId, frozenId, assetType], frozen, BigInt(amount));
  },
  async signForAsset({ assetInfo, frozenId, frozenAddress }, judgment) {
    const frozen = await claimable(judgment, frozenAddress, frozenId, assetInfo);
    const { sourceChainMagic, assetType, amount } = frozen;
    // Signing takes nothing from the amount, so an emptied record has to be refused here.
    // `claimable` doesn't look at the amount.
    ensure(BigInt(amount) !== 0n, 'ASSET_NOT_ENOUGH', {
      reason: `No enough asset to sign for magic ${sourceChainMagic} assetType ${assetType} remain ${amount}`,
    });
    // A claim of zero keeps the amount but still uses up one of the remaining releases, if they
    // are counted.
    claim(judgment, [frozenAddress, frozenId, assetType], frozen, 0n);
  },

  async issueAsset(info, judgment) {
    const { address, genesisAddress, sourceChainName, assetInfo, sourceAmount } = info;
    const { book, config } = judgment;
    const { assetType } = assetInfo;
    await checkNewAssetType(judgment, genesisAddress, assetType);
    await checkFreezable(judgment, address);
    // The main balance returned by this check is also the base of the limit on the issue below.
    const left = await checkMainBalance(judgment, address, config.issueAssetMinChainAsset);
    const ratio = config.maxMultipleOfAssetAndMainAsset;
    // Some genesis blocks set no limit.
    const most = ratio ? jsbiHelper.multiplyFloorFraction(left, ratio) : BigInt(sourceAmount);
    // The limit is rounded down: a balance of 1055 and a ratio of one tenth allow 105. Without a
    // ratio the limit equals the requested amount, so the check passes.
    ensure(BigInt(sourceAmount) <= most, 'PROP_SHOULD_LTE_FIELD', {
      prop: `expectedIssuedAssets ${sourceAmount}`,
      target: 'issueAsset',
      field: `calc max assets ${most}`,
    });
    const issuedAssetPrealnum = BigInt(sourceAmount);
    // The issued and the remaining amount start out equal. Later increases and destructions change
    // the remaining one and leave the issued one alone.
    const issue = { issuedAssetPrealnum, remainAssetPrealnum: issuedAssetPrealnum };
    book.write('getAsset', [config.magic, assetType], {
      sourceChainName,
      applyAddress: address,
      genesisAddress,
      ...issue,
    });
    // Registers the word itself as taken, apart from the chain's magic. `checkNewAssetType` and
    // the registration of a chain both look here.
    book.write('getCurrency', [assetType], { assetType });
  },

  /** Only the account that got the first issue may issue more. It must also name who applied for the asset. */
  async increaseAsset({ address, applyAddress, assetInfo, sourceAmount }, judgment) {
    const asset = await existingAsset(judgment, assetInfo);
    const checkMatch = (name: 'applyAddress' | 'genesisAddress', value: string) =>
      ensure(value === asset[name], 'NOT_MATCH', {
        to_compare_prop: `${name} ${value}`,
        to_target: 'increaseAsset',
        be_compare_prop: `${name} ${asset[name]}`,
        be_target: 'blockChain',
      });
    checkMatch('applyAddress', applyAddress);
    // The sender of the increase is compared with the `genesisAddress` of the issue, not with the
    // account that applied for it.
    checkMatch('genesisAddress', address);
    changeIssue(judgment, assetInfo, asset, BigInt(sourceAmount));
  },

  async destroyAsset({ assetInfo, sourceAmount }, judgment) {
    await destroy(judgment, assetInfo, sourceAmount, sourceAmount);
  },
  /** Only Dunmore debits the account here: on other chains, an `asset` event did so before. */
  async destroyMainAsset(info, judgment) {
    const { mainAsset, generation } = judgment;
    if (generation === 'homeChain') checkMainAsset(info, judgment);
    if (generation === 'dunmore') await applyChange(judgment, info, 'destoryAsset', mainAsset);
    // `sourceAmount` is what leaves the issue, while `amount` is merely the text shown if the
    // issue is too small.
    await destroy(judgment, mainAsset, info.sourceAmount, info.amount);
  },
} satisfies EffectsOf<
  | 'fee'
  | 'asset'
  | 'frozenAsset'
  | 'unfrozenAsset'
  | 'signForAsset'
  | 'issueAsset'
  | 'increaseAsset'
  | 'destroyAsset'
  | 'destroyMainAsset'
>;

function checkMainAsset({ assetInfo }: AmountChange, { config }: Judgment): void {
  for (const name of ['magic', 'assetType'] as const) {
    ensure(assetInfo[name] === config[name], 'SHOULD_BE', {
      to_compare_prop: `${name} ${assetInfo[name]}`,
      to_target: 'applyInfo',
      be_compare_prop: config[name],
    });
  }
}

/** Refuses a change that makes the balance negative, or debits anybody but the sender and the recipient. */
async function applyChange(
  judgment: Judgment,
  { address, assetInfo, amount }: AmountChange,
  word: string,
  asset: AssetId = assetInfo,
): Promise<void> {
  const { book, transaction, generation } = judgment;
  // Other generations skip the lookup, so there an account that the book doesn't know yet can
  // receive an amount.
  const isKnown = generation !== 'homeChain' || (await book.getAccountInfo(address));
  ensure(isKnown, 'NOT_EXIST', { prop: `Account with address ${address}`, target: 'blockChain' });
  const change = BigInt(amount);
  const isParty = address === transaction.senderId || address === transaction.recipientId;
  // A debit from a third account is judged against a balance of 0, so it fails below however much
  // the account has. For a party with 100, a change of -30 leaves 70; for anybody else, 0 - 30 is
  // negative and refused. Credits and changes of zero use the real balance of the account.
  const before = change >= 0n || isParty ? await book.balance(address, asset) : 0n;
  if (before + change < 0n) {
    const { magic, assetType } = assetInfo;
    ensure(false, 'ASSET_NOT_ENOUGH', {
      reason: `Transaction signature: ${transaction.signature} address: ${address} magic ${magic} assetType: ${assetType} hodingAsset: ${before} ${word}: ${amount}`,
      errorId: judgment.errorId('ASSET_NOT_ENOUGH'),
    });
  }
  book.setBalance(address, asset, before + change);
}

// Frozen amounts

/** Returns the frozen amount. Refuses one that doesn't exist, or can't be released at this height. */
async function claimable(
  judgment: Judgment,
  frozenAddress: string,
  frozenId: string,
  { magic, assetType }: AssetId,
): Promise<FrozenAsset> {
  const { book, generation, height } = judgment;
  const frozen = await book.getFrozenAsset(frozenAddress, frozenId, assetType);
  const address = generation === 'dunmore' ? {} : { frozenAddress };
  // A missing record and one from a chain with another magic get the same refusal. The magic has
  // to be compared here because the lookup takes just the address, the frozen id and the asset
  // type.
  ensure(frozen?.sourceChainMagic === magic, 'FROZEN_ASSET_NOT_EXIST_OR_EXPIRED', {
    ...address,
    signature: frozenId,
    assetType,
  });
  // Both ends of the range are included. With heights 100 to 200, a claim at 100 or at 200 passes,
  // and one at 201 has expired. The start is measured at `claimHeight`, which Dunmore takes from
  // the transaction, but the end at the height of the judgment.
  const isBegun = frozen.minEffectiveHeight <= claimHeight(judgment);
  ensure(isBegun, 'NOT_BEGIN_UNFROZEN_YET', { frozenId });
  ensure(height <= frozen.maxEffectiveHeight, 'FROZEN_ASSET_EXPIRATION', { frozenId });
  return frozen;
}

/** The height at which the transaction claims something frozen. On Dunmore, the transaction itself names it. */
export function claimHeight({ generation, transaction, height }: Judgment): number {
  return generation === 'dunmore' ? transaction.applyBlockHeight : height;
}

function claim(
  { book }: Judgment,
  ids: readonly [address: string, frozenId: string, assetType: string],
  frozen: FrozenAsset,
  amount: bigint,
): void {
  // Undefined means that releases aren't counted, so it has to be kept apart from 0, which means
  // that none are left. A record with 1 release passes, is written back with 0, and refuses the
  // next claim.
  const { remainUnfrozenTimes: times } = frozen;
  ensure(times !== 0, 'UNFROZEN_TIME_USE_UP', { frozenId: ids[1] });
  book.write('getFrozenAsset', ids, {
    ...frozen,
    amount: String(BigInt(frozen.amount) - amount),
    remainUnfrozenTimes: times === undefined ? undefined : times - 1,
  });
}

// Issues

async function checkNewAssetType(
  judgment: Judgment,
  genesisAddress: string,
  assetType: string,
): Promise<void> {
  const { verifiers, host, book, config, height } = judgment;
  const { magic } = config;
  // The result is dropped: the call matters here for the refusal that it may throw.
  await verifiers.helperLogicVerifier.isAccountFrozen(genesisAddress, height, book);
  const named = { prop: `AssetType ${assetType}`, target: 'blockChain' };
  ensure(!(await host.accounts.isCurrencyForbidden(assetType)), 'FORBIDDEN', named);
  const isTaken = await book.getCurrency(assetType);
  const errorId = judgment.errorId('ASSETTYPE_ALREADY_EXIST');
  ensure(!isTaken, 'ALREADY_EXIST', { ...named, errorId });
  // `getCurrency` covers the word on its own, whereas this lookup covers the issue under this
  // chain's magic. Both have to be empty.
  const asset = await book.getAsset(magic, assetType);
  const existsId = judgment.errorId('ASSET_ALREADY_EXIST');
  ensure(!asset, 'ASSET_ALREADY_EXIST', { magic, assetType, errorId: existsId });
}

async function existingAsset(judgment: Judgment, { magic, assetType }: AssetId): Promise<IssuedAsset> {
  const asset = await judgment.book.getAsset(magic, assetType);
  const errorId = judgment.errorId('ASSET_NOT_EXIST');
  ensure(asset, 'ASSET_NOT_EXIST', { magic, assetType, errorId });
  return asset;
}

/** @param shown how the refusal writes the amount. */
async function destroy(judgment: Judgment, asset: AssetId, amount: string, shown: string): Promise<void> {
  const issue = await existingAsset(judgment, asset);
  const { remainAssetPrealnum: left } = issue;
  const word = spelled('destroyAsset', judgment.generation);
  // Keeps the remaining amount from going below zero. Destroying exactly what is left is allowed
  // and leaves an issue with 0, which still exists for later events.
  ensure(left >= BigInt(amount), 'ASSET_NOT_ENOUGH', {
    reason: `Asset ${asset.magic} ${asset.assetType} remain: ${left} ${word}: ${shown}`,
    errorId: judgment.errorId('ASSET_NOT_ENOUGH'),
  });
  changeIssue(judgment, asset, issue, -BigInt(amount));
}

/**
 * The change is signed: an increase passes it as positive, a destruction as negative. Nothing is
 * checked here, so callers must have compared the amounts before.
 */
function changeIssue({ book }: Judgment, asset: AssetId, issue: IssuedAsset, change: bigint): void {
  const remainAssetPrealnum = issue.remainAssetPrealnum + change;
  book.write('getAsset', [asset.magic, asset.assetType], { ...issue, remainAssetPrealnum });
}
