/*
 * Checks the wire format and the behaviour of models through two small ones: `Tree`, which
 * combines many kinds of fields, and `Leaf`, which it contains. Expected bytes are written out by
 * hand, so writing and reading are tested separately and can't hide a shared mistake. Further
 * tests feed malformed bytes and unsuitable values, which must be refused, and check that lists,
 * frozen models and decoded bytes stay stable.
 */
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import {
  enumeration,
  fixed32,
  hex,
  int32,
  list,
  map,
  message,
  optional,
  text,
  uint32,
  uint64,
} from './fields';
import { defineModel } from './message-model';

/**
 * The members start at 1, so the default is RED and not 0: the value 1 isn't written, and a
 * message without a colour is read as RED.
 */
enum Colour {
  RED = 1,
  BLUE = 2,
}

class Leaf extends defineModel('Leaf', { name: text(1) }) {}

/**
 * The table starts with number 9 on purpose, so the order of JSON keys differs from the order on
 * the wire. `leaf` has no default and is therefore required, which is why nearly all records and
 * bytes below contain one.
 */
class Tree extends defineModel('Tree', {
  notes: map(text(9)),
  colour: enumeration<Colour>(1, Colour),
  height: int32(2),
  grown: optional(uint32(3)),
  leaf: message(4, Leaf),
  rings: list(uint32(5)),
  keys: list(hex(6, 'hexKeys')),
  sealBuffer: optional(hex(7, 'seal')),
  bornLong: uint64(8, 'born'),
  seed: fixed32(10),
}) {}

/**
 * A leaf with its default name has no bytes of its own, but the field is still written: tag `22`
 * (8 * 4 + 2) and length `00`.
 */
const leaf = { name: '' };

describe('bytes', () => {
  // Some rows traced: -1 is extended to 64 bits, which takes ten bytes of 7 bits. The rings 1 and
  // 300 share one part of 3 bytes, `01` and `ac02`. An empty key in a list is kept as `3200`,
  // because dropping it would shift the others. 2 ** 53 - 1 fills seven bytes with 49 bits and
  // leaves 4 bits, `0f`.
  it.each<[string, object, string]>([
    ['nothing at its default', { colour: 1, height: 0, seed: 0, born: 0, rings: [], keys: [], leaf }, '2200'],
    ['optional fields when set, also to 0, but no empty bytes', { grown: 0, seal: '', leaf }, '18002200'],
    [
      'by number, not in the order of the table',
      { notes: { a: 'b' }, colour: 2, leaf },
      '080222004a060a0161120162',
    ],
    ['negative numbers in ten bytes', { height: -1, leaf }, '10ffffffffffffffffff012200'],
    [
      'lists of numbers in one part, others one by one',
      { rings: [1, 300], keys: [new Uint8Array(), Uint8Array.of(7)], leaf },
      '22002a0301ac023200320107',
    ],
    ['64-bit numbers without loss', { born: 2 ** 53 - 1, leaf }, '220040ffffffffffffff0f'],
    ['fixed numbers with the least byte first', { seed: 0xfedcba98, leaf }, '22005598badcfe'],
  ])('write %s', (_, record, expected) => {
    const tree = Tree.fromObject(record);
    expect(bytesToHex(tree.getBytes())).toBe(expected);
    expect(Tree.decode(hexToBytes(expected)).toJSON()).toEqual(tree.toJSON());
  });
});

it('writes texts of any length and script, and keeps earlier encodings when the buffer grows', () => {
  // From 128 bytes on, the length itself needs a second byte. The scripts make the byte count
  // differ from the character count: `é€😀` has 2 + 3 + 4 bytes, and `中` has 3.
  const texts = [0, 1, 7, 8, 9, 20, 21, 64, 65, 127, 128, 129, 5_000, 40_000].flatMap((length) => [
    'a'.repeat(length),
    'a'.repeat(length) + 'é€😀',
    '中'.repeat(length),
  ]);
  // All texts are encoded before the first check, so an encoding that shared memory with later
  // ones would be found overwritten.
  const encodings = texts.map((name) => new Leaf({ name }).getBytes());
  for (const [i, encoding] of encodings.entries()) {
    const utf8 = new TextEncoder().encode(texts[i]);
    // The text is compared from the end, because the tag and a length of varying size stand before
    // it. An empty text has no bytes at all.
    expect(encoding.subarray(encoding.length - utf8.length)).toEqual(utf8);
    expect(Leaf.decode(encoding).name).toBe(texts[i]);
  }
});

