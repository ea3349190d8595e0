/*
 * Tests a transaction against the chain's settings, the accounts in the book and the current
 * height, whatever the type of the transaction. One function calls the checks in a fixed order and
 * awaits those that read the book or the host, so a later check starts only when the earlier ones
 * have passed. The checks change nothing in the book: they either return or throw a refusal. Parts
 * that a transaction may lack, such as a recipient, a DApp or a location name, are tested only if
 * present.
 */
import type { AccountInfo } from '#chain-core/host/host-modules';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import { STATUS } from '#chain-core/model/statuses';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import { encodeOnce } from '#chain-core/model/wire/embedded';
import type { Judgment } from './judgment';

/** The checks that all types of transactions share. Callers see the first refusal, so the order is fixed. */
export async function checkFrame(judgment: Judgment): Promise<void> {
  const { transaction, config, generation, height } = judgment;
  const { version, senderId, recipientId, signature } = transaction;
  // Older versions pass; only one above the chain's own is refused.
  ensure(version <= config.version, 'PROP_SHOULD_LTE_FIELD', {
    prop: `version ${version}`,
    target: `transaction ${signature}`,
    field: `blockChain version ${config.version}`,
  });
  const sender = await accountOf(judgment, senderId);
  // The barred statuses differ by role: SILENT stops an account from sending but not from
  // receiving, while CLOSED is tested only for the recipient. FROZEN stops both.
  checkStatus(judgment, sender, [STATUS.SILENT, STATUS.FROZEN], 'TRANSACTION_SENDER_ASSET_FROZEN');
  checkSecondPublicKey(sender, transaction);
  checkHeights(judgment);
  await checkMagics(judgment);
  // A genesis block may be made before its chain begins.
  if (height > 1 || generation === 'dunmore') checkTimestamp(judgment);
  await checkRange(judgment);
  // The recipient is looked up late, so faults in heights, magics, timestamp or range are reported
  // before a missing recipient.
  if (recipientId) {
    const recipient = await accountOf(judgment, recipientId);
    checkStatus(judgment, recipient, [STATUS.CLOSED, STATUS.FROZEN], 'TRANSACTION_RECIPIENT_ASSET_FROZEN');
  }
  checkSize(judgment);
  await checkDApp(judgment);
  await checkLocationName(judgment);
}

/**
 * Returns the account or refuses, so callers can use the result without testing it for absence.
 */
export async function accountOf({ book }: Judgment, address: string): Promise<AccountInfo> {
  const account = await book.getAccountInfo(address);
  ensure(account, 'NOT_EXIST', { prop: `Account with address ${address}`, target: 'blockChain' });
  return account;
}

function checkStatus(
  judgment: Judgment,
  { address, accountStatus }: AccountInfo,
  barred: readonly number[],
  errorId: 'TRANSACTION_SENDER_ASSET_FROZEN' | 'TRANSACTION_RECIPIENT_ASSET_FROZEN',
): void {
  // Without this, an account lacking a status would pass, since undefined isn't in the list of
  // barred ones.
  ensure(accountStatus !== undefined, 'PROP_LOSE', { prop: 'accountStatus', target: 'accountInfo' });
  const isBarred = barred.includes(accountStatus);
  ensure(!isBarred, 'ACCOUNT_FROZEN', { address, errorId: judgment.errorId(errorId) });
}

