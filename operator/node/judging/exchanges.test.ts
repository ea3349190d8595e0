import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import { createKeypair } from '#chain-core/model/accounts/account-keys';
import { proveCipherSecret } from '#chain-core/transactions/cipher-proofs';
import { Story, type Step } from './story';

const elections = ['general', 'dunmore'] as const;
const withCertificates = ['general', 'homeChain'] as const;

/** Gives Alice gold, a DApp, two names and, where they exist, a certificate. */
function belongings({ chain: { source } }: Story): readonly Step[] {
  const { sourceChainName: chainName } = source;
  return [
    {
      key: 'ISSUE_ASSET',
      by: 'frank',
      to: 'alice',
      record: { ...source, assetType: 'GOLD', expectedIssuedAssets: '1000' },
    },
    { key: 'DAPP', by: 'bob', to: 'alice', record: { ...source, dappid: 'ABCDEFG8', type: 1 } },
    {
      key: 'ISSUE_CERTIFICATE',
      by: 'bob',
      to: 'alice',
      only: withCertificates,
      record: { ...source, certificateId: 'diploma', type: 2 },
    },
    ...['shop', 'inn'].map((name): Step => ({
      key: 'LOCATION_NAME',
      by: 'bob',
      to: 'alice',
      as: name,
      record: { ...source, name: `${name}.${chainName}`, operationType: 0 },
    })),
  ];
}

const publicKeyOf = (secret: string) => bytesToHex(createKeypair(secret).publicKey);

/** The proof that Bob needs to accept an offer with cipher keys. */
const proofBy =
  (secret: string, offer = 'TO_EXCHANGE_ANY_MULTI') =>
  ({ address, signature }: Story) => {
    const transactionSignatureBuffer = hexToBytes(signature(offer));
    const proof = proveCipherSecret(secret, { transactionSignatureBuffer, senderId: address('bob') });
    return { ciphertextSignature: { publicKey: publicKeyOf(secret), signature: bytesToHex(proof) } };
  };

