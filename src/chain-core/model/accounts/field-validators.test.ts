/*
 * Checks which values the validators accept and refuse, and that IPv4 conversion works in both
 * directions. Checks that take one value come from a table in which each row becomes a test of its
 * own. The two checks that return promises have tables of inputs with the expected answer, and
 * these answers are compared as one list. The tests share one helper and three sample texts but
 * don't change them, so they can run in any order.
 */
import { describe, expect, it } from 'vitest';
import { addressOf, createKeypair } from './account-keys';
import { BaseHelper } from './field-validators';
import { ipHelper } from './ip-addresses';

/**
 * Both settings affect results: location names must end in ".abc", and addresses must start with
 * "b".
 */
const baseHelper = new BaseHelper({ chainName: 'abc', initials: 'b' });
/**
 * The key pair comes from a hash of the text, so the address is the same in every run. Its prefix
 * must equal the helper's `initials`, or the rows that expect it to pass would fail.
 */
const address = addressOf(createKeypair('somebody').publicKey, 'b');
/**
 * 64 hex digits, for 32 bytes. The letters matter: `toUpperCase()` has to change the text to show
 * that public keys may have either case.
 */
const key = 'ab'.repeat(32);
/**
 * 128 hex digits. They are all letters, so the upper-case form differs and shows that signatures,
 * unlike public keys, must be in lower case.
 */
const signature = 'cd'.repeat(64);

/** Checks that take one value, each with values that pass and values that don't. */
const cases: [check: keyof BaseHelper & `is${string}`, good: unknown[], bad: unknown[]][] = [
  ['isIpV4', ['0.0.0.0', '255.255.255.255'], ['256.1.1.1', '01.2.3.4', '1.2.3', '1.2.3.4 ', '1.2.3.4.5', 7]],
  [
    'isIpV6',
    [
      '::',
      '::1',
      '1:2:3:4:5:6:7:8',
      '1:2:3:4:5:6:7::',
      '::2:3:4:5:6:7:8',
      '1::8',
      '::ffff:1.2.3.4',
      '1:2:3:4:5:6:1.2.3.4',
      '1:2:3:4:5::1.2.3.4',
      'fe80::1%eth0',
      'FE80::ABCD',
    ],
    [
      '1:2:3:4:5:6:7:8:9',
      '12345::',
      '1::2::3',
      'fe80::1%',
      '1:2:3:4:5:6:7',
      '1:2:3:4:5:6:7:1.2.3.4',
      ':1',
      ' ::1',
    ],
  ],
  ['isIp', ['1.2.3.4', '::1'], ['1.2.3', undefined]],
  [
    'isValidLocationName',
    [
      'shop.abc',
      'x1.shop.abc',
      'my_store.shop.abc',
      `${'a'.repeat(128)}.`.repeat(3) + `${'a'.repeat(121)}.abc`,
    ],
    [
      'shop1.abc',
      'a_.shop.abc',
      '.shop.abc',
      'shop.abc.',
      'x..shop.abc',
      'shop.abd',
      'abc',
      'Shop.abc',
      `${'a'.repeat(129)}.abc`,
      `${'a'.repeat(128)}.`.repeat(3) + `${'a'.repeat(122)}.abc`,
      7,
    ],
  ],
  [
    'isValidAssetNumber',
    ['0', '340282366920938463463374607431768211456', '9'.repeat(100)],
    ['', '-1', '1.5', '1e3', 5, null, '9'.repeat(101)],
  ],
  ['isPositiveStringNumber', ['1', '010', '9'.repeat(100)], ['0', '00', '-1', '9'.repeat(101)]],
  ['isPositiveInteger', [1], [0, 1.5, '1', NaN, 2 ** 53]],
  ['isNaturalNumber', [0], [-1, '0', Infinity]],
  ['isUint32', [0, 4294967295], [4294967296, -1]],
  [
    'isPositiveBigFloatNotContainZero',
    [{ numerator: '1', denominator: 3 }],
    [
      { numerator: '0', denominator: '1' },
      { numerator: 1, denominator: 0 },
      { numerator: '1.5', denominator: 1 },
      { numerator: 1, denominator: '9'.repeat(101) },
      null,
    ],
  ],
  [
    'isPositiveBigFloatContainZero',
    [{ numerator: '0', denominator: '1' }],
    [{ numerator: -1, denominator: 1 }],
  ],
  [
    'isValidRate',
    [{ prevWeight: '1', nextWeight: '2' }],
    [{ prevWeight: '1', nextWeight: '0' }, {}, undefined],
  ],
  ['isValidPublicKey', [key, key.toUpperCase()], [key.slice(1), `${key}0`, key.replace('a', 'g'), '']],
  ['isValidSignature', [signature], [signature.toUpperCase(), signature.slice(1)]],
  [
    'isValidAccountSignature',
    [
      { publicKey: key, signature },
      { publicKey: key, signature, secondPublicKey: key, signSignature: signature },
    ],
    [{ publicKey: key }, { publicKey: key, signature, signSignature: 'x' }, null],
  ],
  ['isValidCipherPublicKeys', [[], [key]], [[key, ''], key]],
  [
    'isValidTransactionType',
    ['RVLN-RAVELIN-AST-02', 'OVT-ORVANEV2-LNS-00'],
    ['AST-02', 'RVLN-ravelin-AST-02'],
  ],
  // The last character of "RRJJO" is its parity character, that of "W2RHN" isn't.
  ['isValidChainMagic', ['RRJJO', 'W2RHN'], ['rrjjo', 'RRJJ', 'RRJJO0']],
  ['isValidEntityId', ['forge_forge0001', 'm_forge_one'], ['forge', 'fo_rge', 'forge_a_b', 'Forge_one']],
  ['isLongitude', ['-180', '179.99999', '0'], ['180.1', '1.', '', 'east', '1e2']],
  ['isLatitude', ['90', '-12.5'], ['90.01', '180']],
  ['isDNS', ['example.com', 'a.b-c.example'], ['localhost', '-a.com', 'a..com', 'a.com.', 'a b.com']],
  [
    'isURL',
    ['https://example.com', 'http://1.2.3.4:80/a?b#c'],
    ['example.com', 'javascript:alert(1)', 'https://a.com/ b'],
  ],
  ['isEmail', ['a.b+c@example.com'], ['a@b', '@example.com', 'a b@example.com', 'a@b@example.com']],
  [
    'isValidChainRewardPercent',
    [{ votePercent: { numerator: 6, denominator: 10 }, forgePercent: { numerator: 4, denominator: 10 } }],
    [
      { votePercent: { numerator: 6, denominator: 10 }, forgePercent: { numerator: 4, denominator: 20 } },
      { votePercent: { numerator: 6, denominator: 10 }, forgePercent: { numerator: 3, denominator: 10 } },
      { votePercent: { numerator: 6, denominator: 10 } },
      {},
      undefined,
    ],
  ],
  [
    'isValidChainRewardMilestones',
    [
      { heights: [1, 29291], rewards: ['0', '3000000000', '0'] },
      { heights: [5], rewards: ['7', '0'] },
    ],
    [
      { heights: [1], rewards: ['0', '1'] },
      { heights: [1, 1], rewards: ['0', '1', '0'] },
      { heights: [1, 2], rewards: ['0', '0'] },
      { heights: [], rewards: ['0'] },
      { heights: [NaN], rewards: ['1', '0'] },
      { heights: [1], rewards: [1, '0'] },
      { heights: '1', rewards: '10' },
      null,
    ],
  ],
];

