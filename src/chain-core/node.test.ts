/*
 * Tests how a host puts a core together and what the core then asks of it. The cores are built by
 * `coreFactory` from two genesis blocks, one general and one of the home chain, with stubs in the
 * module store in place of the host's services. The cases cover the wiring of modules, the lookup
 * of accounts and assets, and the language of errors.
 */
import { expect, it, vi } from 'vitest';
import { Injectable, ModuleStroge } from '#toolkit/module-store';
import generalGenesis from '../assets/genesis/caltris-W2RHN.json';
import homeChainGenesis from '../assets/genesis/ravelin-RRJJO.json';
import type { AccountAssets } from './host/host-modules';
import type { GenesisBlock } from './model/config/chain-config';
import { ChainConfig, coreFactory } from './node';

const general = new ChainConfig(generalGenesis as unknown as GenesisBlock, 'test');
const homeChain = new ChainConfig(homeChainGenesis as unknown as GenesisBlock, 'test', 'homeChain');

it('adds missing modules, and keeps those of the host', () => {
  const started = vi.fn();
  @Injectable('journal', { dependencies: ['cryptoHelper'] })
  class Journal {
    constructor(hashes: object) {
      started(hashes);
    }
  }
  const hashes = {};
  const modules = new ModuleStroge([['cryptoHelper', hashes]]);
  const core = coreFactory({ config: general, cryptoHelper: {}, TIME_SPEED: 5 }, modules, [Journal]);
  // Nothing in the test reads the journal: `coreFactory` itself creates the listed class, and
  // passes it the module named in `dependencies`.
  expect(started).toHaveBeenCalledExactlyOnceWith(hashes);
  expect([core.moduleMap, core.cryptoHelper, core.time.TIME_SPEED]).toEqual([modules, hashes, 5]);

  // The second core starts with the config map of the first and adds its own chain, so the keys
  // stand in the order in which the cores were made.
  const other = new ModuleStroge([['configMap', core.configMap]]);
  expect([...coreFactory({ config: homeChain }, other).configMap.keys()]).toEqual(['W2RHN', 'RRJJO']);
});

it('returns the records of the host, and refuses missing ones', async () => {
  const getAccountInfo = vi.fn((address: string) => (address === 'owner' ? { address } : undefined));
  const accountGetterHelper = {
    getAccountInfo,
    getFrozenAsset: () => undefined,
    isDAppPossessor: () => false,
    isLocationNamePossessor: () => false,
    isEntityFactoryPossessor: () => false,
    // The only check that answers true, so the refusal by `isChainAssetPossessor` below must name
    // the entity possessor.
    isEntityPossessor: () => true,
    isPossessFrozenAssetExceptMain: () => false,
  };
  const modules = new ModuleStroge([['accountGetterHelper', accountGetterHelper]]);
  const { helperLogicVerifier: helper } = coreFactory(
    { config: homeChain },
    modules,
  ).transactionLogicVerifier;
  const accounts = {};
  const account = await helper.getAccountForce(accounts, 'owner', 7);
  // `accounts` works as a cache: the second call with the same object returns the same record, and
  // the host is asked just once.
  expect(await helper.getAccountForce(accounts, 'owner', 7)).toBe(account);
  expect(getAccountInfo).toHaveBeenCalledExactlyOnceWith('owner', 7);
  await expect(helper.getAccountForce(accounts, 'nobody', 7)).rejects.toThrow('address nobody in blockChain');
  await expect(helper.getFrozenAssetForce('owner', 'id', 'RVLN')).rejects.toThrow('not exist or expired');
  await expect(helper.isChainAssetPossessor('owner')).rejects.toThrow('Entity possessor');
  const holdings = { RRJJO: { GOLD: { assetNumber: 5n } } } as unknown as AccountAssets;
  // There is no matcher here: the test fails if this call rejects.
  await helper.isPossessAssetExceptChainAsset('owner', holdings, { magic: 'RRJJO', assetType: 'GOLD' });
});

it('writes errors in the language of the host, with the module that threw them', async () => {
  const { i18N, transaction } = coreFactory({ config: general });
  // A function, so that each call throws a new error in the language set at that moment.
  const refuse = () => transaction.recombineTransaction({ type: 'CLQ-CALTRIS-AST-99' } as never);
  i18N.setLanguage('zh_CN.UTF-8');
  // The expected text is built from the core's own code list after the switch, so the test needs
  // no copy of the translation.
  const chinese = i18N.getErrorCodeList('ORVANE-CORE')['INVALID_BASE_TYPE'].build({ base_type: 'AST-99' });
  await expect(refuse()).rejects.toMatchObject({ message: chinese, type: 'ArgumentIllegalException' });
  i18N.setLanguage('en_US.UTF-8');
  await expect(refuse()).rejects.toMatchObject({
    message: 'Invalid base type AST-99',
    CODE: '001-00057',
    MODULE: 'MODEL',
  });
});
