/*
 * Assigns to message names the checks that their decoded messages must pass, with the services
 * handed in by the caller. A check returns quietly or throws at the first broken rule, and several
 * are async, so their result has to be awaited. `ensureField` names the bad field in its error.
 * Both kinds of transaction query run through one table of conditions, in which one of them
 * replaces some rules by stricter ones. Answers that carry transactions share a check that limits
 * their number before verifying them one by one.
 */
import type { BlockHelper } from '#chain-core/blocks/block-helper';
import type { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import type { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure, moduleExceptions } from '#chain-core/model/errors/refusals';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionHelper } from '#chain-core/transactions/transaction-helper';
import { checkDepthInside } from '#chain-core/transactions/types/composite-types';
import type { ExceptionDetail } from '#toolkit/exceptions';
import { ChannelResponseStatus, type ChannelMessage, type MessageName } from './messages';

const { ArgumentIllegalException } = moduleExceptions('CHANNEL', 'MessageChecks');

/** The services that the checks need. */
export interface Checkers {
  readonly config: ChainConfig;
  readonly baseHelper: BaseHelper;
  readonly transctionHelper: TransactionHelper;
  readonly blockHelper: BlockHelper;
  readonly accountBaseHelper: AccountBaseHelper;
}

type Check<Name extends MessageName> = (
  message: ChannelMessage<Name>,
  checkers: Checkers,
  most?: number,
) => void | Promise<void>;

/**
 * Despite its name, this is the exact length that `conditionRules` demands, not an upper limit.
 */
export const MAX_SIGNATURE_LENGTH = 128;
/** An address has the chain's prefix, then 20 bytes and a checksum of 4 bytes in base 58. */
export const MAX_ADDRESS_LENGTH = 40;

/** The most digits of a header's fee and participation. Reading millions could block the node for seconds. */
const LONGEST_NUMBER = 1000;

/** Checks of decoded messages. Answers are only checked if they report success. */
export const messageChecks: { readonly [Name in MessageName]?: Check<Name> } = {
  QueryTransactionArg: checkTransactionQuery,
  IndexTransactionArg: checkTransactionQuery,
  QueryTindexArg: checkTindexQuery,
  QueryTransactionReturn: carriedTransactions('QueryTransactionReturn', 'transactions'),
  DownloadTransactionReturn: carriedTransactions('DownloadTransactionReturn', 'transactions'),
  GetTransactionInBlockReturn: carriedTransactions('GetTransactionInBlockReturn', 'transactionInBlocks'),

  DownloadTransactionArg({ tIndexes }, { baseHelper, config }) {
    // The generation decides whether a run's first position is called `tIndex` or `index`. That
    // position may be 0, whereas height and length start at 1.
    const { place } = config.generation;
    if (!tIndexes.length) fail('Invalid Download transaction query params, no query conditions');
    for (const run of tIndexes) {
      ensureField(baseHelper.isPositiveInteger(run.height), 'height', run.height);
      ensureField(baseHelper.isNaturalNumber(run[place]), place, run[place]);
      ensureField(baseHelper.isPositiveInteger(run.length), 'length', run.length);
    }
  },
  NewTransactionArg: ({ transaction }, checkers) =>
    checkTransaction(transaction, 'NewTransactionArg', checkers),
  NewTransactionReturn({ minFee }, { baseHelper }) {
    ensureField(baseHelper.isStringNumber(minFee), 'minFee');
  },

  // Height 0 and an empty signature count as not given. So height 0 alone fails at the last rule,
  // but height 0 with a valid signature passes.
  QueryBlockArg({ query: { height, signature } }, { baseHelper }) {
    if (height) ensureField(baseHelper.isUint32(height), 'height');
    if (signature) ensureField(baseHelper.isValidBlockSignature(signature), 'signature');
    ensure(height || signature, 'INVALID_QUERYBLOCKARG_QUERY_PARAMS');
  },
  QueryBlockReturn({ someBlock }, { baseHelper, blockHelper, config }) {
    if (!someBlock) return undefined;
    const { block } = someBlock;
    const { height, previousBlockSignature: previous } = block;
    // The block at height 1 has no predecessor, so its previous signature isn't checked.
    ensureField(height === 1 || baseHelper.isValidBlockSignature(previous), 'previousBlockSignature');
    // Limits only the length: a missing value counts as empty and passes, as do 1000 characters,
    // but 1001 fail.
    for (const name of ['totalFee', 'blockParticipation'] as const)
      ensureField((block[name] ?? '').length <= LONGEST_NUMBER, name);
    // The chain's own genesis block is valid, whoever signed it.
    if (height === 1 && block.signature === config.signature) return undefined;
    return blockHelper.verifyBlockSignature(block, { taskLabel: 'QueryBlockReturn' });
  },
  NewBlockArg(block, { baseHelper }) {
    // Taken out of the helper, these functions are called without `this`, so they must not depend
    // on it.
    const { isUint32, isValidBlockSignature, isFiniteBigInt, isValidPublicKey } = baseHelper;
    const rules = [
      ['height', isUint32],
      ['signature', isValidBlockSignature],
      ['previousBlockSignature', isValidBlockSignature],
      ['totalFee', isFiniteBigInt],
      ['numberOfTransactions', isUint32],
      ['timestamp', isUint32],
      ['generatorPublicKey', isValidPublicKey],
      ['version', isUint32],
    ] as const;
    for (const [name, isValid] of rules) ensureField(isValid(block[name]), name, block[name]);
  },

  OpenBlobArg({ hash }, { config }) {
    // The same hash takes 32 bytes in binary form or 64 characters as hexadecimal text.
    const length = config.generation.blobHash === 'bytes' ? 32 : 64;
    if (hash.length !== length) fail('Invalid Open Blob query params, wrong sha256 value');
  },
  ReadBlobArg({ start, end }) {
    if (start >= end) fail('Invalid Read Blob range');
  },

  QueryTindexReturn({ tIndexes }, { baseHelper }) {
    const detail = { function: 'boxQueryTindexesReturn' };
    for (const place of tIndexes) ensureField(baseHelper.isNaturalNumber(place), 'tIndexes', place, detail);
  },
  GetTransactionInBlockArg({ query: { tIndexRanges } }, { baseHelper }) {
    const detail = { function: 'boxGetTransactionInBlockArg.query.tIndexRanges' };
    ensureField(baseHelper.isValidTindexRanges(tIndexRanges), 'tIndexRanges', tIndexRanges, detail);
  },
};

