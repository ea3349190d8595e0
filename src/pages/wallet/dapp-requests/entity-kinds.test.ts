/*
 * Runs requests of other apps through the whole chain of steps: entityKindOf turns each into
 * transactions, priceStep and signStep price and sign them, and movementsOf reads back what the
 * sender gives and gets. The expected texts are what listText and priceText make of these
 * movements. The constants at the top are parts of requests that the cases combine by spreading,
 * where a later part overrides an earlier one. A separate test checks how visibleText spells out
 * hidden signs and breaks up long texts.
 */
import '@angular/localize/init';
import { readFile } from 'node:fs/promises';
import { expect, it } from 'vitest';
import { ChainServiceLoader } from '#chains/chain-service-loader';
import { GENESIS_READER } from '#chains/internal/internal-chain-service';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';
import { rootInjector } from '#wallet/testing/root-injector';
import { listText, priceText, type Amount, type PricedItem } from './amounts';
import { entityKindOf, priceStep, signStep } from './entity-kinds';
import { movementsOf } from './movements';
import { visibleText } from './outside-text';
import type { SignatureRequest } from './signature-request';

/**
 * The path has to begin with a slash, because it is appended directly to "src".
 */
const readGenesis = async (path: string) => JSON.parse(await readFile(`src${path}`, 'utf8'));
/**
 * Gives the same height and timestamp for any path, so the results do not depend on a real node.
 */
const server = { APP_URL: (path: string) => path, get: async () => ({ height: 100, timestamp: 50_000 }) };
const service = rootInjector(
  { provide: Environment, useValue: new AppEnvironment('test') },
  { provide: WalletFetchService, useValue: server },
  { provide: GENESIS_READER, useValue: readGenesis },
)
  .get(ChainServiceLoader)
  .get(CHAIN_NAME.Virelle);
/**
 * Needs the loaded service, because the address is derived by the chain's own rules from 32 bytes
 * in hex.
 */
const friend = await service.getAddressByPublicKeyString('12'.repeat(32));
/**
 * Marks the offered assets as those of this chain. With another source, the amounts get that
 * source in brackets, as in the case with "OTHER".
 */
const own = { toExchangeChainName: 'virelle', toExchangeSource: service.config.magic };

const transactionSignature = 'ab'.repeat(64);
/**
 * One unit of the offered asset costs two of the wanted one. For 900000000 units of GOLD that
 * makes 900000000 × 2 / 1 = 1800000000, shown as 18 SILVER.
 */
const ratio = { assetExchangeWeightRatio: { toExchangeAssetWeight: '1', beExchangeAssetWeight: '2' } };
/**
 * Amounts are whole numbers in the smallest unit, with 8 decimals here: 900000000 is shown as 9.
 */
const gold = {
  toExchangeParentAssetType: 5,
  toExchangeAssetType: 'GOLD',
  toExchangeAssetPrealnum: '900000000',
};
const dapp = { toExchangeParentAssetType: 1, toExchangeAssetPrealnum: '1' };
const silver = { beExchangeParentAssetType: 5, beExchangeAssetType: 'SILVER' };
/**
 * Takes only a part of the 9 GOLD on offer. The 8 SILVER given for 4 GOLD keep to the ratio of one
 * to two.
 */
const taken = {
  transactionSignature,
  toExchangeAssetPrealnum: '400000000',
  beExchangeAssetPrealnum: '800000000',
};
const gift = {
  parentAssetType: 5,
  assetType: 'GOLD',
  amount: '900000000',
  totalGrabableTimes: 2,
  giftDistributionRule: 0,
};
/**
 * Creating one entity takes the frozen and the purchase amount together: 5 + 7 = 12 units, shown
 * as 0.00000012. A batch of two takes 24.
 */
const entityFactory = {
  factoryId: 'forge',
  entityPrealnum: '1000',
  entityFrozenAssetPrealnum: '5',
  purchaseAssetPrealnum: '7',
};
const ofFactory = { entityFactoryPossessor: friend, entityFactory, taxAssetPrealnum: '0' };

/**
 * The sender address only fills the record: the steps do not pass it on, and movementsOf takes the
 * sender from the signed transaction.
 */
const request = (members: Partial<SignatureRequest>): SignatureRequest => {
  return { type: 4, chainName: 'Virelle', senderAddress: friend, receiveAddress: friend, ...members };
};

