/*
 * Checks how the forgers of the next round are chosen, and which delegates are recommended to a
 * voter. A small chain with two blocks a round is built from a list of forger indexes, and a
 * mocked account getter says who was elected or can be voted for. The services are resolved
 * against that chain, so the expected names follow from the indexes. Call counts on the mocks show
 * when a service must do without asking the host.
 */
import { describe, expect, it, vi } from 'vitest';
import type { AccountGetterHelper, AccountInfo } from '#chain-core/host/host-modules';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import type { GenerationName } from '#chain-core/model/generation';
import { Resolve } from '#toolkit/module-store';
import { BlockHelper } from './block-helper';
import { ForgingGeneratorSelector, sortByPivots } from './forging-generator-selector';
import { RecommendedDelegatesCalculator, type PickableDelegate } from './recommended-delegates';
import { hostWith, sampleModules } from './testing/sample-chain';

it('puts items with equal keys into the same order as all other nodes', () => {
  const list = [
    ['a', 5],
    ['b', 7],
    ['c', 5],
  ] as const;
  // The middle item b is the first pivot, and a and c both go behind it. In that pair the middle
  // is c, and a, which is not greater, follows it. A stable sort would give b, a, c.
  expect(sortByPivots(list, ([, key]) => key).map(([name]) => name)).toEqual(['b', 'c', 'a']);
});

const keys = Array.from({ length: 10 }, (_, i) => createKeypair(`forger ${i}`).publicKey);

/** A chain with rounds of two blocks. @param forgers of the blocks, as indexes of `keys`. */
function chainOf(
  generation: GenerationName,
  forgers: readonly number[],
  accounts: Partial<AccountGetterHelper>,
) {
  // Even heights end a round, and so carry a `roundLastAsset`.
  const { blockGetterHelper } = hostWith(
    generation,
    forgers.map((forger, i) => ({
      height: i + 1,
      generatorPublicKeyBuffer: keys[forger],
      numberOfTransactions: forger,
      transactionInfo: { numberOfTransactions: forger },
      asset: i % 2 ? { roundLastAsset: { nextRoundDelegates: [{ address: 'now', equity: '0' }] } } : {},
    })),
  );
  const host = { accountGetterHelper: accounts as AccountGetterHelper, blockGetterHelper };
  const genesis = { blockPerRound: 2, nextRoundDelegates: [{ address: 'g0' }, { address: 'g1' }] };
  return sampleModules(generation, { genesis, host });
}

describe.each([
  // The forgers of round 1. Chains with delegates take them from the genesis block, not from the round's blocks.
  ['general', ['g0', 'g1']],
  ['homeChain', ['0', '1']],
] as const)('the list of the next forgers on a %s chain', (generation, first) => {
  const host = (elected: string[]) => {
    const info = (address: string) => ({ address, publicKey: address }) as AccountInfo;
    // Turns an address back into the forger's index, so that results read as '2' and not as an
    // address. `modules` is declared further down, which works because this first runs when the
    // selector asks for accounts.
    const forgerOf = (address: string) =>
      String(keys.findIndex((key) => Resolve(BlockHelper, modules).addressOf(key) === address));
    const getElected = () => elected.map(info);
    const getAccounts = vi.fn((addresses: readonly string[]) =>
      addresses.map((address) => info(/^g/.test(address) ? address : forgerOf(address))),
    );
    const accounts = { getNextRoundDelegates: getElected, getNextRoundGenerators: getElected, getAccounts };
    const modules = chainOf(generation, [0, 1, 2, 2, 3, 3], accounts);
    const selector = Resolve(ForgingGeneratorSelector, modules);
    const namesAt = async (height: number) =>
      (
        await (generation === 'homeChain'
          ? selector.getNextRoundGenerators(height)
          : selector.getNextRoundDelegates(height))
      ).map(({ address }) => address);
    return { namesAt, getAccounts };
  };

  it('has only elected forgers if enough were elected', async () => {
    const { namesAt, getAccounts } = host(['z', 'a']);
    // The elected list comes back in its given order: the selector returns it before the step that
    // sorts a filled-up list.
    expect(await namesAt(6)).toEqual(['z', 'a']);
    expect(getAccounts).not.toHaveBeenCalled();
  });

  it('is filled up from earlier rounds, the latest first', async () => {
    expect(await host(['z']).namesAt(6)).toEqual(['2', 'z']);
    // Height 6 is in round 3, so the search starts with round 2, forged by 2 alone, and takes the
    // other place from round 1. These accounts have no productivity or block count, so their
    // activity is 0, and `sortByPivots` puts the second of two equals first, hence `first[1]`.
    expect(await host([]).namesAt(6)).toEqual(['2', first[1]].sort());
    // Round 1 has no earlier round to draw from, so the list stays shorter than `blockPerRound`.
    expect(await host(['z']).namesAt(2)).toEqual(['z']);
  });
});

