import { expect } from 'vitest';
import type { AccountGetterHelper, AccountInfo } from '#chain-core/host/host-modules';
import type { GenerationName } from '#chain-core/model/generation';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import { fundedChain, type FundedChain } from '../testing/funded-chain';

export const generations = ['general', 'homeChain', 'dunmore'] as const;

const names = ['alice', 'bob', 'carol', 'dave', 'erin', 'frank'] as const;
export type Name = (typeof names)[number];
type Fields = Readonly<Record<string, unknown>>;
type Made = Fields | ((story: Story) => Fields | Promise<Fields>);

/** One step of a test: a transaction that is checked against the state after the steps before it. */
export interface Step {
  readonly key: TransactionTypeKey;
  readonly by: Name;
  readonly to?: Name;
  /** The name by which later steps refer to the transaction. */
  readonly as?: string;
  /** The transaction's record, or a function that makes it from earlier steps. */
  readonly record?: Made;
  /** Changes to the fields of the transaction around the record. */
  readonly changes?: Fields;
  /** Changes to the record, each with the refusal that it causes. `around` changes the fields around the record. */
  readonly wrong?: readonly (readonly [
    changes: Made,
    refusal: string,
    around?: Fields,
    only?: readonly GenerationName[],
  ])[];
  /** The refusal of a new transaction with the same record. */
  readonly again?: string;
  readonly only?: readonly GenerationName[];
}

export class Story {
  private readonly made = new Map<string, Transaction>();

  private constructor(readonly chain: FundedChain<Name>) {}

  static async begin(generation: GenerationName): Promise<Story> {
    return new Story(await fundedChain(generation, { names }));
  }

  get generation(): GenerationName {
    return this.chain.node.config.generation.name;
  }

  readonly address = (name: Name): string => this.chain.accounts[name].address;

  /** The record of an earlier step. */
  readonly copy = (step: string): Fields => {
    const [record] = this.transaction(step).asset.values as { toJSON(): Fields }[];
    return record.toJSON();
  };

  readonly signature = (step: string): string => this.transaction(step).signature;

  /** The two signatures by which other transactions name a gift: its own, and its block's. */
  readonly signatures = async (step: string) => {
    const transactionSignature = this.signature(step);
    const { transactionGetterHelper } = this.chain.node.host;
    const found = await transactionGetterHelper.getTransactionAndBlockSignatureBySignature(
      transactionSignature,
      { start: 1, end: 1000 },
    );
    return { transactionSignature, blockSignature: found!.blockSignature };
  };

  readonly transaction = (step: string): Transaction => {
    return this.made.get(step)!;
  };

  async run(steps: readonly Step[]): Promise<void> {
    for (const step of steps) {
      if (!step.only || step.only.includes(this.generation)) await this.runStep(step);
    }
  }

  /** The balances of the story's accounts in an asset, without those that are 0. */
  async balances(assetType: string, magic = this.chain.node.config.magic): Promise<Fields> {
    const { host } = this.chain.node;
    const found = names.map(async (name) => {
      const { assets } = (await host.accountGetterHelper.getAccountInfo(this.address(name)))!;
      return [name, String(assets?.[magic]?.[assetType]?.assetNumber ?? '0')] as const;
    });
    return Object.fromEntries((await Promise.all(found)).filter(([, amount]) => amount !== '0'));
  }

  /** Why a transaction is refused, or "accepted". */
  readonly verdict = async (transaction: Transaction): Promise<string> => {
    const { core, height } = this.chain.node;
    return core.transactionLogicVerifier.judge(transaction, height + 1).then(
      () => 'accepted',
      (error: Error) => error.message,
    );
  };

  readonly create = async (
    step: Step,
    recordChanges: Made = {},
    changes: Fields = {},
  ): Promise<Transaction> => {
    const { key, by, to, record } = step;
    const [good, wrong] = await Promise.all([record, recordChanges].map((made) => this.make(made)));
    return this.chain.create(by, key, good && merge(good, wrong!), {
      recipientId: to && this.address(to),
      fee: '10000000',
      ...step.changes,
      ...changes,
    });
  };

  private make(made?: Made): Fields | undefined | Promise<Fields> {
    return typeof made === 'function' ? made(this) : made;
  }

