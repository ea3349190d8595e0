import { expect, it } from 'vitest';
import { bytesToHex } from '@noble/hashes/utils.js';
import { MacroInputType } from '#chain-core/model/transactions/composite-models';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionOf } from '#chain-core/model/transactions/transaction-models';
import { generateTransaction } from '#chain-core/node';
import type { FundedAccount } from '../testing/funded-chain';
import { Story, type Name, type Step } from './story';

type MacroRecord = TransactionOf<'MACRO'>['asset']['macro'] & { readonly template: Transaction };

/** Each carried transaction is checked on its own, after the changes of those before it. */
function composites({ address, chain, create, generation }: Story): readonly Step[] {
  const { source, node } = chain;
  const pay = (
    by: Name,
    to: Name,
    amount: string,
    changes: Readonly<Record<string, unknown>> = { timestamp: 10 },
  ) => {
    const record = { ...source, assetType: 'GOLD', amount };
    return create({ key: 'TRANSFER_ASSET', by, to, record, changes });
  };
  const gift = {
    ...source,
    cipherPublicKeys: [],
    assetType: 'GOLD',
    amount: '30',
    totalGrabableTimes: 3,
    giftDistributionRule: 0,
  };
  const grab = (by: Name, timestamp = 10) =>
    create({
      key: 'GRAB_ASSET',
      by,
      to: 'alice',
      record: async ({ signatures }) => ({ ...(await signatures('gift')), amount: '10', giftAsset: gift }),
      changes: { timestamp },
    });
  const multiple = async (...transactions: Promise<Transaction>[]) => ({
    transactions: await Promise.all(transactions),
  });
  const around = async (transaction: Promise<Transaction>) =>
    create({ key: 'MULTIPLE', by: 'dave', record: await multiple(transaction) });
  const inputs = [{ name: 'sum', keyPath: 'asset.transferAsset.amount', type: 1, format: 2 }];
  const macro = async (template: Promise<Transaction>, own = inputs) => ({
    inputs: own,
    template: await template,
  });
  const call =
    (name: string, sum?: string) =>
    async ({ transaction, signature }: Story) => {
      const { template, inputs } = transaction(name).record as MacroRecord;
      const values: Record<string, string> = sum ? { sum } : {};
      const filled = await generateTransaction(node.core.transaction, template, inputs, values);
      return {
        macroId: signature(name),
        inputs: values,
        ...(generation === 'homeChain' && { transaction: filled }),
      };
    };
  const resolve = (timestamp = 10) =>
    create({
      changes: { timestamp },
      key: 'PROMISE_RESOLVE',
      by: 'bob',
      to: 'alice',
      record: ({ signature, copy }) => ({
        promiseId: signature('gift to bob'),
        ...(generation === 'homeChain' && copy('gift to bob')),
      }),
    });
  let signedOnce: Promise<Transaction> | undefined;
  return [
    {
      key: 'ISSUE_ASSET',
      by: 'frank',
      to: 'alice',
      record: { ...source, assetType: 'GOLD', expectedIssuedAssets: '1000' },
    },
    {
      key: 'MULTIPLE',
      by: 'erin',
      record: () => multiple(pay('alice', 'bob', '600'), pay('bob', 'carol', '500')),
      wrong: [
        [() => multiple(pay('alice', 'bob', '600'), pay('alice', 'carol', '600')), 'spendAsset: -600'],
        [() => multiple(pay('bob', 'carol', '500'), pay('alice', 'bob', '600')), 'spendAsset: -500'],
        [() => multiple(pay('alice', 'bob', '1', { timestamp: 4e9 })), 'in future'],
        [() => multiple(pay('alice', 'bob', '1', { fee: '1' })), 'fee'],
      ],
    },
    { key: 'GIFT_ASSET', by: 'alice', as: 'gift', record: gift },
    {
      key: 'MULTIPLE',
      by: 'erin',
      as: 'grabs',
      record: () => multiple(grab('bob'), grab('carol')),
      wrong: [
        [() => multiple(grab('bob'), grab('bob', 11)), 'Can not secondary grab asset', {}, ['general']],
      ],
    },
    {
      key: 'PROMISE',
      by: 'alice',
      to: 'carol',
      record: async () => ({ transaction: await pay('alice', 'carol', '100') }),
      wrong: [
        [
          async () => ({ transaction: await pay('alice', 'carol', '5000') }),
          'spendAsset: -5000',
          {},
          ['homeChain'],
        ],
      ],
    },
    {
      key: 'PROMISE_RESOLVE',
      by: 'carol',
      to: 'alice',
      record: ({ signature, copy }) => ({
        promiseId: signature('PROMISE'),
        ...(generation === 'homeChain' && copy('PROMISE')),
      }),
      wrong: [[{}, 'not match', { recipientId: address('bob') }]],
      again: 'already exist',
    },
    {
      key: 'PROMISE',
      by: 'alice',
      to: 'bob',
      as: 'gift to bob',
      record: async () => ({ transaction: await pay('alice', 'bob', '50') }),
      wrong: [
        [
          ({ transaction }) => ({ transaction: transaction('PROMISE').kept }),
          'One of transactions with signatures',
        ],
      ],
    },
    {
      key: 'MULTIPLE',
      by: 'erin',
      as: 'resolved inside',
      record: () => multiple(resolve(), pay('bob', 'carol', '1')),
      // Except on the home chain, the promised transaction takes effect after all others.
      wrong: [
        [() => multiple(resolve(), pay('bob', 'carol', '150')), 'spendAsset: -150', {}, ['general']],
        [() => multiple(resolve(), resolve(11)), 'should not duplicate', {}, ['general']],
        [
          async ({ transaction }) => ({ transactions: [transaction('gift to bob').kept, await resolve()] }),
          'should not duplicate',
          {},
          ['general'],
        ],
      ],
    },
    { key: 'MACRO', by: 'alice', record: () => macro(pay('alice', 'bob', '1')) },
    { key: 'MACRO', by: 'dave', as: 'theft', record: () => macro(pay('bob', 'dave', '1')) },
    {
      key: 'MACRO_CALL',
      by: 'dave',
      record: call('MACRO', '50'),
      wrong: [
        [{ inputs: { fee: '1' } }, 'should not exist'],
        [call('MACRO', '5000'), 'spendAsset: -5000'],
        // Bob signed this payment, but not a macro that repeats it.
        [call('theft', '1'), 'Permission denied'],
      ],
    },
    // Anybody can send the template itself. That does not end the macro.
    {
      key: 'MULTIPLE',
      by: 'erin',
      as: 'template',
      record: ({ transaction }) => ({ transactions: [transaction('MACRO').kept] }),
    },
    // A macro can be called more than once.
    { key: 'MACRO_CALL', by: 'erin', as: 'another call', record: call('MACRO', '20') },
    // This macro calls another macro. The inner call keeps its template's signature, even if its inputs differ.
    {
      key: 'MACRO',
      by: 'alice',
      as: 'nested',
      only: ['general'],
      record: () =>
        macro(create({ key: 'MACRO_CALL', by: 'alice', record: call('MACRO', '1') }), [
          { ...inputs[0], keyPath: 'asset.call.inputs.sum' },
        ]),
    },
    {
      key: 'MACRO_CALL',
      by: 'erin',
      as: 'nested call',
      only: ['general'],
      record: call('nested', '2'),
      wrong: [[call('nested', '5000'), 'spendAsset: -5000']],
    },
    // A transaction that somebody else has signed takes effect only once, whatever macros carry it.
    { key: 'MACRO', by: 'dave', as: 'round', record: () => macro(around(pay('bob', 'dave', '3')), []) },
    { key: 'MACRO_CALL', by: 'dave', as: 'once', record: call('round'), again: 'already exist' },
    {
      key: 'MULTIPLE',
      by: 'dave',
      as: 'beside',
      record: () =>
        multiple(
          create({ key: 'MACRO_CALL', by: 'dave', record: call('MACRO', '1') }),
          (signedOnce ??= pay('bob', 'dave', '4')),
        ),
      again: 'already exist',
    },
  ];
}