/**
 * Throws unless `isValid` is truthy. A promise would count as truthy, so the result of an async
 * check must be awaited before it is passed in.
 */
export function ensureField(
  isValid: unknown,
  label: string,
  value: unknown = undefined,
  detail?: ExceptionDetail,
): void {
  // Only undefined leaves out the value. An empty storage key still gives 'storage.key ' with a
  // space at the end, and [5, 1] reads '5,1'.
  const field = value === undefined ? label : `${label} ${String(value)}`;
  ensure(isValid, 'INVALID_PARAMS_FIELD', { field, ...detail });
}

function fail(message: string): never {
  throw new ArgumentIllegalException(message);
}

/** Checks size and depth first: reading all that a huge or deeply nested transaction contains could take gigabytes. */
async function checkTransaction(
  transaction: Transaction,
  taskLabel: string,
  { transctionHelper }: Checkers,
): Promise<void> {
  transctionHelper.verifyTransactionSize(transaction);
  checkDepthInside(transaction);
  await transctionHelper.verifyTransactionSignature(transaction, { taskLabel });
}

/**
 * Builds the check for answers that keep their transactions in the field `list`. It must stay a
 * hoisted function declaration, because `messageChecks` calls it while the module loads; a `const`
 * down here wouldn't be initialized yet.
 */
function carriedTransactions<List extends 'transactions' | 'transactionInBlocks'>(
  taskLabel: string,
  list: List,
) {
  return async (
    answer: Readonly<Record<List, readonly { readonly transaction: Transaction }[]>>,
    checkers: Checkers,
    most = Infinity,
  ): Promise<void> => {
    // Counting comes first, so a surplus costs no signature check: with `most` 2, three
    // transactions fail at once. Without `most`, the number is unlimited.
    if (answer[list].length > most) fail('The answer holds more transactions than were asked for');
    for (const { transaction } of answer[list]) await checkTransaction(transaction, taskLabel, checkers);
  };
}

type TransactionQuery = ChannelMessage<'QueryTransactionArg'>;
type Condition = keyof TransactionQuery['query'] & string;
/**
 * The parameter type `never` lets checks of strings, numbers and other values share one table.
 */
type Judge = (value: never) => boolean | Promise<boolean>;

