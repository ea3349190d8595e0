/*
 * Checks that a message's bytes don't depend on where it starts in the writer's block, and that
 * decoding refuses too many small parts. The first test drives the writer directly, the second
 * encodes and decodes whole models.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import { list, text, uint32 } from './fields';
import { defineModel } from './message-model';
import { WireWriter } from './wire-format';

/** The bytes of a message don't depend on where it begins in the shared memory. */
it.each<[string, (writer: WireWriter) => void]>([
  ['a short text', (writer) => writer.text('好')],
  ['a text of one letter', (writer) => writer.text('a')],
  ['a longer text', (writer) => writer.text('é'.repeat(70))],
  [
    'an open part',
    (writer) => {
      const mark = writer.open();
      writer.uint32(7);
      writer.close(mark);
    },
  ],
  [
    'nested parts',
    (writer) => {
      const marks = [writer.open(), writer.open()];
      writer.text('é');
      // The inner part must close first, because the outer length also counts the inner length
      // bytes.
      for (const mark of marks.reverse()) writer.close(mark);
    },
  ],
  ['numbers', (writer) => (writer.uint64(2n ** 63n), writer.fixed32(1), writer.int32(-1))],
])('writes %s alike at every position near the end of a block', (_, write) => {
  const encode = (position: number) => {
    const writer = new WireWriter();
    for (let i = 0; i < position; i++) writer.uint32(1);
    writer.begin();
    write(writer);
    return bytesToHex(writer.finish());
  };
  const expected = encode(0);
  // Tries the starts 16,085 to 16,384, so that room can run out at different points of a write and
  // the begun message moves to a new block.
  const wrong = Array.from({ length: 300 }, (_, i) => 16_384 - i).filter(
    (position) => encode(position) !== expected,
  );
  expect(wrong).toEqual([]);
});

it('refuses so many small parts that they would exhaust the memory', () => {
  const Texts = defineModel('Texts', { texts: list(text(1)) });
  const textsIn = (part: string, count: number) => {
    const bytes = new Texts({ texts: Array<string>(count).fill(part) }).getBytes();
    return Texts.decode(bytes).texts.length;
  };
  expect(textsIn('', 250_000)).toBe(250_000);
  expect(() => textsIn('', 300_000)).toThrow('too many parts');
  const Numbers = defineModel('Numbers', { numbers: list(uint32(1)) });
  const numbers = new Numbers({ numbers: Array<number>(300_000).fill(1) }).getBytes();
  expect(() => Numbers.decode(numbers)).toThrow('too many parts');
  // Each text has 66 bytes, plus one for its tag and one for its length: 68 per part, above the 64
  // that the reader demands past 2^18 parts.
  expect(textsIn('as long as a signature'.repeat(3), 300_000)).toBe(300_000);
});
