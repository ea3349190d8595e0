import { ExceptionCode } from '#toolkit/exceptions';
import type { PerGeneration } from '../generation';
import { errorTemplates, ownErrorTemplates } from './error-templates';

type Groups = typeof errorTemplates;
type OwnTemplates = typeof ownErrorTemplates;

export type ErrorKey =
  | { [Group in keyof Groups]: keyof Groups[Group] }[keyof Groups]
  | { [Name in keyof OwnTemplates]: keyof OwnTemplates[Name] }[keyof OwnTemplates];

export type ErrorCodeList = Readonly<Partial<Record<ErrorKey, ExceptionCode>>>;

type Entries = readonly (readonly [key: string, code: ExceptionCode])[];

const general: Entries = Object.entries(errorTemplates).flatMap(([group, templates]) =>
  Object.entries(templates).map(([key, template], at) => {
    // Peers know this error, and no other, by a code of the series "000".
    const series = key === 'FAILED_TO_GET_BLOCKS_BY_RANGE' ? '000' : '001';
    return [
      key,
      new ExceptionCode(`${series}-${group}${String(at + 1).padStart(3, '0')}`, template),
    ] as const;
  }),
);

const [homeChain, dunmore] = (['homeChain', 'dunmore'] as const).map((generation): Entries =>
  Object.entries(ownErrorTemplates[generation]).map(([key, [code, template]]) => [
    key,
    new ExceptionCode(code, template),
  ]),
);

/** The codes of all generations, for the functions that throw errors. */
export const ErrorCodeTable = Object.fromEntries([...general, ...homeChain, ...dunmore]) as Readonly<
  Record<ErrorKey, ExceptionCode>
>;

/** The home chain has no delegates, votes, user names or proofs of work. */
const absentFromHomeChain: readonly string[] = [
  'TRAN_POW_VERIFY_FAIL',
  'NEED_VOTE_FOR_DAPPID_POSSESSOR_OVCORE_USE',
  'VERIFY_TRANSACTION_POW_OF_WORK_ERROR',
  'USERNAME_ALREADY_EXIST',
  'ACCOUNT_IS_ALREADY_AN_DELEGATE',
  'ACCOUNT_IS_NOT_AN_DELEGATE',
  'DELEGATE_IS_ALREADY_ACCEPT_VOTE',
  'DELEGATE_IS_ALREADY_REJECT_VOTE',
  'VOTE_RECENTLY',
  'ACCOUNT_ALREADY_HAVE_USERNAME',
] satisfies ErrorKey[];

/** The codes of each generation. None occurs twice: a generation's own entry replaces the general one with its code. */
export const errorCodeLists: PerGeneration<ErrorCodeList> = {
  general: Object.fromEntries(general),
  homeChain: replaceByCode(
    general.filter(([key]) => !absentFromHomeChain.includes(key)),
    homeChain,
  ),
  dunmore: replaceByCode(general, dunmore),
};

function replaceByCode(entries: Entries, own: Entries): ErrorCodeList {
  const codes = new Set(own.map(([, { code }]) => code));
  return Object.fromEntries([...entries.filter(([, { code }]) => !codes.has(code)), ...own]);
}
