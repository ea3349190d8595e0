/*
 * Checks how transaction codes become type names for users, and how a transaction's effect on one
 * address is put into words. The first tests look codes up in the tables of two chains, where the
 * same code can stand for different types. The others pass handwritten or generated transactions
 * to `describeTransactionAmountChange` and compare its text with the expected gains and costs. The
 * last test reads the kind of asset straight from the record.
 */
import '@angular/localize/init';
import { expect, test } from 'vitest';
import type { TransactionJson } from '#chain-core/model/transactions/transaction';
import { goodTransactions } from '#chain-core/transactions/testing/good-records';
import { coins, entity, exchange, untaxed } from '#chain-core/transactions/testing/sample-exchanges';
import { create, eventsOf, senderId, tax } from '#chain-core/transactions/testing/sample-transactions';
import { describeTransactionAmountChange } from './amount-changes';
import {
  BASE_TRANSACTION_TYPE,
  getParentAssetType,
  getTransactionTypeNameInfo,
  PARENT_ASSET_TYPE,
  RAVELIN_TRANSACTION_TYPE,
} from './transaction-type-names';

test('the same code can have another meaning on another chain', () => {
  const names = ['Caltris', 'Ravelin'].map((chain) =>
    ['AST-02', 'ECA-00'].map((code) => getTransactionTypeNameInfo(chain, code).typeName),
  );
  // `typeName` is the table's key as it is spelt there. Only the lookup of the display name
  // replaces 'DESTORY' with 'DESTROY'.
  expect(names).toEqual([
    ['DESTORY_ASSET', 'TO_EXCHANGE_ANY'],
    ['TRANSFER_ASSET', undefined],
  ]);
  const { ENTITY, ASSETS } = PARENT_ASSET_TYPE;
  // The suffix needs both an entity as parent type and a transaction type listed in
  // `parentAssetTypes`. 'AST-02' is a plain asset transfer on this chain and isn't listed, so it
  // stays 'Transfer' even with `ENTITY`. 'AST-99' is in no row of the table and gets no name.
  const texts = [['ANY-01', ENTITY], ['ANY-01', ASSETS], ['AST-02', ENTITY], ['AST-99']] as const;
  expect(texts.map(([code, parent]) => getTransactionTypeNameInfo('Ravelin', code, parent).i18n)).toEqual([
    'Gift - DP',
    'Gift',
    'Transfer',
    undefined,
  ]);
});

// The lookup casts a table's key to the type of the display names, so the compiler can't notice a
// key that has no name. This test does.
test('every type of both tables has a name for users', () => {
  const nameless = [
    ...Object.values(BASE_TRANSACTION_TYPE).map((code) => getTransactionTypeNameInfo('Caltris', code)),
    ...Object.values(RAVELIN_TRANSACTION_TYPE).map((code) => getTransactionTypeNameInfo('Ravelin', code)),
  ].filter(({ i18n }) => !i18n);
  expect(nameless).toEqual([]);
});

/**
 * Long enough to be shortened in the text, which keeps the first ten and the last eight
 * characters.
 */
const entityId = 'ravelin_0123456789abcdef';
const offer = { toExchangeParentAssetType: PARENT_ASSET_TYPE.ENTITY, toExchangeAssetType: entityId };

// Amounts are whole numbers with eight decimals: '150000000' is shown as 1.5, and the fee of
// '10000' as 0.0001. In these cases the fee appears only where the sender neither gives nor gets
// anything else. The case 'ANY-02' takes 3 from a gift of 9, and only the 3 may be shown.
test.each<[code: string, asset: object, sender: string, recipient: string]>([
  ['AST-02', { transferAsset: { assetType: 'RVLN', amount: '150000000' } }, '- 1.5 RVLN', '+ 1.5 RVLN'],
  [
    'AST-02',
    { transferAsset: { assetType: 'RVLN', amount: '150000000', sourceChainMagic: 'OTHER' } },
    '- 1.5 RVLN (OTHER)',
    '+ 1.5 RVLN (OTHER)',
  ],
  // Another chain can call its main asset RVLN, too.
  [
    'AST-09',
    {
      immigrateAsset: {
        migrateCertificate: JSON.stringify({ body: { assetId: '1/5/RVLN', assetPrealnum: '150000000' } }),
      },
    },
    '- 0.0001 RVLN',
    '+ 1.5 RVLN (OTHER)',
  ],
  ['BSE-01', { signature: { publicKey: 'ab' } }, '- 0.0001 RVLN', ''],
  [
    'ANY-02',
    {
      grabAny: {
        amount: '300000000',
        giftAny: { parentAssetType: PARENT_ASSET_TYPE.ASSETS, assetType: 'ZUSK', amount: '900000000' },
      },
    },
    '+ 3 ZUSK',
    '',
  ],
  // The receiver gets the amount with the last signature. If two are needed, the record doesn't tell which one this is.
  ...[1, 2].map((numberOfSignFor): [string, object, string, string] => [
    'AST-07',
    {
      signForAsset: {
        trustRecipientId: 'bR',
        trustAsset: { assetType: 'ZUSK', amount: '300000000', numberOfSignFor },
      },
    },
    '- 0.0001 RVLN',
    numberOfSignFor === 1 ? '+ 3 ZUSK' : '',
  ]),
  [
    'ANY-04',
    {
      beExchangeAny: {
        toExchangeAssetPrealnum: '1',
        beExchangeAssetPrealnum: '200000000',
        exchangeAny: {
          ...offer,
          toExchangeAssetPrealnum: '1',
          beExchangeAssetType: 'ZUSK',
          beExchangeParentAssetType: PARENT_ASSET_TYPE.ASSETS,
        },
      },
    },
    'DP: + ravelin_01...89abcdef, - 2 ZUSK',
    '+ 2 ZUSK',
  ],
  // The second holding is a DApp that is called like an amount.
  [
    'ANY-06',
    {
      beExchangeAnyMulti: {
        toExchangeAssets: [
          { ...offer, toExchangeAssetPrealnum: '1' },
          {
            toExchangeParentAssetType: PARENT_ASSET_TYPE.DAPP,
            toExchangeAssetType: '5000RVLN',
            toExchangeAssetPrealnum: '1',
          },
        ],
        beExchangeAsset: {
          beExchangeParentAssetType: PARENT_ASSET_TYPE.ASSETS,
          beExchangeAssetType: 'ZUSK',
          beExchangeAssetPrealnum: '100000000',
        },
      },
    },
    'DP: + ravelin_01...89abcdef, DApp: + 5000RVLN, - 2 ZUSK',
    '+ 2 ZUSK',
  ],
])('describes what %s changes for the sender and the recipient', (code, asset, sender, recipient) => {
  const transaction = {
    type: `RVLN-RAVELIN-${code}`,
    senderId: 'bS',
    recipientId: 'bR',
    fee: '10000',
    fromMagic: 'OTHER',
    toMagic: 'RVDEH',
    asset,
  } as TransactionJson;
  // Both texts come from the same transaction, and only the address from whose side it is seen
  // differs.
  const changeOf = (address: string) =>
    describeTransactionAmountChange(transaction, 8, { address, chainName: 'Ravelin' }, true).detection;
  expect([changeOf('bS'), changeOf('bR')]).toEqual([sender, recipient]);
});