/** An account with a pay password must sign with both keys. Doesn't verify the signatures. */
function checkSecondPublicKey({ secondPublicKey: key }: AccountInfo, transaction: Transaction): void {
  const { senderSecondPublicKey, signSignature } = transaction;
  const named = about(transaction);
  // All or nothing: with a key on the account, both the second public key and its signature are
  // required; without one, neither may be there.
  if (key) {
    const isSigned = senderSecondPublicKey && signSignature;
    ensure(isSigned, 'TRANSACTION_SIGN_SIGNATURE_IS_REQUIRED', named);
    // A transaction made with an earlier second key fails here, because the key must equal the one
    // that the account has now.
    ensure(senderSecondPublicKey === key, 'TRANSACTION_SENDER_SECOND_PUBLICKEY_ALREADY_CHANGE', named);
  } else {
    ensure(!senderSecondPublicKey, 'TRANSACTION_SHOULD_NOT_HAVE_SENDER_SECOND_PUBLICKEY', named);
    ensure(!signSignature, 'TRANSACTION_SHOULD_NOT_HAVE_SIGN_SIGNATURE', named);
  }
}

/**
 * Both ends of the span are included. With first 100 and last 200, heights 100 to 200 pass, 99 is
 * too early and 201 too late.
 */
function checkHeights({ transaction, generation, height }: Judgment): void {
  const { applyBlockHeight: first, effectiveBlockHeight: last, signature } = transaction;
  // For the generation 'dunmore' the refusals about heights leave out the signature.
  const named = generation === 'dunmore' ? {} : { signature };
  if (first > height) {
    const reason = `applyBlockHeight ${first} must less than currntBlockHeight ${height}`;
    // "minor", because the transaction is only early: it may pass later.
    throw Object.assign(refusal('INVALID_TRANSACTION_APPLY_BLOCK_HEIGHT', { ...named, reason }), {
      SEVERIFY: 'minor',
    });
  }
  ensure(last >= height, 'INVALID_TRANSACTION_EFFECTIVE_BLOCK_HEIGHT', {
    ...named,
    reason: `effectiveBlockHeight ${last} must greate than or equal to currntBlockHeight ${height}`,
  });
}

/** One of the two chains must be this one. The other must be this one, too, or be registered here. */
async function checkMagics({ transaction, config, book }: Judgment): Promise<void> {
  const { fromMagic, toMagic } = transaction;
  // A transaction that starts here may go to this chain or to a registered one. The book is asked
  // only if `toMagic` is foreign.
  if (fromMagic === config.magic) {
    const isKnown = toMagic === config.magic || (await book.getChain(toMagic));
    const reason = 'Transaction toMagic chain not exists';
    ensure(isKnown, 'INVALID_TRANSACTION_TO_MAGIC', { reason, ...about(transaction) });
    return;
  }
  const reason = 'Transaction fromMagic chain not exists';
  // The origin is tested before the target, so an unregistered `fromMagic` is reported even if
  // `toMagic` is wrong as well.
  ensure(await book.getChain(fromMagic), 'INVALID_TRANSACTION_FROM_MAGIC', { reason, ...about(transaction) });
  ensure(toMagic === config.magic, 'INVALID_TRANSACTION_TO_MAGIC', {
    reason: 'Transaction to magic must be local',
    ...about(transaction),
  });
}

/** Refuses a timestamp in a future slot. If this node's clock is behind, the block's own time counts. */
function checkTimestamp({ transaction, verifiers: { timeHelper }, host }: Judgment): void {
  const { timestamp } = transaction;
  // The later of the two times counts, and a missing block time becomes 0, which leaves the node's
  // clock to decide.
  const now = Math.max(timeHelper.getTimestamp(), host.blockTime ?? 0);
  // Whole slots are compared, not timestamps: a transaction slightly ahead of `now` passes as long
  // as both fall into the same slot.
  const [slot, slotNow] = [timestamp, now].map((time) => timeHelper.getSlotNumberByTimestamp(time));
  if (slot <= slotNow) return;
  const times = `transaction timestamp ${timestamp}, transaction timestamp slot ${slot}`;
  const timesNow = `blockChain now timestamp ${now}, blockChain now timestamp slot ${slotNow}`;
  ensure(false, 'INVALID_TRANSACTION_TIMESTAMP', {
    reason: `Transaction timestamp in future. Transaction time is ahead of the time on the server, ${times}, ${timesNow}`,
    ...about(transaction),
  });
}