it.each([
  ['general', { alice: '146', bob: '226', carol: '611', dave: '7' }],
  ['homeChain', { alice: '148', bob: '224', carol: '611', dave: '7' }],
] as const)('checks transactions that carry others on a %s chain', async (generation, balances) => {
  const story = await Story.begin(generation);
  await story.run(composites(story));
  expect(await story.balances('GOLD')).toEqual(balances);
});

it.each(['general', 'homeChain'] as const)(
  'lets others grab a gift on a %s chain that came from a promise',
  async (generation) => {
    const story = await Story.begin(generation);
    const { create, chain, signature } = story;
    const record = {
      ...chain.coins(30n),
      cipherPublicKeys: [],
      totalGrabableTimes: 3,
      giftDistributionRule: 0,
    };
    const gift = await create({ key: 'GIFT_ASSET', by: 'alice', record });
    const transactionSignature = gift.signature;
    await story.run([
      { key: 'PROMISE', by: 'alice', to: 'bob', record: { transaction: gift } },
      {
        key: 'PROMISE_RESOLVE',
        by: 'bob',
        to: 'alice',
        record: ({ copy }) => ({
          promiseId: signature('PROMISE'),
          ...(generation === 'homeChain' && copy('PROMISE')),
        }),
      },
      {
        key: 'GRAB_ASSET',
        by: 'carol',
        to: 'alice',
        record: async () => {
          const { transactionGetterHelper } = chain.node.host;
          const range = { start: 1, end: 1000 };
          const found = await transactionGetterHelper.getTransactionAndBlockSignatureBySignature(
            transactionSignature,
            range,
          );
          return {
            transactionSignature,
            blockSignature: found!.blockSignature,
            amount: '10',
            giftAsset: record,
          };
        },
      },
    ]);
  },
);

