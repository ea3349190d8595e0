/*
 * Runs one set of tests against two registries, which differ in the chains they offer. The helper
 * builds a new injector for each registry, so balances and settings made in one test don't reach
 * the next, and the stores find an in-memory IndexedDB among the globals. The tests then go from
 * the entries made at construction (order, links, networks) to amounts, address comparison and
 * balance subjects.
 */
import 'fake-indexeddb/auto';
import { describe, expect, test } from 'vitest';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import type { BuildKind } from '#shell/framework/build-settings';
import { WALLET_DATA_STORAGE_EXPANSION_TOOLS } from '#wallet/stores/store-services';
import { WalletListSortRules } from '#wallet/stores/wallet-list-sort-rules';
import { rootInjector } from '#wallet/testing/root-injector';
import { CHAIN_SERVICE_EXPANSION_TOOLS, type ChainRegistry } from './chain-registry';
import { ChainService } from './chain-service';
import { ChainV2Service } from './chain-v2-service';
import { allChains, CHAIN_NAME, isInternalChain } from './vocabulary/chain-names';
import { chainTable } from './vocabulary/chain-table';

const leaders: readonly CHAIN_NAME[] = ['Ravelin', 'Caltris', 'Pellor Chain'];
/**
 * The leaders are put in front without a look at `chains`, so this holds only for lists that
 * contain all three. The plain sort compares code units, as the `<` of `supportChainList` does.
 */
const listed = (chains: readonly CHAIN_NAME[]) => [
  ...leaders,
  ...chains.filter((chain) => !leaders.includes(chain)).sort(),
];
const walletChains = allChains.filter((chain) => chainTable[chain].registry === 'both');