/** An account that accepts an offer pays at least the rounded price, and gets no more than the offer still has. */
function exchanges({ address, chain, generation }: Story): readonly Step[] {
  const { sourceChainName: chainName, sourceChainMagic: magic } = chain.source;
  const { assetType: coin } = chain.node.config;
  const to = { toExchangeSource: magic, toExchangeChainName: chainName };
  const be = { beExchangeSource: magic, beExchangeChainName: chainName };
  const sides = { cipherPublicKeys: [], ...to, ...be };
  const poor = { amount: '1001', refusal: 'frozenAsset: -1001' };
  const gold = { toExchangeParentAssetType: 5, toExchangeAssetType: 'GOLD', toExchangeAssetPrealnum: '100' };
  const coins = { beExchangeParentAssetType: 5, beExchangeAssetType: coin };
  const dapp = {
    toExchangeParentAssetType: 1,
    toExchangeAssetType: 'ABCDEFG8',
    toExchangeAssetPrealnum: '1',
  };
  const diploma = {
    toExchangeParentAssetType: 6,
    toExchangeAssetType: 'diploma',
    toExchangeAssetPrealnum: '1',
  };
  const name = (id: string) => ({
    toExchangeParentAssetType: 2,
    toExchangeAssetType: `${id}.${chainName}`,
    toExchangeAssetPrealnum: '1',
  });
  const weights = { toExchangeAssetWeight: '2', beExchangeAssetWeight: '3' };
  const ratio = { assetExchangeWeightRatio: weights };
  const toCarol = { recipientId: address('carol') };
  return [
    {
      key: 'TO_EXCHANGE_ASSET',
      by: 'alice',
      record: {
        ...sides,
        toExchangeAsset: 'GOLD',
        beExchangeAsset: coin,
        toExchangeNumber: '100',
        exchangeRate: { prevWeight: '2', nextWeight: '3' },
      },
      wrong: [
        [{ toExchangeNumber: poor.amount }, poor.refusal],
        [{ beExchangeAsset: 'BRASS' }, 'not exist'],
      ],
    },
    {
      key: 'BE_EXCHANGE_ASSET',
      by: 'bob',
      to: 'alice',
      record: ({ copy, signature }) => ({
        transactionSignature: signature('TO_EXCHANGE_ASSET'),
        toExchangeNumber: '5',
        beExchangeNumber: '8',
        exchangeAsset: copy('TO_EXCHANGE_ASSET'),
      }),
      wrong: [
        [{ beExchangeNumber: '7' }, 'should greater than or equals to 8', {}, withCertificates],
        [{ exchangeAsset: { exchangeRate: { prevWeight: '3' } } }, 'not match'],
        [{ exchangeAsset: { toExchangeNumber: '200' } }, 'not match'],
        [{ transactionSignature: '0a'.repeat(64) }, 'not exist or expired'],
        [{}, `recipientId ${address('carol')} in BeExchangeAssetTransaction`, toCarol],
        [{}, 'BeExchangeAssetTransaction recipientId', toCarol, ['dunmore']],
      ],
    },
    {
      key: 'BE_EXCHANGE_ASSET',
      by: 'alice',
      to: 'alice',
      as: 'taken back',
      record: ({ copy, signature }) => ({
        transactionSignature: signature('TO_EXCHANGE_ASSET'),
        toExchangeNumber: '95',
        beExchangeNumber: '0',
        exchangeAsset: copy('TO_EXCHANGE_ASSET'),
      }),
      wrong: [[{ toExchangeNumber: '96' }, 'No enough asset to unfrozen']],
      again: 'No enough asset to unfrozen',
    },

    {
      key: 'TO_EXCHANGE_SPECIAL_ASSET',
      by: 'alice',
      only: elections,
      record: {
        ...sides,
        cipherPublicKeys: [publicKeyOf('open sesame'), publicKeyOf('open sesame')],
        toExchangeAsset: 'ABCDEFG8',
        beExchangeAsset: coin,
        exchangeNumber: '70',
        exchangeAssetType: 0,
        exchangeDirection: 0,
      },
      changes: { rangeType: 2, range: ['ABCDEFG8'] },
      again: 'already frozen',
    },
    {
      key: 'BE_EXCHANGE_SPECIAL_ASSET',
      by: 'bob',
      to: 'alice',
      only: elections,
      record: (story) => ({
        ...proofBy('open sesame', 'TO_EXCHANGE_SPECIAL_ASSET')(story),
        transactionSignature: story.signature('TO_EXCHANGE_SPECIAL_ASSET'),
        exchangeSpecialAsset: story.copy('TO_EXCHANGE_SPECIAL_ASSET'),
      }),
      changes: { dappid: 'ABCDEFG8' },
      wrong: [
        [
          (story) => ({
            ...proofBy('a guess', 'TO_EXCHANGE_SPECIAL_ASSET')(story),
            exchangeSpecialAsset: { cipherPublicKeys: ['open sesame', 'a guess'].map(publicKeyOf) },
          }),
          'not match',
        ],
        [{ exchangeSpecialAsset: { exchangeNumber: '1' } }, 'not match'],
        [{}, 'should be teExchangeSpecialAssetTransaction.range', { dappid: undefined }],
      ],
      again: 'Can not secondary exchange special asset',
    },
    {
      key: 'TRANSFER_ANY',
      by: 'bob',
      to: 'alice',
      only: elections,
      record: { ...chain.source, parentAssetType: 1, assetType: 'ABCDEFG8', amount: '1' },
    },

    {
      key: 'TO_EXCHANGE_ANY',
      by: 'alice',
      as: 'gold',
      record: { ...sides, ...gold, ...coins, ...ratio },
      wrong: [[{ toExchangeAssetPrealnum: poor.amount }, poor.refusal]],
    },
    {
      key: 'BE_EXCHANGE_ANY',
      by: 'bob',
      to: 'alice',
      as: 'gold bought',
      record: ({ copy, signature }) => ({
        transactionSignature: signature('gold'),
        toExchangeAssetPrealnum: '5',
        beExchangeAssetPrealnum: '8',
        exchangeAny: copy('gold'),
      }),
      wrong: [
        [{ beExchangeAssetPrealnum: '7' }, 'should greater than or equals to 8'],
        [{ exchangeAny: { assetExchangeWeightRatio: { toExchangeAssetWeight: '9' } } }, 'not match'],
        [{ exchangeAny: { toExchangeAssetPrealnum: '200' } }, 'not match'],
      ],
    },
    {
      key: 'TO_EXCHANGE_ANY',
      by: 'alice',
      as: 'dapp',
      record: { ...sides, ...dapp, ...coins, beExchangeAssetPrealnum: '70' },
      again: 'already frozen',
    },
    {
      key: 'BE_EXCHANGE_ANY',
      by: 'bob',
      to: 'alice',
      as: 'dapp bought',
      record: ({ copy, signature }) => ({
        transactionSignature: signature('dapp'),
        toExchangeAssetPrealnum: '1',
        beExchangeAssetPrealnum: '70',
        exchangeAny: copy('dapp'),
      }),
      wrong: [
        [{ beExchangeAssetPrealnum: '69' }, 'should greater than or equals to 70'],
        [{ exchangeAny: { beExchangeAssetPrealnum: '1' }, beExchangeAssetPrealnum: '1' }, 'not match'],
      ],
      again: 'not frozen',
    },

    {
      key: 'TO_EXCHANGE_ANY_MULTI',
      by: 'alice',
      record: {
        cipherPublicKeys: [publicKeyOf('open sesame')],
        toExchangeAssets: [
          { ...to, ...gold, ...ratio },
          { ...to, ...name('shop') },
          ...(generation === 'dunmore' ? [] : [{ ...to, ...diploma }]),
        ],
        beExchangeAsset: { ...be, ...coins, beExchangeAssetPrealnum: '70' },
      },
      again: 'already frozen',
    },
    {
      key: 'BE_EXCHANGE_ANY_MULTI',
      by: 'bob',
      to: 'alice',
      record: (story) => ({
        ...proofBy('open sesame')(story),
        transactionSignature: story.signature('TO_EXCHANGE_ANY_MULTI'),
        toExchangeAssets: [{ ...to, ...name('shop') }],
        beExchangeAsset: { ...be, ...coins, beExchangeAssetPrealnum: '70' },
      }),
      wrong: [
        [{ beExchangeAsset: { beExchangeAssetPrealnum: '69' } }, 'should greater than or equals to 70'],
        [{ toExchangeAssets: [{ ...to, ...name('inn') }] }, 'should not inclue'],
        // Certificates are free in such offers, so an account that takes only the diploma would pay nothing.
        [{ toExchangeAssets: [{ ...to, ...diploma }] }, 'should greater than 0', {}, withCertificates],
        [{ beExchangeAsset: { beExchangeAssetType: 'GOLD' } }, 'not match'],
        [proofBy('a guess'), 'cipherPublicKeys'],
        [
          {
            toExchangeAssets: [
              { ...to, ...gold, assetExchangeWeightRatio: { ...weights, toExchangeAssetWeight: '9' } },
            ],
          },
          `"toExchangeChainName":"${chainName}","toExchangeAssetType":"GOLD"} in toExchangeAnyMulti`,
        ],
        [{}, 'ToExchangeAnyTransaction.senderId', toCarol, ['dunmore']],
      ],
      again: 'not frozen',
    },

    {
      key: 'TO_EXCHANGE_ANY_MULTI_ALL',
      by: 'alice',
      only: withCertificates,
      record: {
        cipherPublicKeys: [],
        toExchangeAssets: [
          { ...to, ...gold },
          { ...to, ...name('inn') },
        ],
        beExchangeAssets: [{ ...be, ...coins, beExchangeAssetPrealnum: '70' }],
      },
      again: 'already frozen',
    },
    {
      key: 'BE_EXCHANGE_ANY_MULTI_ALL',
      by: 'bob',
      to: 'alice',
      only: withCertificates,
      record: ({ signature }) => ({
        transactionSignature: signature('TO_EXCHANGE_ANY_MULTI_ALL'),
        toExchangeAssets: [
          { ...to, ...gold },
          { ...to, ...name('inn') },
        ],
        beExchangeAssets: [{ ...be, ...coins, beExchangeAssetPrealnum: '70' }],
      }),
      wrong: [
        [{ beExchangeAssets: [{ ...be, ...coins, beExchangeAssetPrealnum: '1' }] }, 'not match'],
        [{ toExchangeAssets: [{ ...to, ...name('inn') }] }, 'not match'],
      ],
      again: 'remain 0 spend 100',
    },
  ];
}