/** Refuses a range that names an unknown DApp (type 2) or location name (type 4). Type 1 lists addresses, 0 nothing. */
async function checkRange({ transaction, config, book }: Judgment): Promise<void> {
  const { rangeType, range } = transaction;
  ensure([0, 1, 2, 4].includes(rangeType), 'UNKNOWN_RANGE_TYPE', { rangeType });
  // Types 0 and 1 need no lookup, so the addresses of type 1 aren't checked for existence.
  if (rangeType < 2) return;
  // Ids are looked up one after another under this chain's magic, and the first unknown one is
  // reported. An empty range passes.
  for (const id of range) {
    if (rangeType === 2) {
      ensure(await book.getDApp(config.magic, id), 'DAPPID_IS_NOT_EXIST', { dappid: id });
    } else {
      const name = await book.getLocationName(config.magic, id);
      ensure(name, 'LOCATION_NAME_IS_NOT_EXIST', { locationName: id });
    }
  }
}

function checkSize({ transaction, config }: Judgment): void {
  // The limit applies to the encoded form of the transaction, and a length equal to it still
  // passes.
  const { length } = encodeOnce(transaction);
  ensure(length <= config.maxTransactionSize, 'INVALID_TRANSACTION_BYTE_LENGTH', {
    reason: `The size of the transaction ${length} exceeds the limit`,
  });
}

/** The sender must have bought the DApp if it has a price, and must vote for its possessor if he accepts votes. */
async function checkDApp(judgment: Judgment): Promise<void> {
  const { transaction, book, host } = judgment;
  const { dappid, fromMagic, senderId } = transaction;
  if (!dappid) return;
  // The DApp is sought under the chain where the transaction starts, unlike the ids in a range,
  // which are sought under this chain's magic.
  const dapp = await book.getDApp(fromMagic, dappid);
  ensure(dapp, 'DAPPID_IS_NOT_EXIST', { dappid });
  const { possessorAddress } = dapp;
  const possessor = await book.getAccountInfo(possessorAddress);
  ensure(possessor, 'NOT_FOUND', { prop: `Dapp possessor ${possessorAddress}` });
  const use = `${dappid} user ${senderId} possessor ${possessorAddress}`;
  // Type 0 is the one with a price: only then is the host asked for a purchase by this sender.
  // Other types count as bought.
  const isBought = dapp.type !== 0 || (await host.transactions.getPurchaseDApp(senderId, dappid));
  ensure(isBought, 'NEED_PURCHASE_DAPPID_BEFORE_USE', { dappid: use });
  // The vote matters only on a chain with delegates and for a possessor who accepts votes;
  // otherwise the check ends here.
  if (!judgment.config.generation.delegates || !possessor.isAcceptVote) return;
  // The vote is looked up for the judgment's round.
  const isVoter = await host.accounts.isVoteForDelegate(senderId, possessorAddress, judgment.round);
  ensure(isVoter, 'NEED_VOTE_FOR_DAPPID_POSSESSOR_OVCORE_USE', {
    dappid: use,
    errorId: judgment.errorId('MUSET_VOTE_FOR_DAPP_POSSESSOR'),
  });
}

/**
 * Only the existence of an entry under this chain's magic is tested; the name's status and
 * possessor play no part.
 */
async function checkLocationName(judgment: Judgment): Promise<void> {
  const { transaction, config, book } = judgment;
  const { lns: locationName } = transaction;
  if (!locationName) return;
  const name = await book.getLocationName(config.magic, locationName);
  const errorId = judgment.errorId('LOCATION_NAME_NOT_EXIST');
  ensure(name, 'LOCATION_NAME_IS_NOT_EXIST', { locationName, errorId });
}

/** How refusals name a transaction. */
function about({ signature, senderId, applyBlockHeight, type }: Transaction) {
  return { signature, senderId, applyBlockHeight, type };
}