// Some rows lie on both sides of a limit. The longest good location name has 3 × 129 + 121 + 4 =
// 512 characters, and the bad one with one more "a" has 513.
describe('field validators', () => {
  // Vitest spreads each row over the three parameters, and `%s` puts the name of the check into
  // the test's title.
  it.each(cases)('%s', (name, good, bad) => {
    // The method has to be called on `baseHelper`: stored in a variable first,
    // `isValidLocationName` would lose the `this` through which it reads the chain name.
    const check = (value: unknown) => (baseHelper[name] as (value: unknown) => boolean)(value);
    // Filtering leaves the values with a wrong answer, so a failure shows which ones they are
    // instead of a bare true or false.
    expect(good.filter((value) => !check(value))).toEqual([]);
    // `filter` also passes an index, which `check` drops. Given directly to `filter`,
    // `isValidLocationName` would take the index for its chain name.
    expect(bad.filter(check)).toEqual([]);
  });

  // Type 0 needs an empty range, types 1, 2 and 4 a filled one, and type 3 has no check. The
  // address that starts with "c" still has a correct checksum, because the prefix isn't part of
  // it, so only the comparison of prefixes refuses it.
  it('accepts only ranges that fit the range type', async () => {
    const ranges: [type: unknown, range: unknown, valid: boolean][] = [
      [0, [], true],
      [0, [address], false],
      [1, [address], true],
      [1, [], false],
      [1, [address, `c${address.slice(1)}`], false],
      [2, ['ABCDEFG8'], true],
      [4, ['shop.abc'], true],
      [4, ['shop.other'], false],
      [3, [address], false],
      [1, address, false],
    ];
    // `Promise.all` keeps the order of the rows, so each answer stays at the index of its expected
    // value.
    const answers = await Promise.all(ranges.map(([type, range]) => baseHelper.isValidRange(type, range)));
    expect(answers).toEqual(ranges.map(([, , valid]) => valid));
  });

  // The type is an index into the list of rules, where 0 has none and accepts any text. "length"
  // must fail although arrays have such a property, so the type has to be a natural number before
  // it is used as an index. For type 3, "121.4,31.2" is longitude, then latitude; a third part is
  // refused by the pattern that allows one comma.
  it('accepts only record values that fit the record type', async () => {
    const records: [type: unknown, value: unknown, valid: boolean][] = [
      [0, 'anything', true],
      [1, '1.2.3.4', true],
      [2, '1.2.3.4', false],
      [3, '121.4,31.2', true],
      [3, '121.4', false],
      [3, '121.4,31.2,0', false],
      [4, address, true],
      [5, 'shop.abc', true],
      [6, 'example.com', true],
      [7, 'https://example.com', true],
      [8, 'a@example.com', true],
      [9, 'anything', false],
      ['length', 'anything', false],
      [0, 7, false],
    ];
    const answers = await Promise.all(
      records.map(([recordType, recordValue]) =>
        baseHelper.isValidLocationNameRecord({ recordType, recordValue }),
      ),
    );
    expect(answers).toEqual(records.map(([, , valid]) => valid));
  });
});

it('turns IPv4 addresses into numbers and back', () => {
  for (const [text, value] of [
    ['0.0.0.0', 0],
    ['1.2.3.4', 16909060],
    ['255.255.255.255', 4294967295],
  ] as const) {
    expect(ipHelper.ipv4ToUint32(text)).toBe(value);
    expect(ipHelper.uint32ToIpv4(value)).toBe(text);
  }
});