describe('delegates to vote for', () => {
  const tenth = (numerator: number) => ({ numerator, denominator: 10 });
  const options = {
    maxNumberOfRecommended: 3,
    numberOfRounds: 2,
    minBeSelectProductivity: tenth(5),
    productivityPercent: tenth(3),
    forgedBlocksPercent: tenth(2),
    applyTxPercent: tenth(2),
    votePercent: tenth(1),
  };
  const host = (changes: Partial<AccountGetterHelper> = {}) => {
    const accounts = {
      getAccountVoteInfo: () => ['voted'],
      // Of these three, 'open' alone is left to recommend: 'voted' already has this account's
      // vote, and 'closed' accepts none.
      getMemoryDelegates: () => ['voted', 'closed', 'open'],
      getAccounts: vi.fn((addresses: readonly string[]) =>
        addresses.map((address) => ({
          address,
          productivity: 1,
          vote: 1n,
          isAcceptVote: address !== 'closed',
        })),
      ),
      getRecommendedNewDelegates: vi.fn(async () => [{ address: 'new', isAcceptVote: true }]),
      ...changes,
    } as AccountGetterHelper;
    const modules = chainOf('general', [0, 1, 2, 3, 4, 5], accounts);
    return { calculator: Resolve(RecommendedDelegatesCalculator, modules), accounts };
  };
  const ask = async ({ calculator }: ReturnType<typeof host>, most = 3, height = 6) =>
    (await calculator.randomAccessDelegates('me', height, { ...options, maxNumberOfRecommended: most }))
      .delegate;

  it('come from the host first, then from recent forgers, which are computed only once', async () => {
    const chain = host();
    expect(await ask(chain, 1)).toEqual(['open']);
    expect(chain.accounts.getRecommendedNewDelegates).not.toHaveBeenCalled();
    // Asking for 99 makes the recent forgers necessary, and two calls at once must share one
    // computation. The order after the first entry is left open.
    const lists = await Promise.all([ask(chain, 99), ask(chain, 99)]);
    for (const list of lists) {
      expect(list[0]).toBe('open');
      expect(list).toContain('new');
      expect(new Set(list).size).toBe(list.length);
    }
    expect(chain.accounts.getRecommendedNewDelegates).toHaveBeenCalledTimes(1);
  });

  it('are computed anew after a failure', async () => {
    const getRecommendedNewDelegates = vi.fn().mockRejectedValueOnce(new Error('busy')).mockResolvedValue([]);
    const chain = host({ getRecommendedNewDelegates });
    await expect(ask(chain)).rejects.toThrow('busy');
    // If the failed computation were kept, this second call would fail as well.
    expect((await ask(chain)).length).toBe(3);
  });

  it('are sorted by the chosen field, and equals by address', () => {
    const { calculator } = host();
    const of = (address: string, vote: bigint) => ({ address, vote }) as PickableDelegate;
    // Higher votes come first, and a precedes b although b was given first.
    const sorted = calculator.sortDelegatesByFields([of('b', 1n), of('a', 1n), of('c', 2n)], 'vote');
    expect(sorted.map(({ address }) => address)).toEqual(['c', 'a', 'b']);
  });
});