it('the manager of a name loses his right with a new possessor, also within one transaction', async () => {
  const { create, chain, verdict } = await Story.begin('general');
  const name = { ...chain.source, name: `shop.${chain.source.sourceChainName}` };
  const register = { ...name, operationType: 0 };
  await chain.forge(await create({ key: 'LOCATION_NAME', by: 'alice', to: 'alice', record: register }));
  await chain.forge(await create({ key: 'SET_LNS_MANAGER', by: 'alice', to: 'bob', record: name }));
  const item = { ...chain.source, parentAssetType: 2, assetType: name.name, amount: '1' };
  const addRecord = { recordType: 0, recordValue: 'mine' };
  const transactions = [
    await create({ key: 'TRANSFER_ANY', by: 'alice', to: 'carol', record: item }),
    await create({ key: 'SET_LNS_RECORD_VALUE', by: 'bob', record: { ...register, addRecord } }),
  ];
  const judge = async (...carried: Transaction[]) =>
    verdict(await create({ key: 'MULTIPLE', by: 'dave', record: { transactions: carried } }));
  expect(await judge(...transactions.toReversed())).toBe('accepted');
  expect(await judge(...transactions)).toContain('possessor or manager can set record value');
});

/** Inputs with which the caller of a macro names the payer. */
const payer = [
  { name: 'who', keyPath: 'senderId', type: MacroInputType.ADDRESS },
  { name: 'key', keyPath: 'senderPublicKey', type: MacroInputType.TEXT },
];
const asPayer = ({ address, keypair }: FundedAccount) => ({
  who: address,
  key: bytesToHex(keypair.publicKey),
});

it.each(['general', 'homeChain'] as const)(
  'refuses a macro call on a %s chain that names another payer than its caller',
  async (generation) => {
    const { create, chain, verdict } = await Story.begin(generation);
    const { accounts, node } = chain;
    const template = await create({ key: 'TRANSFER_ASSET', by: 'alice', to: 'bob', record: chain.coins(5n) });
    const macro = await create({ key: 'MACRO', by: 'alice', record: { inputs: payer, template } });
    await chain.forge(macro);
    const callFor = async (account: FundedAccount) => {
      const inputs = asPayer(account);
      const transaction =
        generation === 'homeChain'
          ? await generateTransaction(node.core.transaction, template, payer, inputs)
          : undefined;
      const record = { macroId: macro.signature, inputs, transaction };
      return verdict(await create({ key: 'MACRO_CALL', by: 'dave', record }));
    };
    expect(await callFor(accounts.dave)).toBe('accepted');
    expect(await callFor(accounts.alice)).toContain('Permission denied');
  },
);