it.each([
  ['general', { alice: '695', bob: '110' }],
  ['homeChain', { alice: '695', bob: '110' }],
  ['dunmore', { alice: '795', bob: '10' }],
] as const)('checks offers and who accepts them on a %s chain', async (generation, balances) => {
  const story = await Story.begin(generation);
  await story.run(belongings(story));
  await story.run(exchanges(story));
  expect(await story.balances('GOLD')).toEqual(balances);
});

it.each([
  ['2', '3', '5', '8'],
  ['2', '3', '1', '2'],
  ['3', '1', '4', '1'],
  ['3', '1', '1', '0'],
  ['1000', '1', '400', '1'],
  ['1000', '1', '1400', '2'],
])(
  'at a rate of %s for %s, an amount of %s costs at least %s',
  async (toExchangeAssetWeight, beExchangeAssetWeight, taken, price) => {
    const story = await Story.begin('general');
    const { chain, create, verdict } = story;
    const { sourceChainName: chainName, sourceChainMagic: magic } = chain.source;
    const offer: Step = {
      key: 'TO_EXCHANGE_ANY',
      by: 'carol',
      record: {
        cipherPublicKeys: [],
        toExchangeSource: magic,
        toExchangeChainName: chainName,
        toExchangeParentAssetType: 5,
        toExchangeAssetType: chain.node.config.assetType,
        toExchangeAssetPrealnum: '5000',
        beExchangeSource: magic,
        beExchangeChainName: chainName,
        beExchangeParentAssetType: 5,
        beExchangeAssetType: 'GOLD',
        assetExchangeWeightRatio: { toExchangeAssetWeight, beExchangeAssetWeight },
      },
    };
    await story.run([...belongings(story), offer]);
    const pay = async (beExchangeAssetPrealnum: bigint) =>
      verdict(
        await create({
          key: 'BE_EXCHANGE_ANY',
          by: 'alice',
          to: 'carol',
          record: ({ copy, signature }) => ({
            transactionSignature: signature('TO_EXCHANGE_ANY'),
            toExchangeAssetPrealnum: taken,
            beExchangeAssetPrealnum: String(beExchangeAssetPrealnum),
            exchangeAny: copy('TO_EXCHANGE_ANY'),
          }),
        }),
      );
    expect(await pay(BigInt(price))).toBe('accepted');
    if (price !== '0') expect(await pay(BigInt(price) - 1n)).toContain(`greater than or equals to ${price}`);
  },
);
