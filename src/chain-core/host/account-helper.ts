/*
 * Forwards account queries to the getter of the host, or to one that the caller appends to the
 * arguments. A table says how many arguments each operation takes, in some cases depending on the
 * generation of the chain. The constructor reads the generation once and defines a method for each
 * operation that this generation has. The getter itself is looked up at each call, so a missing
 * one shows up as an error of the call, not of the construction.
 */
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import type { GenerationName, PerGeneration } from '#chain-core/model/generation';
import { Injectable } from '#toolkit/module-store';
import { HostHelpers } from './host-helpers';
import type { AccountGetterHelper } from './host-modules';

/** The number of an operation's arguments, or a number for each generation that has the operation. */
type Row = number | Partial<PerGeneration<number>>;

/**
 * Without a `homeChain` entry, the constructor skips the operation there, and the helper has no
 * method of that name.
 */
const withDelegates = (length: number): Row => ({ general: length, dunmore: length });

const operations = {
  getAccounts: 2,
  getNextRoundDelegates: withDelegates(0),
  getNextRoundGenerators: { homeChain: 0 },
  getDelegates: withDelegates(1),
  getAccountInfo: { general: 1, homeChain: 2, dunmore: 1 },
  getAccountTxCountInBlock: 1,
  getAccountAssets: withDelegates(2),
  getAccountInfoAndAssets: withDelegates(2),
  getDApp: 3,
  isDAppPossessor: 2,
  isVoteForDelegate: withDelegates(3),
  getLocationName: 3,
  isLnsPossessorOrManager: { general: 2 },
  isLocationNamePossessor: { homeChain: 2, dunmore: 2 },
  isSubLocationNameExist: 2,
  isLocationNameForbidden: 1,
  getFrozenAsset: 3,
  getAsset: 2,
  getCurrency: 1,
  isCurrencyForbidden: 1,
  getMagic: 1,
  getChain: 1,
  getAlias: withDelegates(1),
  getMigrateCertificate: 1,
  mergeAccountMissedBlock: withDelegates(2),
  mergeAccountEquity: withDelegates(2),
  getAccountVoteInfo: withDelegates(2),
  getMemoryDelegates: withDelegates(0),
} satisfies Partial<Record<keyof AccountGetterHelper, Row>>;

type Operation = keyof typeof operations;

/** The operations in the table. A getter passed after as many arguments as the table says replaces the host's. */
type Forwarder = {
  readonly [Name in Operation]: (
    ...args: [...Parameters<AccountGetterHelper[Name]>, getter?: AccountGetterHelper]
  ) => ReturnType<AccountGetterHelper[Name]>;
};

/**
 * An empty class, cast so that the type checker sees the methods which the constructor of
 * `AccountHelper` adds at run time. The cast knows nothing of generations: an operation that the
 * chain lacks still passes the type check, but is undefined.
 */
const Forwarder = class {} as new () => Forwarder;

/** Asks the host about accounts, or a getter that the caller passes. */
@Injectable('accountHelper', { dependencies: ['config', HostHelpers] })
export class AccountHelper extends Forwarder {
  constructor(config: ChainConfig, hosts: HostHelpers) {
    super();
    for (const [name, row] of Object.entries<Row>(operations)) {
      const length = lengthIn(row, config.generation.name);
      // Compares with undefined because 0 is a valid length: `getNextRoundDelegates` takes no
      // arguments, so its getter is `args[0]`.
      if (length === undefined) continue;
      const forward = (...args: unknown[]): unknown => {
        // The getter is found by position alone. For `getAccountInfo` that is `args[2]` on the
        // home chain, so a caller who passes a getter there has to fill the place of the height
        // too.
        const getter = hosts.get('accountGetterHelper', args[length] as AccountGetterHelper | undefined);
        const operation = getter[name as Operation] as (...args: unknown[]) => unknown;
        // The function was read off the getter, so `apply` has to give it back its `this`. The
        // slice keeps the appended getter from reaching the operation.
        return operation.apply(getter, args.slice(0, length));
      };
      // `forward` is an arrow function that doesn't use `this`, so callers may take the method off
      // the helper and call it alone. Defined this way, the property is read-only and not
      // enumerable.
      Object.defineProperty(this, name, { value: forward });
    }
  }
}

function lengthIn(row: Row, generation: GenerationName): number | undefined {
  return typeof row === 'number' ? row : row[generation];
}