describe.each([
  { service: ChainService, all: listed(walletChains) },
  { service: ChainV2Service, all: listed(allChains) },
])('$service.name', ({ service, all }) => {
  function registry(kind: BuildKind = 'production', needRemoveChain: string[] = []): ChainRegistry {
    return rootInjector(
      { provide: Environment, useValue: new AppEnvironment(kind) },
      { provide: CHAIN_SERVICE_EXPANSION_TOOLS, useValue: { needRemoveChain } },
      {
        provide: WALLET_DATA_STORAGE_EXPANSION_TOOLS,
        useValue: WalletListSortRules,
      },
    ).get<ChainRegistry>(service);
  }

  test('lists the leading chain first, then chains with a priority, then the others by name', () => {
    const chains = registry();
    const names = (only?: boolean) => chains.supportChainList(only).map(({ chain }) => chain);
    expect(names()).toEqual(all);
    expect(names(true)).toEqual(all.filter(isInternalChain));
    // The entries and the balance subjects are built from the same filtered list, so a removed
    // chain is missing from both lookups.
    const without = registry('production', [CHAIN_NAME.Tron]);
    expect(without.supportChainList()).toHaveLength(all.length - 1);
    expect(() => without.getChainInfo('Tron')).toThrow('chain: Tron is not find.');
    expect(() => without.getChainBalanceSubject('Tron')).toThrow('chain:Tron subject not found');
  });

  test("an entry has the addresses of its chain's explorer", () => {
    const { icon, agreement, scanTx, decimals } = registry().getChainInfo('Tron');
    expect([icon, agreement, decimals]).toEqual(['Tron-trx', 'TRC20', 6]);
    expect(scanTx).toBe('https://tronscan.org/#/transaction/');
    expect(registry().getChainScanAddressInfoURL('Caltris', 'bA')).toMatch(
      /\/#\/info\/address-details\?id=bA$/,
    );
  });

  test('each kind of build has its own networks, unless a setting names another', () => {
    const prefixes = (['production', 'test', 'development'] as const).map((kind) => {
      const { config } = registry(kind).getChainService(CHAIN_NAME.Virelle);
      return [config.magic, registry(kind).getChainService(CHAIN_NAME.Ethereum).config.chainId];
    });
    expect(prefixes).toEqual([
      ['BPZBE', 1],
      ['VRDEH', 5],
      ['FGB14', 5],
    ]);
    // The settings must be in place before `registry()` runs, because the entries read their
    // configuration while the registry is constructed. "Dev" with a capital has no effect: Virelle
    // keeps the production prefix.
    const settings: Record<string, string> = { Orvane: 'dev', Virelle: 'Dev' };
    Object.assign(globalThis, { localStorage: { getItem: (key: string) => settings[key] ?? null } });
    const chains = registry();
    const symbols = ['Caltris', 'Dunmore', 'Pellor Chain', 'Virelle'].map(
      (chain) => (chains.getChainService(chain).config as { magic?: string }).magic,
    );
    Reflect.deleteProperty(globalThis, 'localStorage');
    expect(symbols).toEqual(['E599K', 'DNMD3', 'PWDEG', 'BPZBE']);
  });

  // With an addend: 1.1 at 6 decimals is 1100000, plus 266000 gives 1366000. "-0.5" checks that
  // the sign survives a whole part of 0, and the number 1e-7 becomes the text "1e-7", whose
  // exponent must be expanded first.
  test.each([
    ['1.5', 8, undefined, '150000000'],
    ['1.1', 6, '266000', '1366000'],
    ['', 8, undefined, '0'],
    ['-1.25', 2, undefined, '-125'],
    ['-0.5', 8, undefined, '-50000000'],
    [1e-7, 8, undefined, '10'],
  ])('%s with %i decimals and %s is %s', (amount, decimals, addend, units) => {
    expect(registry().getPrecisionInteger(amount, decimals, addend)).toBe(units);
  });

  test('refuses invalid amounts, and cuts off digits that no page can show', () => {
    const chains = registry();
    for (const [amount, decimals] of [
      ['1', 0],
      ['0x10', 8],
      ['abc', 8],
    ] as const)
      expect(() => chains.getPrecisionInteger(amount, decimals)).toThrow(
        `amount:${amount} or decimals:${decimals} is error`,
      );
    // Ten of the 18 decimals are cut by a whole division by 10^10. Rounding would give 200000000,
    // more than the address holds.
    expect(chains.getMaxDecimalsRangeAmount('1999999999999999999', 18)).toBe('199999999');
    expect(chains.getMaxDecimalsRangeAmount('150000000', 8)).toBe('150000000');
    expect(() => chains.getMaxDecimalsRangeAmount('1', 'x')).toThrow('decimals not a legal integer');
  });

  test('compares addresses by the rules of their chain', async () => {
    const chains = registry();
    expect(await chains.isAddressEqual('Ethereum', '0xAB', '0xab')).toBe(true);
    // On EVM chains, case and the "0x" prefix don't count. Ravelin's addresses are compared as
    // they are, so there case matters.
    expect(await chains.isAddressEqual('Ethereum', '0xAB', 'ab')).toBe(true);
    expect(await chains.isAddressEqual('Ravelin', 'bA', 'ba')).toBe(false);
    const [hex, base58] = [
      '41a614f803b6fd780986a42c78ec9c7f77e6ded13c',
      'TR7NHqjeKQxGTCi8q8ZY4pL8otSzgjLj6t',
    ];
    // Both forms are turned into hex before they are compared, so one that already is hex must
    // come through unchanged.
    expect(await chains.isAddressEqual('Tron', hex, base58)).toBe(true);
    expect(await chains.findChainWhichAddress(base58)).toEqual(['Tron']);
  });

  test('a changed balance creates a new map, so that its page is redrawn', () => {
    const chains = registry();
    const seen: object[] = [];
    chains.getChainBalanceSubject('Tron').subscribe((balances) => seen.push(balances));
    chains.updateChainBalance('Tron', 'T1', { TRX: '1' });
    chains.updateChainBalance('Tron', 'T2', { TRX: '2' });
    chains.updateChainBalance('Orvane', 'b1', { OVK: '2' });
    chains.chainBalanceReturnZero();
    // The first `{}` is the value that a BehaviorSubject hands to a new subscriber, the last one
    // comes from the reset. Orvane's balance doesn't show up among Tron's. Since `seen` keeps
    // references, changing a map in place would also alter the earlier items and fail here.
    expect(seen).toEqual([{}, { T1: { TRX: '1' } }, { T1: { TRX: '1' }, T2: { TRX: '2' } }, {}]);
  });
});
