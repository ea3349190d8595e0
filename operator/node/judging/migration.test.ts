import { expect, it } from 'vitest';
import type { AccountGetterHelper, KnownChain } from '#chain-core/host/chain-state';
import { DEVELOPMENT_SECRET } from '../../../tools/genesis/settings';
import { fundedChain, type FundedChain } from '../testing/funded-chain';
import { generations, Story, type Name, type Step } from './story';

const FEE = 10_000_000n;

/** An account leaves for another chain, and one from there arrives. Authorities of both chains have agreed. */
function migrations(story: Story, there: FundedChain<Name>): readonly Step[] {
  const { chain: here, generation } = story;
  const other = there.node.config;
  const leaving = async (amount: bigint) => ({
    migrateCertificate: await certificate(here, there, amount, { from: DEVELOPMENT_SECRET }),
  });
  const arriving = async (from = DEVELOPMENT_SECRET) => ({
    migrateCertificate: await certificate(there, here, 500n, { from, to: DEVELOPMENT_SECRET }),
  });
  return [
    {
      key: 'REGISTER_CHAIN',
      by: 'erin',
      only: ['general', 'dunmore'],
      record: () => registration(there),
      again: 'was frozen',
    },
    {
      key: 'EMIGRATE_ASSET',
      by: 'alice',
      to: 'dave',
      record: () => leaving(10n ** 14n - FEE),
      changes: { toMagic: other.magic },
      wrong: [[() => leaving(10n ** 14n - FEE - 1n), 'Need emigrate total asset']],
      again: generation === 'homeChain' ? 'Need emigrate total asset' : 'was frozen',
    },
    {
      key: 'IMMIGRATE_ASSET',
      by: 'carol',
      to: 'dave',
      record: () => arriving(),
      changes: { fromMagic: other.magic },
      wrong: [[() => arriving('mallory'), 'not match']],
    },
  ];
}

async function certificate(
  from: FundedChain<Name>,
  to: FundedChain<Name>,
  amount: bigint,
  secrets: { readonly from: string; readonly to?: string },
): Promise<string> {
  const { magic, chainName, signature: genesisBlockSignature } = to.node.config;
  const { migrateCertificateHelper: helper } = from.node.core;
  const migrateCertificate = await helper.generateMigrateCertificate({
    senderSecret: 'alice',
    recipientId: to.accounts.dave.address,
    toChainInfo: { magic, chainName, genesisBlockSignature },
    assetInfo: { parentAssetType: 5, assetType: from.node.config.assetType },
    assetPrealnum: String(amount),
  });
  await helper.fromAuthSignMigrateCertificate({ authSecret: secrets.from, migrateCertificate });
  if (secrets.to) {
    const { migrateCertificateHelper: receiving } = to.node.core;
    await receiving.toAuthSignMigrateCertificate({ authSecret: secrets.to, migrateCertificate });
  }
  return JSON.stringify(migrateCertificate);
}

async function registration({ node, accounts }: FundedChain<Name>) {
  const { magic, chainName, assetType, signature: genesisBlockSignature, bnid } = node.config;
  const { registerChainCertificateHelper: helper } = node.core;
  const genesisBlockInfo = {
    magic,
    chainName,
    assetType,
    bnid,
    genesisBlockSignature,
    delegates: 1,
    genesisDelegates: [{ address: accounts.genesis.address }],
  };
  const generatorSecret = DEVELOPMENT_SECRET;
  const made = await helper.generateRegisterChainCertificate({ generatorSecret, genesisBlockInfo });
  return { genesisBlock: helper.encode(made) };
}

it.each(generations)('judges who leaves a %s chain, and who arrives', async (generation) => {
  const story = await Story.begin(generation);
  const names = ['alice', 'bob', 'carol', 'dave', 'erin', 'frank'] as const;
  const there = await fundedChain(generation === 'homeChain' ? 'general' : 'homeChain', { names });
  if (generation === 'homeChain') await tellOf(there, story);
  await story.tell(migrations(story, there));
  expect(await story.balances(there.node.config.assetType, there.node.config.magic)).toEqual({ dave: '500' });
});

/** The home chain registers no chains by transactions. */
async function tellOf({ node, accounts }: FundedChain<Name>, story: Story): Promise<void> {
  const { moduleMap } = story.chain.node.core;
  const getter = moduleMap.get<AccountGetterHelper>('accountGetterHelper')!;
  const { magic, chainName, signature, generatorPublicKey } = node.config;
  const known: KnownChain = {
    genesisBlock: {
      magic,
      chainName,
      genesisBlockSignature: signature,
      genesisAccount: { publicKey: generatorPublicKey },
      genesisDelegates: [{ address: accounts.genesis.address }],
    },
  };
  moduleMap.set('accountGetterHelper', {
    ...getter,
    getChain: (id: string) => (id === magic ? known : undefined),
  });
}
