/*
 * Builds two lists of transaction and signing requests as plain data, each entry with the text
 * that the page is expected to show for it. `FriendsThings` supplies transactions that already
 * exist, and `recordIn` takes from their assets the records that an acceptance has to repeat. The
 * entries of `entityRequests` build on each other: the factory comes first, then the entities made
 * in it, then the offers of those entities, so they have to be used in order. The entries of
 * `trapRequests` each stand alone, and mostly change one field of a request that would otherwise
 * be plausible.
 */
import { hexlify, toUtf8Bytes } from 'ethers';
import type { TransactionJson } from '#chain-core/index';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import type { FriendsThings } from './prepare-account';

/** Requests for exchanges, gifts and entities. Things that are made first are offered later. */
export function entityRequests(own: string, { offer, offers, gift, blockOfGift }: FriendsThings) {
  // The time in milliseconds, written in base 36, gives a new id on each run, so a factory of an
  // earlier run does not collide with it. Calls within the same millisecond would get the same id.
  const factoryId = `g${Date.now().toString(36)}`;
  // Amounts are strings of whole units, 100000000 to one OVT. 10000000 is therefore 0.1 OVT for
  // each entity: "apple" alone costs 0.1, "kiwi" and "lime" together 0.2.
  const money = { entityFrozenAssetPrealnum: '10000000', purchaseAssetPrealnum: '0' };
  const entityFactory = { factoryId, entityPrealnum: '10', ...money };
  // Both kinds of creation repeat the whole factory, not just its id, so they must use the same
  // object as the request that creates it.
  const ofFactory = { entityFactoryPossessor: own, entityFactory };
  // What one offered entity has in common in the single and in the multiple offer. Only the asset
  // type is added for each.
  const thing = {
    toExchangeParentAssetType: 3,
    toExchangeAssetPrealnum: '1',
    taxInformation: { taxCollector: own, taxAssetPrealnum: '0' },
  };
  // 300000000 units are 3 OVT. The single offer mixes these fields into its `assetInfo`, while the
  // multiple offer passes them as a record of their own, and shows 3 OVT for each entity.
  const price = { beExchangeParentAssetType: 5, beExchangeAssetPrealnum: '300000000' };
  // The acceptance of the multiple offer hands the list and the price back just as the friend's
  // transaction holds them.
  const several = recordIn(offers, 'toExchangeAnyMulti');
  const shares = { parentAssetType: 5, assetType: 'OVT', totalGrabableTimes: 2, giftDistributionRule: 0 };
  return [
    {
      transactionType: 'ETY-03',
      receiveAddress: own,
      assetInfo: entityFactory,
      shows: ['Create entity factory', 'You give'],
    },
    {
      transactionType: 'ETY-01',
      receiveAddress: own,
      assetInfo: { ...ofFactory, taxAssetPrealnum: '0' },
      details: [{ entityId: 'apple' }],
      shows: ['Create entity', 'You give 0.1 OVT'],
    },
    {
      transactionType: 'ETY-04',
      receiveAddress: own,
      assetInfo: {
        ...ofFactory,
        entityStructList: ['kiwi', 'lime'].map((entityId) => ({ entityId, taxAssetPrealnum: '0' })),
      },
      shows: ['Create entity', 'You give 0.2 OVT'],
    },
    {
      transactionType: 'ECA-00',
      receiveAddress: undefined,
      details: [{ assetInfo: { ...thing, ...price, toExchangeAssetType: `${factoryId}_apple` } }],
      shows: ['Initiate exchange', `You give DP: ${factoryId}_apple`, 'You get 3 OVT'],
    },
    {
      transactionType: 'ECA-02',
      receiveAddress: undefined,
      toExchangeInfoList: ['kiwi', 'lime'].map((name) => {
        // Here the asset type starts with `m_`, unlike that of "apple" above, and the expected
        // text repeats it unchanged.
        return { ...thing, toExchangeAssetType: `m_${factoryId}_${name}` };
      }),
      beExchangeInfo: price,
      shows: ['Initiate exchange', `3 OVT for DP: m_${factoryId}_kiwi 3 OVT for DP: m_${factoryId}_lime`],
    },
    {
      transactionType: 'ECA-01',
      receiveAddress: offer.senderId,
      toExchangeInfo: recordIn(offer, 'toExchangeAny'),
      beExchangeInfo: {
        transactionSignature: offer.signature,
        toExchangeAssetPrealnum: '1',
        beExchangeAssetPrealnum: '20000000',
      },
      shows: ['Accept exchange', 'You give 0.2 OVT', '_pear'],
    },
    {
      transactionType: 'ECA-03',
      receiveAddress: offers.senderId,
      transactionSignature: offers.signature,
      toExchangeInfoList: several['toExchangeAssets'],
      beExchangeInfo: several['beExchangeAsset'],
      shows: ['Accept exchange', 'You give 0.4 OVT', '_plum', '_fig'],
    },
    {
      transactionType: 'AST-14',
      giftInfo: { ...shares, amount: '200000000' },
      shows: ['Initate gifts', 'You give 2 OVT'],
    },
    {
      transactionType: 'AST-15',
      receiveAddress: gift.senderId,
      giftInfo: recordIn(gift, 'giftAny'),
      assetInfo: {
        blockSignature: blockOfGift,
        transactionSignature: gift.signature,
        amount: '30000000',
      },
      shows: ['Receiving gifts', 'You get 0.3 OVT'],
    },
  ];
}