/** The conditions with their checks. The first check that fails determines the error. */
function conditionRules({ baseHelper, config }: Checkers): readonly (readonly [Condition, Judge])[] {
  // Only an upper limit: 'bob' passes and 41 characters fail.
  const fitsAddress = (address: string) => address.length <= MAX_ADDRESS_LENGTH;
  const hasSignatureLength = (signature: string) => signature.length === MAX_SIGNATURE_LENGTH;
  const isName = (name: string) => baseHelper.isValidLocationName(name);
  return [
    ['type', baseHelper.isValidTransactionType],
    ['types', baseHelper.isValidTransactionType],
    ['signature', hasSignatureLength],
    ['senderId', fitsAddress],
    ['recipientId', fitsAddress],
    ['address', fitsAddress],
    ['dappid', baseHelper.isValidDAppId],
    ['lns', isName],
    ['storage', () => true],
    ['blockSignature', hasSignatureLength],
    ['minHeight', baseHelper.isUint32],
    ['maxHeight', baseHelper.isUint32],
    ...(config.generation.name === 'dunmore'
      ? [['numberOfSenderTransactions', baseHelper.isNaturalNumber] as const]
      : []),
    ['trusteeId', fitsAddress],
    ['purchaseDAppid', baseHelper.isValidDAppId],
    ['range', baseHelper.isString],
  ];
}

async function checkConditions(
  { query, sort }: TransactionQuery,
  rules: readonly (readonly [Condition, Judge])[],
  baseHelper: BaseHelper,
  where?: string,
): Promise<void> {
  const at = (part: string) => (where ? { function: `${where}${part}` } : undefined);
  let isConditioned = false;
  for (const [name, isValid] of rules) {
    const value = query[name];
    // A height of 0 is a real condition, so only undefined means that it is missing. Elsewhere,
    // falsy values and empty lists count as not given: `minHeight: 0` suffices as a query, `types:
    // []` doesn't.
    const isHeight = name === 'minHeight' || name === 'maxHeight';
    const isGiven = isHeight ? value !== undefined : Array.isArray(value) ? value.length > 0 : !!value;
    if (!isGiven) continue;
    isConditioned = true;
    // The table's rule for storage accepts anything, because the two parts are checked here, where
    // the error can name them. The inner `value` hides the outer one only within this block.
    if (name === 'storage') {
      const { key, value } = query.storage!;
      ensureField(key, 'storage.key', key, at('.query'));
      ensureField(value, 'storage.value', value, at('.query'));
    }
    const label = name === 'types' ? 'types.type' : name;
    // Lists are judged item by item, so the error shows the bad item and not the whole list.
    for (const one of Array.isArray(value) ? value : [value]) {
      ensureField(await isValid(one as never), label, one, at(name === 'type' ? '' : '.query'));
    }
  }
  if (!isConditioned) fail('Invalid QueryTransaction query params, no query conditions');
  const { offset, limit } = query;
  // The offset is always checked, whereas a limit of 0 counts as not given. Neither makes up for a
  // missing condition.
  ensureField(baseHelper.isUint32(offset), 'offset', offset, at('.query'));
  if (limit) ensureField(baseHelper.isUint32(limit), 'limit', limit, at('.query'));
  const { tIndex } = sort;
  // Undefined leaves the order open, but an explicit 0 is refused.
  ensureField(tIndex === undefined || Math.abs(tIndex) === 1, 'tIndex', tIndex, at('.sort'));
}

async function checkTransactionQuery(query: TransactionQuery, checkers: Checkers): Promise<void> {
  await checkConditions(query, conditionRules(checkers), checkers.baseHelper);
}

/**
 * Like `checkTransactionQuery`, but without `types`. Addresses and signatures must be valid, not only of the right
 * length.
 */
async function checkTindexQuery(query: TransactionQuery, checkers: Checkers): Promise<void> {
  const { baseHelper, accountBaseHelper } = checkers;
  const isAddress = (address: string) => accountBaseHelper.isAddress(address);
  const stricter: Partial<Record<Condition, Judge>> = {
    signature: baseHelper.isValidTransactionSignature,
    senderId: isAddress,
    recipientId: isAddress,
    trusteeId: isAddress,
    address: isAddress,
    blockSignature: baseHelper.isValidBlockSignature,
  };
  const rules = conditionRules(checkers)
    .filter(([name]) => name !== 'types')
    .map(([name, isValid]) => [name, stricter[name] ?? isValid] as const);
  // Moves the address rule to the end, so that faults in other conditions are reported before it.
  // The table must contain `address`: otherwise `findIndex` gives -1, and `splice` would take out
  // the last rule instead.
  const last = rules.findIndex(([name]) => name === 'address');
  rules.push(...rules.splice(last, 1));
  await checkConditions(query, rules, baseHelper, 'boxQueryTindexArg');
}

/**
 * An object without a `status` also counts as not successful.
 */
export function isSuccess(answer: object): boolean {
  return 'status' in answer && answer.status === ChannelResponseStatus.success;
}