  /**
   * Checks that the step's transaction is accepted exactly once, and refused when its sender cannot pay the fee, when
   * the account is frozen, and with each wrong change.
   */
  private async runStep(step: Step): Promise<void> {
    const { key, by, as = key, wrong = [], again } = step;
    const label = `${this.generation} ${as}`;
    for (const [changes, refusal, around, only = generations] of wrong) {
      if (!only.includes(this.generation)) continue;
      const forged = await this.create(step, changes, around);
      expect(await this.verdict(forged), `${label} ${JSON.stringify(changes)}`).toContain(refusal);
    }
    const tooExpensive = await this.create(step, {}, { fee: '9'.repeat(25) });
    expect(await this.verdict(tooExpensive), label).toMatch(/spendFee|Need emigrate total asset/);

    const transaction = await this.create(step);
    for (const changes of wrongCopies(transaction)) {
      const verdict = await this.create(step, changes).then(this.verdict, () => 'wrong in itself');
      expect(verdict, `${label} ${JSON.stringify(changes)}`).not.toBe('accepted');
    }
    expect(await this.asFrozen(by, () => this.verdict(transaction)), label).toContain('was frozen');
    expect(await this.verdict(transaction), label).toBe('accepted');
    await this.chain.forge(transaction);
    this.made.set(as, transaction);
    expect(await this.verdict(transaction), label).toContain('already exist');
    if (again) expect(await this.verdict(await this.create(step)), `${label} again`).toContain(again);
  }

  /** Runs a function while the account counts as frozen. */
  private async asFrozen(name: Name, ask: () => Promise<string>): Promise<string> {
    const { moduleMap } = this.chain.node.core;
    const getter = moduleMap.get<AccountGetterHelper>('accountGetterHelper')!;
    const frozen = (account: AccountInfo) =>
      account.address === this.address(name) ? { ...account, accountStatus: 16 } : account;
    moduleMap.set('accountGetterHelper', {
      ...getter,
      getAccountInfo: async (address: string) => frozen((await getter.getAccountInfo(address))!),
      async getAccountInfoAndAssets(address: string, height: number) {
        const { accountInfo, accountAssets } = (await getter.getAccountInfoAndAssets(address, height))!;
        return { accountInfo: frozen(accountInfo), accountAssets };
      },
    });
    const answer = await ask();
    moduleMap.set('accountGetterHelper', getter);
    return answer;
  }
}

/** Fields that repeat data of an earlier transaction, and must equal that data. */
const copies = [
  'dappAsset',
  'dapp',
  'entityFactory',
  'giftAsset',
  'giftAny',
  'trustAsset',
  'exchangeAsset',
  'exchangeSpecialAsset',
  'exchangeAny',
];
/** Lists that are copies only in a transaction that accepts an offer: there, they repeat the offer's lists. */
const lists = ['toExchangeAssets', 'beExchangeAssets'];

/** Changes to the record, each of which makes one of the repeated fields wrong. */
function* wrongCopies({ record }: Transaction): Iterable<Fields> {
  const all = JSON.parse(JSON.stringify(record ?? {})) as Fields;
  for (const name of 'transactionSignature' in all ? [...copies, ...lists] : copies)
    for (const changed of othersThan(all[name] ?? {})) {
      // The chain core does not check the chain's name in copies of these offers.
      const isFree = name === 'exchangeAny' && JSON.stringify(changed).includes('ExchangeChainName');
      if (!isFree) yield { [name]: changed };
    }
}

function* othersThan(value: unknown): Iterable<unknown> {
  if (typeof value === 'number') yield value + 1;
  else if (typeof value === 'string')
    // A changed asset name stays valid ("OLDG" for "GOLD"), so that only a comparison with the chain can refuse it.
    yield /^\d+$/.test(value) ? String(BigInt(value) + 1n) : value.slice(1) + value[0];
  else if (Array.isArray(value)) {
    yield value.length ? value.slice(1) : ['0b'.repeat(32)];
    for (const [index, entry] of value.entries())
      for (const changed of othersThan(entry))
        yield value.with(
          index,
          typeof entry === 'object' ? merge(entry as Fields, changed as Fields) : changed,
        );
  } else
    for (const [name, member] of Object.entries(value as Fields))
      for (const changed of othersThan(member)) yield { [name]: changed };
}

/** Returns a changed copy of a record. Records inside it keep the fields that the changes do not name. */
function merge(record: Fields, changes: Fields): Fields {
  const merged = Object.entries(changes).map(([name, value]) => {
    const inner = record[name];
    const isInside = inner && value && typeof inner === 'object' && value.constructor === Object;
    return [name, isInside ? merge(inner as Fields, value as Fields) : value];
  });
  return { ...record, ...Object.fromEntries(merged) };
}