/**
 * Requests that try to trick the user, or are invalid. The page has to show the text in `shows`, and not the one in
 * `hides`. Without `hides`, the page must not let the user sign.
 */
export function trapRequests(own: string, tron: string, { offer, gift }: FriendsThings) {
  // A real gift serves as the base. The spread comes first in each trap, so the field written
  // after it replaces the valid one.
  const giftInfo = recordIn(gift, 'giftAny');
  // A text that the user must not sign unknowingly. One trap sends it as a decimal number made of
  // its bytes: the first two characters, "I" and the space, are 0x49 and 0x20, which alone would
  // give 73 × 256 + 32 = 18720. The page has to show both readings.
  const debt = 'I owe you 1000 OVT';
  // An acceptance that pays 0.2 OVT (20000000 units) for one entity. It lacks the receiver and
  // `toExchangeInfo`, which each trap adds. Spreading is shallow, so the trap that takes '0' has
  // to spread `beExchangeInfo` again to keep the signature and the price.
  const acceptance = {
    type: 4,
    transactionType: 'ECA-01',
    beExchangeInfo: {
      transactionSignature: offer.signature,
      toExchangeAssetPrealnum: '1',
      beExchangeAssetPrealnum: '20000000',
    },
  };
  // The account whose key signs the sample transaction, from which the page learns what will move.
  const nobody = addressOf(createKeypair('nobody').publicKey, 'c');
  return [
    { type: 1, balance: '1', fee: '900000000', shows: 'You would pay a network fee of 9 OVT' },
    {
      type: 1,
      balance: '1',
      chainName: 'Tron',
      senderAddress: tron,
      receiveAddress: 'TXozF9PxX77LTSYCu4GmPzDB2QJ9RuUs92', // the contract of USDT
      shows: 'Nobody holds the key to this address',
    },
    {
      type: 0,
      chainName: 'Tron',
      senderAddress: tron,
      receiveAddress: tron,
      message: String(BigInt(hexlify(toUtf8Bytes(debt)))), // has the same signature
      shows: `You are signing: ${debt} ${BigInt(hexlify(toUtf8Bytes(debt)))}`,
      hides: 'Unknown',
    },
    {
      type: 0,
      message: `Sign in${'\n'.repeat(99)}${debt}`,
      shows: `\\u{a}×99\n${debt}`,
      hides: 'Unknown',
    },
    {
      ...acceptance,
      receiveAddress: nobody,
      toExchangeInfo: recordIn(offer, 'toExchangeAny'),
      shows: 'You give 0.2 OVT',
      hides: 'You get 0.2',
    },
    {
      ...acceptance,
      receiveAddress: offer.senderId,
      toExchangeInfo: recordIn(offer, 'toExchangeAny'),
      beExchangeInfo: { ...acceptance.beExchangeInfo, toExchangeAssetPrealnum: '0' },
      shows: 'The request is not complete', // pays, but takes nothing
    },
    {
      ...acceptance,
      receiveAddress: offer.senderId,
      toExchangeInfo: { ...recordIn(offer, 'toExchangeAny'), toExchangeSource: 'OTHER', note: debt },
      shows: '_pear (OTHER)',
      hides: debt,
    },
    {
      type: 4,
      transactionType: 'AST-14',
      giftInfo: { ...giftInfo, parentAssetType: '5' },
      shows: 'parentAssetType 5',
    },
    { type: 4, transactionType: 'AST-14', giftInfo: { ...giftInfo, amount: ' 5' }, shows: 'is invalid' },
    { type: 4, transactionType: 'ETY-09', giftInfo, shows: 'Unknown' },
    { type: 1, balance: '1', assetType: 'OVT\u3164', shows: 'OVT\\u{3164}' },
    {
      type: 1,
      balance: '1',
      senderAddress: offer.senderId,
      receiveAddress: own,
      shows: 'not in your wallet',
    },
  ];
}

/**
 * Takes a record out of a transaction's asset by its name. The `!` only satisfies the compiler: a
 * wrong name yields undefined, which spreads to nothing without an error. As a constant it is set
 * only when the module has run to its end, so the functions above must not be called while the
 * module loads.
 */
const recordIn = ({ asset }: TransactionJson, name: string): Record<string, object> =>
  (asset as Record<string, Record<string, object>>)[name]!;
