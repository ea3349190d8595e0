import { entropyToMnemonic, mnemonicToSeed } from '@scure/bip39';
import { bytesToHex as hex } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { bip39 } from './bip39';
import {
  findPhraseErrors,
  generateRandomMnemonic,
  getLanguageFromPhrase,
  getLanguageFromWords,
  phraseToWordArray,
  wordArrayToPhrase,
} from './mnemonics';
import { readPhrase } from './read-phrase';
import { wordlists } from './word-lists';

/**
 * Ends with a blank, so a twelfth word can be appended directly, and ' about' makes a double
 * blank.
 */
const abandon = 'abandon '.repeat(11);

describe('phrases', () => {
  it.each(wordlists.ALL_LANGUAGE)('creates and reads %s phrases by the rules of BIP-39', async (language) => {
    const list = await wordlists.getWordList(language);
    for (const bytes of [16, 20, 24, 28, 32]) {
      // 83 is odd, so no byte repeats within a phrase: for 16 bytes, they start 16, 99, 182, 9.
      const entropy = Uint8Array.from({ length: bytes }, (_, i) => (i * 83 + bytes) & 0xff);
      const phrase = await bip39.generateMnemonic(bytes * 8, () => entropy, list);
      expect(phrase).toBe(entropyToMnemonic(entropy, [...list]));
      expect(hex(await bip39.mnemonicToSeed(phrase))).toBe(hex(await mnemonicToSeed(phrase)));
      expect(await findPhraseErrors(phrase)).toBeUndefined();
      // Fails for Japanese if the words are joined by plain blanks instead of ideographic spaces.
      expect(await wordArrayToPhrase(phraseToWordArray(phrase))).toBe(phrase);
    }
  });

  it('creates phrases of 36 words, and refuses lengths without a whole checksum', async () => {
    // 36 words come from 48 bytes: 384 bits and 12 checksum bits make 36 groups of 11.
    const long = await generateRandomMnemonic(36);
    const words = phraseToWordArray(long.mnemonic);
    expect(words).toHaveLength(36);
    expect(new Set(words).size).toBeGreaterThan(20); // the bytes are random, not repeated
    expect(long.seedBuff).toHaveLength(64);
    expect(await findPhraseErrors(long.mnemonic)).toBeUndefined();
    expect((await generateRandomMnemonic(36)).mnemonic).not.toBe(long.mnemonic);
    await expect(generateRandomMnemonic(13)).rejects.toThrow(
      'Data length in bits should be divisible by 32, but it is not (17 bytes = 136 bits).',
    );
    // 9 words give 12 bytes, which pass the check for divisibility by 4, but 96 bits are below the
    // BIP-39 minimum of 128.
    await expect(generateRandomMnemonic(9)).rejects.toThrow('Invalid entropy');
    await expect(generateRandomMnemonic(12, 'klingon')).rejects.toThrow('unsupport language: klingon');
  });

  it('reports the first problem of a phrase', async () => {
    // Stray blanks fail although the split words are right, because the checksum test gets the
    // phrase as typed. 'abandun' excludes no language, whereas 'ábaco' is a known word that shares
    // no list with 'abandon'.
    const problems: [phrase: string, problem: string | undefined][] = [
      [abandon + 'about', undefined],
      [' \u3000\n', 'Blank mnemonic'],
      [abandon + 'abandon', 'Invalid mnemonic'],
      [abandon + ' about', 'Invalid mnemonic'],
      [abandon + 'about ', 'Invalid mnemonic'],
      ['abandon abandon about', 'Invalid mnemonic'],
      [abandon.replace('abandon', 'abandun') + 'abuot', 'abandun not in wordlist, did you mean abandon?'],
      [abandon + 'ábaco', 'Cannot be matched to any language'],
      ['qwertz', 'Cannot be matched to any language'],
    ];
    const found = await Promise.all(problems.map(([phrase]) => findPhraseErrors(phrase)));
    expect(found).toEqual(problems.map(([, problem]) => problem));
  });

  it('accepts a phrase in any language whose list has its words, not only in the first one', async () => {
    const french = 'abandon amateur angle animal aspect badge bicycle bonus brave canal capable festival';
    // Every word is in the English list too, so only the checksum tells the languages apart.
    expect(await findPhraseErrors(french, 'english')).toBe('Invalid mnemonic');
    expect(await findPhraseErrors(french)).toBeUndefined();
    expect(await getLanguageFromWords(phraseToWordArray(french))).toBe('english');
    expect(await getLanguageFromPhrase(french)).toEqual(['english', 'french']);
  });

  it('recognises phrases however they were typed, and no other texts', async () => {
    const about = `${abandon}about`;
    const spanish = `${'ábaco '.repeat(11)}abierto`.normalize('NFKD');
    const [simplified, traditional] = [
      '人 投 愤 致 偷 登 共 继 附 乐 冰 你',
      '人 投 憤 致 偷 登 共 繼 附 樂 冰 你',
    ];
    // Only the last word is normalized, because NFKD would turn the wide blanks into plain ones.
    const japanese = `${'あいこくしん\u3000'.repeat(11)}${'あおぞら'.normalize('NFKD')}`;
    const crush = 'crush simple hundred scatter approve try post actual team surround neck';
    // 'abuot' is two edits from both 'about' and 'abuse', and the checksum leaves only the first.
    // The 11 words of `crush` are enough to count as mistyped, but are not a multiple of 3, so no
    // correction is tried.
    const texts: [typed: string, read: Awaited<ReturnType<typeof readPhrase>>][] = [
      [`\n${about} `, { phrase: about, isExact: true, others: [] }],
      [spanish.normalize('NFC'), { phrase: spanish, isExact: true, others: [] }],
      [`Abandon  ${abandon.slice(8)}about`, { phrase: about, isExact: false, others: [] }],
      [about.replaceAll(' ', '\n2. '), { phrase: about, isExact: false, others: [] }],
      [simplified, { phrase: simplified, isExact: true, others: [traditional] }],
      [simplified.replaceAll(' ', ''), { phrase: simplified, isExact: false, others: [traditional] }],
      [traditional.replaceAll(' ', '，'), { phrase: traditional, isExact: false, others: [simplified] }],
      [
        simplified.replace('愤', '憤'),
        { isExact: false, problem: 'mistyped', others: [simplified, traditional] },
      ],
      [about.replace('about', 'abuot'), { isExact: false, problem: 'mistyped', others: [about] }],
      [japanese.slice(0, -1), { isExact: false, problem: 'mistyped', others: [japanese] }],
      [`${abandon}abandon`, { isExact: false, problem: 'mistyped', others: [] }],
      [crush, { isExact: false, problem: 'mistyped', others: [] }],
      ['correct horse', { isExact: false, problem: 'other text', others: [] }],
      [
        'a long but free secret of more than ten words that I made up',
        { isExact: false, problem: 'other text', others: [] },
      ],
    ];
    for (const [typed, read] of texts) expect(await readPhrase(typed), typed).toEqual(read);
  });

  it('refuses a default language whose word list is not loaded', async () => {
    expect(() => wordlists.setDefaultWordlist('klingon')).toThrow(
      "need load wordList first, call `await getWordList('klingon')`.",
    );
  });
});
