/*
 * Follows DApps, names, entities and certificates through their lives on a chain, from issue
 * through use and transfer to cancellation or destruction. Four functions return the steps as
 * data, with altered records that must be refused and the refusal that a repetition must meet. The
 * first test runs them one after another in a single story, so state builds up and each list
 * relies on the owners that its earlier steps have set. The second test takes the first three
 * entity steps and counts how often the node looks up entities.
 */
import { expect, it, vi } from 'vitest';
import { generations, Story, type Step } from './story';

/** DApps are issued, bought and used. */
function dapps({ address, chain: { source } }: Story): readonly Step[] {
  // Buying and marking embed this same object, because the chain compares their copy with the
  // issued DApp. A copy with a price of 1 instead of 100 is refused.
  const dapp = { ...source, dappid: 'ABCDEFG8', type: 0, purchaseAsset: '100' };
  // Bob receives the DApp from Alice, so Carol has to buy from him, and a purchase sent to Alice
  // fails. Bob's transfer to Dave comes last, since it ends his possession and with it the
  // purchases from him.
  return [
    { key: 'DAPP', by: 'alice', to: 'bob', record: dapp, again: 'already exist' },
    {
      key: 'DAPP_PURCHASING',
      by: 'carol',
      to: 'bob',
      record: { dappAsset: dapp },
      wrong: [
        [{ dappAsset: { purchaseAsset: '1' } }, 'not match'],
        [{ dappAsset: { dappid: 'constructor'.toUpperCase().slice(0, 8) } }, 'not exist'],
        [{}, 'should be dapp possessor', { recipientId: address('alice') }],
        [{}, 'urchase', { dappid: 'ABCDEFG8' }],
      ],
    },
    {
      key: 'MARK',
      by: 'carol',
      to: 'bob',
      record: { content: 'x', action: 'x', dapp },
      changes: { dappid: 'ABCDEFG8' },
      wrong: [[{ dapp: { purchaseAsset: '1' } }, 'not match']],
    },
    {
      key: 'TRANSFER_ANY',
      by: 'bob',
      to: 'dave',
      record: { ...source, parentAssetType: 1, assetType: 'ABCDEFG8', amount: '1' },
      wrong: [[{ assetType: 'ABCDEFG9' }, 'not exist']],
      again: 'should be dapp possessor',
    },
  ];
}

/** Names are registered, managed and cancelled. */
function names({ chain: { source } }: Story): readonly Step[] {
  const name = { ...source, name: `shop.${source.sourceChainName}` };
  // A name below the first one, such as a.shop.x on a chain named x. Bob can register it because
  // he possesses the upper name by then.
  const inner = { ...source, name: `a.${name.name}` };
  const site = { recordType: 7, recordValue: 'https://example.com' };
  const any = { parentAssetType: 2, assetType: name.name, amount: '1' };
  // Bob gets the name from Alice and makes Carol its manager, which lets her add a record before
  // he adds another. The inner name is registered and cancelled while Bob still has the upper one.
  // Passing that on comes last, as Bob has no more rights to it afterwards. Keys that occur twice
  // get a label of their own.
  return [
    {
      key: 'LOCATION_NAME',
      by: 'alice',
      to: 'bob',
      record: { ...name, operationType: 0 },
      again: 'already exist',
    },
    {
      key: 'SET_LNS_MANAGER',
      by: 'bob',
      to: 'carol',
      record: name,
      wrong: [[{ name: `shops.${source.sourceChainName}` }, 'not exist']],
      again: 'Can not set the same account as manager',
    },
    {
      key: 'SET_LNS_RECORD_VALUE',
      by: 'carol',
      record: { ...name, operationType: 0, addRecord: site },
      wrong: [[{ operationType: 1, addRecord: undefined, deleteRecord: site }, 'record value not exist']],
      again: 'record value already exist',
    },
    {
      key: 'SET_LNS_RECORD_VALUE',
      by: 'bob',
      as: 'constructor',
      record: { ...name, operationType: 0, addRecord: { recordType: 0, recordValue: 'constructor' } },
      // This record would fit if the name had no other one.
      wrong: [[{ addRecord: { recordValue: 'x'.repeat(9960) } }, 'records in locationName is over length']],
      again: 'record value already exist',
    },
    { key: 'LOCATION_NAME', by: 'bob', to: 'dave', as: 'inner', record: { ...inner, operationType: 0 } },
    {
      key: 'LOCATION_NAME',
      by: 'dave',
      to: 'dave',
      as: 'cancelled',
      record: { ...inner, operationType: 1 },
      wrong: [[{ name: name.name }, 'possessor']],
      again: 'has been deleted',
    },
    {
      key: 'TRANSFER_ANY',
      by: 'bob',
      to: 'dave',
      as: 'passed on',
      record: { ...source, ...any },
      again: 'should be locationName possessor',
    },
  ];
}