// The two names in a row belong together: the chain's name decides which code table is used to
// read the generated transactions.
test.each([
  ['general', 'Caltris'],
  ['homeChain', 'Ravelin'],
] as const)(
  'on a %s chain, the history shows everything that a transaction takes',
  async (chain, chainName) => {
    const good = await goodTransactions(chain);
    const item = { parentAssetType: PARENT_ASSET_TYPE.ENTITY, assetType: entity.id, taxInformation: tax };
    // Adds cases with a taxed entity: transfers and gifts get it in place of their own item, and
    // each kind of exchange is built twice, with the entity once on either side. Other types add
    // nothing.
    const taxed = good.flatMap(([key, record, changes]): typeof good =>
      key === 'TRANSFER_ANY' || key === 'GIFT_ANY'
        ? [[key, { ...record, ...item, amount: '1' }, changes]]
        : key.includes('EXCHANGE_ANY')
          ? [
              exchange(key as 'TO_EXCHANGE_ANY', [entity, untaxed], coins, {}, { chain }),
              exchange(key as 'TO_EXCHANGE_ANY', coins, entity, {}, { chain }),
            ]
          : [],
    );
    for (const args of [...good, ...taxed]) {
      // An event that begins with "asset sender -5 ABC" yields "5 ABC". Events of other kinds,
      // gains and amounts of zero don't match and drop out. The first match is left out of the
      // comparison.
      const [, ...taken] = (await eventsOf(...args)).flatMap(
        (event) =>
          /^(?:fee|asset|frozenAsset) sender -([1-9]\d*) (\w+)/.exec(event)?.slice(1).join(' ') ?? [],
      );
      const { transaction } = await create(...args);
      const context = { address: senderId, chainName };
      // With zero decimals, the text has the same whole numbers as the events, so they can be
      // compared as strings.
      const { detection } = describeTransactionAmountChange(transaction.toJSON(), 0, context);
      // The text may also list gains, so it only has to contain each cost. The type's key is shown
      // if this fails.
      for (const amount of taken) expect(detection, args[0]).toContain(`- ${amount}`);
    }
  },
);

test('taking back an own offer costs nothing', async () => {
  // The offer's owner is also the one who accepts it, so the coins would go from the sender to the
  // sender. The exact comparison below allows neither them nor a fee in the text.
  const own = { recipientId: senderId };
  const { transaction } = await create(...exchange('BE_EXCHANGE_SPECIAL_ASSET', entity, coins, {}, own));
  const context = { address: senderId, chainName: 'Caltris' };
  expect(describeTransactionAmountChange(transaction.toJSON(), 0, context).detection).toBe('DP: + forge_one');
});

test('finds the kind of asset that an exchange gives in return', () => {
  const beExchangeAny = { exchangeAny: { ...offer, beExchangeParentAssetType: PARENT_ASSET_TYPE.ENTITY } };
  const transaction = { type: 'CLQ-CALTRIS-ECA-01', asset: { beExchangeAny } } as TransactionJson;
  expect(getParentAssetType(transaction, 'Caltris')).toBe(PARENT_ASSET_TYPE.ENTITY);
  // The type alone decides whether the record is read. With a type that has no reader, the same
  // asset gives undefined.
  expect(getParentAssetType({ ...transaction, type: 'CLQ-CALTRIS-AST-01' }, 'Caltris')).toBeUndefined();
});