// Each case has the transaction type, the members of the request and the expected texts. An
// omitted gives or gets demands an empty text, but omitted ids are not checked at all.
it.each<[string, Partial<SignatureRequest>, { gives?: string; gets?: string; ids?: string[] }]>([
  [
    'ECA-00',
    {
      details: [
        { assetInfo: { ...gold, ...silver, ...ratio } },
        { assetInfo: { ...gold, ...silver, ...ratio, toExchangeAssetPrealnum: '100000000' } },
      ],
    },
    // Others may accept only one of the offers, so their prices are not added up.
    { gives: '10 GOLD', gets: '18 SILVER for 9 GOLD\n2 SILVER for 1 GOLD' },
  ],
  [
    'ECA-00',
    {
      details: [
        {
          assetInfo: {
            ...gold,
            beExchangeParentAssetType: 1,
            beExchangeAssetType: '5000VRLX',
            beExchangeAssetPrealnum: '1',
          },
        },
      ],
    },
    { gives: '9 GOLD', gets: 'DApp: 5000VRLX for 9 GOLD' },
  ],
  [
    'ECA-01',
    // An accepting transaction contains the assets of the offer, whatever the request says about them.
    {
      beExchangeInfo: { ...taken, beExchangeAssetType: 'TIN', toExchangeAssetType: 'RUBY' },
      toExchangeInfo: { ...own, ...gold, ...silver, ...ratio },
    },
    { gives: '8 SILVER', gets: '4 GOLD' },
  ],
  [
    'ECA-01',
    {
      beExchangeInfo: taken,
      toExchangeInfo: { ...own, toExchangeSource: 'OTHER', ...gold, ...silver, ...ratio },
    },
    { gives: '8 SILVER', gets: '4 GOLD (OTHER)' },
  ],
  [
    'ECA-02',
    {
      toExchangeInfoList: [
        { ...gold, ...ratio },
        { ...dapp, toExchangeAssetType: 'ABCDEFG8' },
      ],
      beExchangeInfo: { ...silver, beExchangeAssetPrealnum: '500000000000' },
    },
    // The price is that of the holding: for the asset, the exchange rate counts.
    { gives: '9 GOLD\nDApp: ABCDEFG8', gets: '18 SILVER for 9 GOLD\n5,000 SILVER for DApp: ABCDEFG8' },
  ],
  [
    'ECA-02',
    {
      toExchangeInfoList: ['TIN', 'ZINC', 'VRLX'].map((toExchangeAssetType) => ({
        ...gold,
        toExchangeAssetType,
        ...ratio,
      })),
      beExchangeInfo: silver,
    },
    // Worthless assets could push the coins of the chain out of sight.
    {
      gives: '9 VRLX\n9 TIN\n9 ZINC',
      gets: '18 SILVER for 9 VRLX\n18 SILVER for 9 TIN\n18 SILVER for 9 ZINC',
    },
  ],
  [
    'ECA-02',
    {
      toExchangeInfoList: ['VRLX', 'GOLD'].map((toExchangeAssetType) => ({ ...gold, toExchangeAssetType })),
      beExchangeInfo: {
        beExchangeParentAssetType: 1,
        beExchangeAssetType: 'ABCDEFG8',
        beExchangeAssetPrealnum: '1',
      },
    },
    // Nodes let somebody take the whole list for the one DApp.
    { gives: '9 VRLX\n9 GOLD', gets: 'DApp: ABCDEFG8' },
  ],
  [
    'ECA-03',
    {
      transactionSignature,
      toExchangeInfoList: [
        { ...own, ...gold, ...ratio },
        { ...own, ...gold, toExchangeAssetType: 'RUBY', ...ratio },
      ],
      beExchangeInfo: { ...silver, beExchangeAssetPrealnum: '1800000000' },
    },
    // The price applies to each item.
    { gives: '36 SILVER', gets: '9 GOLD\n9 RUBY' },
  ],
  [
    'ETY-01',
    { assetInfo: ofFactory, details: [{ entityId: 'one' }] },
    { gives: '0.00000012 VRLX', ids: ['forge_one'] },
  ],
  [
    'ETY-04',
    {
      assetInfo: {
        ...ofFactory,
        entityStructList: ['one', 'm_forge_two'].map((entityId) => ({ entityId, taxAssetPrealnum: '0' })),
      },
    },
    { gives: '0.00000024 VRLX', ids: ['m_forge_one', 'm_forge_two'] },
  ],
  ['ETY-03', { assetInfo: entityFactory }, { gives: '10 VRLX' }],
  ['AST-14', { giftInfo: gift }, { gives: '9 GOLD' }],
  [
    'AST-14',
    {
      giftInfo: {
        ...gift,
        parentAssetType: 3,
        assetType: 'forge_one',
        amount: '1',
        totalGrabableTimes: 1,
        taxInformation: { taxCollector: friend, taxAssetPrealnum: '700000000' },
      },
    },
    { gives: '7 VRLX\nDP: forge_one' },
  ],
  [
    'AST-15',
    {
      giftInfo: gift,
      assetInfo: { blockSignature: transactionSignature, transactionSignature, amount: '400000000' },
    },
    { gets: '4 GOLD' },
  ],
])(
  'a request of the type %s becomes such a transaction, and shows what moves',
  async (code, members, expected) => {
    // Members of a case come last, so they could replace the defaults of the request as well.
    const asked = request({ transactionType: code, ...members });
    const gives: Amount[] = [];
    const gets: Amount[] = [];
    const offers: PricedItem[] = [];
    // One request can become several transactions. Their movements are collected over all steps
    // before they are compared, which is why offers of 9 and 1 GOLD show up as 10 GOLD.
    for (const step of entityKindOf(asked)!.steps(asked)) {
      const fee = await priceStep(service, step);
      const signed = await signStep(service, step, { mainSecret: 'a secret', fee });
      // The signed type has a longer name that ends with the code, so only the end is compared.
      // The fee has to be exactly the one that priceStep returned.
      expect(signed).toMatchObject({ type: expect.stringMatching(`${code}$`), fee });
      // Searches the JSON text, so the ids are found at any depth. The pattern also matches
      // underscores, but would cut an id at any other sign.
      const ids = JSON.stringify(signed).match(/(?<="entityId":")\w+/g);
      if (expected.ids) expect(ids).toEqual(expected.ids);
      const moved = await movementsOf(service, signed);
      gives.push(...moved.gives);
      gets.push(...moved.gets);
      offers.push(...moved.offers);
    }
    // The two texts are joined without a separator. This works because no case has both plain gets
    // and offers with prices.
    const shown = [listText(gives, 'Virelle'), listText(gets, 'Virelle') + priceText(offers, 'Virelle')];
    expect(shown).toEqual([expected.gives ?? '', expected.gets ?? '']);
  },
);

it('shows what the texts of other apps could hide', () => {
  // Direction marks, control signs and tag characters are spelled out. Line breaks, tabs, accents
  // and the joiner inside the emoji have to survive.
  expect(visibleText('pay \u202e001\u202c\u0000\n\tcafé 👩‍🚀 \u{e0041}')).toBe(
    'pay \\u{202e}001\\u{202c}\\u{0}\n\tcafé 👩‍🚀 \\u{e0041}',
  );
  // Three line breaks in a row are still left alone, while the blank-looking letter at the end is
  // spelled out.
  expect(visibleText('Sign in\n\n\n  here\u3164')).toBe('Sign in\n\n\n  here\\u{3164}');
  // Long gaps could push the rest out of sight.
  expect(visibleText(`Sign in${'\n'.repeat(9)}I owe`)).toBe('Sign in\n\\u{a}×9\nI owe');
  // A gap of mixed blanks counts as one gap, and lists each kind with its number.
  expect(visibleText(`Sign in \n${'\u3000'.repeat(99)}I owe`)).toBe(
    'Sign in\n\\u{20}×1 \\u{a}×1 \\u{3000}×99\nI owe',
  );
  // Piled marks and long lines could cover other texts, or keep the phone busy.
  expect(visibleText(`o\u0308${'\u0301'.repeat(99)}\u{1e8d0}`)).toBe('o\\u{308}×1 \\u{301}×99 \\u{1e8d0}×1');
  // A run of 1,500 letters without a blank is broken after 1,000, which leaves 500 for the second
  // line.
  expect(visibleText('א'.repeat(1_500))).toBe(`${'א'.repeat(1_000)}\n${'א'.repeat(500)}`);
});