/** Entities are issued at their factory's price, passed on for a tax, and destroyed for their deposit. */
function entities({ address, chain }: Story): readonly Step[] {
  const { source } = chain;
  // An entity of this factory costs 7 to issue and has 5 frozen as its deposit. Records that embed
  // the factory must repeat these numbers, or they are refused.
  const factory = {
    ...source,
    factoryId: 'smith',
    entityPrealnum: '10',
    entityFrozenAssetPrealnum: '5',
    purchaseAssetPrealnum: '7',
  };
  const ofFactory = { ...source, entityFactoryPossessor: address('bob'), entityFactory: factory };
  const entity = { ...ofFactory, entityId: 'smith_one', taxAssetPrealnum: '3' };
  // Carol issues the entity to herself with a tax of 3, so later transfers and gifts must name her
  // as collector and the same 3. A tax of 0 or another collector does not match.
  const taxInformation = { taxCollector: address('carol'), taxAssetPrealnum: '3' };
  const given = { ...source, parentAssetType: 3, assetType: 'smith_one', amount: '1', taxInformation };
  // Offers one entity for 70 of the chain's main asset. The default tax of 0 fits the entities of
  // ISSUE_ENTITY_MULTI, which are issued with that tax, so passing 1 yields a wrong record.
  const dealIn = (toExchangeAssetType: string, taxAssetPrealnum = '0') => {
    const beExchangeAsset = {
      beExchangeSource: source.sourceChainMagic,
      beExchangeChainName: source.sourceChainName,
      beExchangeParentAssetType: 5,
      beExchangeAssetType: chain.node.config.assetType,
      beExchangeAssetPrealnum: '70',
    };
    const toExchangeAsset = {
      toExchangeSource: source.sourceChainMagic,
      toExchangeChainName: source.sourceChainName,
      toExchangeParentAssetType: 3,
      toExchangeAssetType,
      toExchangeAssetPrealnum: '1',
      taxInformation: { taxCollector: address('carol'), taxAssetPrealnum },
    };
    // The price appears both as a single object and as a list, so that one record serves both
    // kinds of exchange.
    return { toExchangeAssets: [toExchangeAsset], beExchangeAsset, beExchangeAssets: [beExchangeAsset] };
  };
  const deal = (kind: 'MULTI' | 'MULTI_ALL', id: string, refusal: string): Step[] => {
    // Dunmore chains skip the MULTI_ALL kind, so m_smith_two stays with Carol there.
    const only = kind === 'MULTI' ? generations : (['general', 'homeChain'] as const);
    // The second step finds the signature of the first by this label. It contains the entity's id,
    // which keeps the two deals apart.
    const as = `deal in ${id}`;
    return [
      {
        key: `TO_EXCHANGE_ANY_${kind}`,
        by: 'carol',
        as,
        only,
        record: { cipherPublicKeys: [], ...dealIn(id) },
        wrong: [[dealIn(id, '1'), 'not match']],
      },
      {
        key: `BE_EXCHANGE_ANY_${kind}`,
        by: 'bob',
        to: 'carol',
        only,
        record: ({ signature }) => ({ transactionSignature: signature(as), ...dealIn(id) }),
        wrong: [[dealIn(id, '1'), refusal]],
      },
    ];
  };
  // The order carries the story of smith_one: Carol issues it, passes it to Dave, he gives it
  // away, Erin grabs and destroys it. The deals need the entities of ISSUE_ENTITY_MULTI before
  // them. The last step comes after the destruction, because one of its wrong records asks for
  // smith_one, which can no longer be had. The lookup test below takes the first three steps by
  // position, so they must stay in front.
  return [
    {
      key: 'ISSUE_ENTITY_FACTORY_V1',
      by: 'alice',
      to: 'bob',
      record: factory,
      again: 'already exist',
    },
    {
      key: 'ISSUE_ENTITY',
      by: 'carol',
      to: 'carol',
      record: entity,
      wrong: [
        [{ entityFactory: { purchaseAssetPrealnum: '1' } }, 'not match'],
        [{ entityFactory: { entityFrozenAssetPrealnum: '1' } }, 'not match'],
        [{ entityFactoryPossessor: address('dave') }, 'not match'],
      ],
      again: 'already exist',
    },
    {
      key: 'ISSUE_ENTITY_MULTI',
      by: 'carol',
      to: 'carol',
      record: {
        ...ofFactory,
        entityStructList: ['one', 'two'].map((id) => ({ entityId: `m_smith_${id}`, taxAssetPrealnum: '0' })),
      },
      wrong: [[{ entityFactory: { purchaseAssetPrealnum: '1' } }, 'not match']],
    },
    ...deal('MULTI', 'm_smith_one', '"toExchangeAssetType":"m_smith_one"} in toExchangeAnyMulti'),
    ...deal('MULTI_ALL', 'm_smith_two', '"taxAssetPrealnum":"1"}} in toExchangeAnyMultiAll'),
    {
      key: 'TRANSFER_ANY',
      by: 'carol',
      to: 'dave',
      as: 'entity',
      record: given,
      wrong: [
        [{ taxInformation: { taxAssetPrealnum: '0' } }, 'not match'],
        [{ taxInformation: { taxCollector: address('erin') } }, 'not match'],
      ],
      again: 'possessor',
    },
    {
      key: 'GIFT_ANY',
      by: 'dave',
      as: 'gift',
      record: { ...given, cipherPublicKeys: [], totalGrabableTimes: 1 },
      wrong: [[{ taxInformation: { taxAssetPrealnum: '0' } }, 'not match']],
      again: 'already frozen',
    },
    {
      key: 'GRAB_ANY',
      by: 'erin',
      to: 'dave',
      // The grabbed gift has to be repeated in full, including the tax and its collector. Changing
      // any one of these is refused, even if the signatures are right.
      record: async ({ copy, signatures }) => ({
        ...(await signatures('gift')),
        amount: '1',
        giftAny: copy('gift'),
      }),
      wrong: [
        [{ giftAny: { assetType: 'm_smith_one' } }, 'not match'],
        [{ giftAny: { taxInformation: { taxAssetPrealnum: '2' } } }, 'not match'],
        [{ giftAny: { taxInformation: { taxCollector: address('erin') } } }, 'not match'],
      ],
    },
    {
      key: 'DESTROY_ENTITY',
      by: 'erin',
      to: 'carol',
      // The issuing step has no label, so its signature is found under its key. The record must
      // also name Alice, who applied for the factory, and go to Carol, who issued the entity.
      record: ({ signature }) => ({
        ...ofFactory,
        entityId: 'smith_one',
        entityFactoryApplicant: address('alice'),
        transactionSignature: signature('ISSUE_ENTITY'),
      }),
      wrong: [
        [{ entityId: 'm_smith_one' }, 'not match'],
        [{}, 'not match', { recipientId: address('erin') }],
      ],
      again: 'dest',
    },
    {
      key: 'TO_EXCHANGE_ANY',
      by: 'dave',
      record: {
        cipherPublicKeys: [],
        toExchangeSource: source.sourceChainMagic,
        toExchangeChainName: source.sourceChainName,
        toExchangeParentAssetType: 5,
        toExchangeAssetType: chain.node.config.assetType,
        toExchangeAssetPrealnum: '70',
        beExchangeSource: source.sourceChainMagic,
        beExchangeChainName: source.sourceChainName,
        beExchangeParentAssetType: 3,
        beExchangeAssetType: 'm_smith_one',
        beExchangeAssetPrealnum: '1',
      },
      wrong: [[{ beExchangeAssetType: 'smith_one' }, 'already']],
    },
  ];
}