it('decodes invalid UTF-8 the same way every time', () => {
  const read = () => Leaf.decode(hexToBytes('0a02d3e9')).name;
  const before = read();
  // These two characters have the codes d3 and e9, the same as the invalid bytes. A reader that
  // remembered texts by such codes would return them at the second read.
  Leaf.decode(new Leaf({ name: 'Óé' }).getBytes());
  expect([before, read()]).toEqual(['\ufffd\ufffd', '\ufffd\ufffd']);
});

it('stays the same when the Node buffer that it was decoded from is reused', () => {
  const Keys = defineModel('Keys', { keyBuffer: hex(1, 'key') });
  // `slice` on a Node buffer shares its memory, unlike `slice` on a plain `Uint8Array`, so a
  // reader that relied on it would see zeros after `fill`.
  const buffer = Buffer.from(new Keys({ key: '0a0b' }).getBytes());
  const keys = Keys.decode(buffer);
  buffer.fill(0);
  expect(keys.key).toBe('0a0b');
});

it('reads fields in any order, and skips unknown ones of every type', () => {
  // Numbers 19 to 22, which `Tree` lacks, with the wire types 0, 1, 2 and 5. If one were skipped
  // by a wrong length, the colour after them would be misread.
  const unknown = ['9801ac02', 'a1010102030405060708', 'aa0102beef', 'b50101020304'].join('');
  const tree = Tree.decode(hexToBytes(`${unknown}2200${unknown}0802`));
  expect([tree.colour, tree.height]).toEqual([Colour.BLUE, 0]);
});

// Where the leaf isn't the subject, a valid `2200` comes first, so the refusal isn't due to a
// lacking leaf. In the map row, the key's 5 bytes do exist in the message, but its entry may use
// just 2.
it.each([
  ['a text longer than the message', '220a0a05'],
  ['a part that runs over its end', '22030a0561'],
  ['a map entry that runs over its end', '2200' + '4a020a056162636465'],
  ['a list that runs over its end', '2200' + '2a01ac02'],
  ['a number that does not end', '2200' + '10' + 'ff'.repeat(11)],
  ['a cut number', '220010'],
  ['a cut fixed number', '22005501'],
  ['a known field of another type', '22000a00'],
  ['a known list of another type', '22003000'],
  ['a field of an obsolete wire type', '22009b01'],
  ['no leaf', '0802'],
])('refuses %s', (_, malformed) => {
  expect(() => Tree.decode(hexToBytes(malformed))).toThrow(/Malformed message|lacks its leaf/);
});

it.each<[string, object]>([
  ['a negative height for an unsigned number', { rings: [-1] }],
  ['a number beyond 32 bits', { grown: 2 ** 32 }],
  ['a fraction', { height: 1.5 }],
  ['a text for a number', { height: 'high' }],
  ['a record for a text', { leaf: { name: {} } }],
  ['text for bytes', { sealBuffer: 'ab' }],
])('does not write %s', (_, record) => {
  // Both steps are inside the function, since a value may be refused when it is parsed or when it
  // is written. Hex text belongs under `seal`; `sealBuffer` takes bytes.
  expect(() => Tree.fromObject({ leaf, ...record }).getBytes()).toThrow(/expected|is not/);
});

it('accepts any text as a key, even "__proto__"', () => {
  // `JSON.parse` makes "__proto__" an ordinary key, whereas an object literal would set the
  // prototype.
  const json = '{"__proto__":"a","constructor":"b","toString":"c"}';
  const tree = Tree.fromObject({ notes: JSON.parse(json), leaf });
  expect(JSON.stringify(Tree.decode(tree.getBytes()).notes)).toBe(json);
  expect(new Tree().notes['constructor']).toBeUndefined();
});

it('returns the same list until the field is written', () => {
  const tree = Tree.fromObject({ leaf, hexKeys: ['0a', '0b'] });
  const { hexKeys } = tree;
  expect([tree.hexKeys === hexKeys, Object.isFrozen(hexKeys), hexKeys]).toEqual([true, true, ['0a', '0b']]);
  // The views are remembered by stored list, so a new list gets a new view: 12 becomes "0c".
  // Changing the old list in place would leave the old view.
  tree.keys = [Uint8Array.of(12)];
  expect(tree.hexKeys).toEqual(['0c']);
});

it('can be made read-only, with all that it contains', () => {
  const tree = Tree.fromObject({ leaf, notes: { a: 'b' }, rings: [1] }).freeze();
  for (const change of [
    () => (tree.height = 2),
    () => (tree.leaf.name = 'x'),
    () => (tree.notes['a'] = 'x'),
    () => tree.rings.push(2),
  ]) {
    expect(change).toThrow(TypeError);
  }
  // `with` returns a copy that can be changed, and the frozen original keeps its height 0.
  const copy = tree.with({ height: 2 });
  expect([tree.height, copy.height, copy.isFrozen]).toEqual([0, 2, false]);
});