it.each(['general', 'homeChain'] as const)(
  'refuses a macro call on a %s chain that would change a trust of its sender',
  async (generation) => {
    const { create, chain, verdict, address } = await Story.begin(generation);
    const trustees = [address('alice'), address('bob'), address('carol')];
    const record = { ...chain.coins(1000n), trustees, numberOfSignFor: 2 };
    const template = await create({ key: 'TRUST_ASSET', by: 'alice', to: 'bob', record });
    await chain.forge(template);
    const inputs = [{ name: 'sum', keyPath: 'asset.trustAsset.amount', type: MacroInputType.TEXT }];
    const macro = await create({ key: 'MACRO', by: 'alice', record: { inputs, template } });
    await chain.forge(macro);
    const values = { sum: '1' };
    const transaction =
      generation === 'homeChain'
        ? await generateTransaction(chain.node.core.transaction, template, inputs as never, values)
        : undefined;
    const call = { macroId: macro.signature, inputs: values, transaction };
    const refused = await verdict(await create({ key: 'MACRO_CALL', by: 'alice', record: call }));
    expect(refused).toContain(`frozenId ${template.signature} in blockChain already exist`);
  },
);

it('finds a gift by its signature, even if a macro call has made another gift with the same signature', async () => {
  const story = await Story.begin('general');
  const { create, chain } = story;
  const { node } = chain;
  const record = {
    ...chain.coins(30n),
    cipherPublicKeys: [],
    totalGrabableTimes: 3,
    giftDistributionRule: 0,
  };
  const gift = await create({ key: 'GIFT_ASSET', by: 'alice', record });
  const macro = await create({ key: 'MACRO', by: 'dave', record: { inputs: payer, template: gift } });
  await chain.forge(macro);
  const call = await create({
    key: 'MACRO_CALL',
    by: 'dave',
    record: { macroId: macro.signature, inputs: asPayer(chain.accounts.dave) },
  });
  await chain.forge(await create({ key: 'MULTIPLE', by: 'dave', record: { transactions: [call, gift] } }));
  const range = { start: 1, end: 1000 };
  const found = await node.host.transactionGetterHelper.getTransactionBySignature(gift.signature, range);
  expect(found?.senderId).toBe(story.address('alice'));
});

it('returns the deposits of all entities that a macro has issued', async () => {
  const story = await Story.begin('general');
  const { create, chain, address } = story;
  const coins = async () => Number((await story.balances(chain.node.config.assetType))['alice']);
  const prices = { entityFrozenAssetPrealnum: '500', purchaseAssetPrealnum: '0' };
  const entityFactory = { ...chain.source, factoryId: 'smith', entityPrealnum: '10', ...prices };
  const toBob = { recipientId: address('bob'), fee: '10000000' };
  await chain.forge(await chain.create('genesis', 'ISSUE_ENTITY_FACTORY_V1', entityFactory, toBob));

  const entity = { ...chain.source, entityFactoryPossessor: address('bob'), entityFactory };
  const issue = { ...entity, entityId: 'smith_one', taxAssetPrealnum: '0' };
  const template = await create({ key: 'ISSUE_ENTITY', by: 'alice', to: 'alice', record: issue });
  const paths = { id: 'asset.issueEntity.entityId', about: 'storageValue' };
  const inputs = Object.entries(paths).map(([name, keyPath]) => ({
    name,
    keyPath,
    type: MacroInputType.TEXT,
  }));
  const macro = await create({ key: 'MACRO', by: 'alice', record: { inputs, template } });
  await chain.forge(macro);
  const ids = ['smith_two', 'smith_six'];
  for (const id of ids) {
    const record = { macroId: macro.signature, inputs: { id, about: id } };
    await chain.forge(await create({ key: 'MACRO_CALL', by: 'alice', record }));
  }
  for (const entityId of ids) {
    const issuer = { entityFactoryApplicant: chain.accounts.genesis.address };
    const record = { ...entity, ...issuer, entityId, transactionSignature: template.signature };
    const before = await coins();
    await chain.forge(await create({ key: 'DESTROY_ENTITY', by: 'alice', to: 'alice', record }));
    expect((await coins()) - before).toBe(500 - 10_000_000);
  }
});