/** Certificates are issued and passed on, and destroyed by returning them to their issuer. */
function certificates({ address, chain: { source } }: Story): readonly Step[] {
  // Issue and destruction share this record, since the type given on destruction must be that of
  // the issue: 1 in place of 2 does not match.
  const certificate = { ...source, certificateId: 'diploma', type: 2 };
  // The certificate goes from Alice to Bob, then to Carol, and back to Alice. Only Carol's return
  // to Alice destroys it, and sending it to Bob instead is refused.
  return [
    { key: 'ISSUE_CERTIFICATE', by: 'alice', to: 'bob', record: certificate, again: 'already exist' },
    {
      key: 'TRANSFER_ANY',
      by: 'bob',
      to: 'carol',
      as: 'certificate',
      record: { ...source, parentAssetType: 6, assetType: 'diploma', amount: '1' },
      again: 'possessor',
    },
    {
      key: 'DESTROY_CERTIFICATE',
      by: 'carol',
      to: 'alice',
      record: certificate,
      wrong: [
        [{ type: 1 }, 'not match'],
        [{}, 'should be certificate apply account address', { recipientId: address('bob') }],
      ],
      again: 'dest',
    },
  ];
}

it.each(generations)('checks DApps, names, entities and certificates on a %s chain', async (generation) => {
  const story = await Story.begin(generation);
  await story.run(dapps(story));
  await story.run(names(story));
  await story.run(entities(story));
  if (generation !== 'dunmore') await story.run(certificates(story));
});

it.each(['general', 'homeChain'] as const)(
  'looks up new entities on a %s chain only if their factory has issued any before',
  async (generation) => {
    const story = await Story.begin(generation);
    // Relies on the order of the steps in entities: the factory, a single entity, then a
    // transaction with two entities.
    const [factory, one, many] = entities(story);
    // The spy counts the calls and still passes them on to the real method, so the verdicts below
    // remain those of the node.
    const lookUp = vi.spyOn(story.chain.node.host.accountGetterHelper, 'getEntity');
    await story.chain.forge(await story.create(factory));
    expect(await story.verdict(await story.create(many))).toBe('accepted');
    expect(lookUp).not.toHaveBeenCalled();
    await story.chain.forge(await story.create(one));
    // Forgets calls made while the single entity was created and forged, but keeps the spy in
    // place. Otherwise they could add to the count below.
    lookUp.mockClear();
    expect(await story.verdict(await story.create(many))).toBe('accepted');
    // One lookup for each of m_smith_one and m_smith_two. The same transaction needed none before,
    // when the factory had not issued anything.
    expect(lookUp).toHaveBeenCalledTimes(2);
  },
);
