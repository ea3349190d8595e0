import { allLists, editDistance, findPhraseErrors, wordArrayToPhrase } from './mnemonics';
import { modules } from './wallet-modules';
import type { WordList } from './word-lists';

/** The result of reading a typed text as a phrase. */
export interface ReadPhrase {
  /**
   * The phrase, spelled as in the word list. On internal chains, any other spelling gives another key. Missing if the
   * typed text is no phrase.
   */
  readonly phrase?: string;
  /**
   * Whether the typed text equals the phrase, by `isSameText`. Line breaks or double blanks between the words, capitals
   * or commas make another text, and on internal chains another key.
   */
  readonly isExact: boolean;
  /** Why the text is no phrase. Internal chains accept any other text as a secret, too. */
  readonly problem?: 'mistyped' | 'other text';
  /** Phrases that the user may have meant: in the other Chinese script, or without the typing error. */
  readonly others: readonly string[];
}

/** Reads a typed text as a phrase. Every text field for phrases has to use this. */
export async function readPhrase(text: string): Promise<ReadPhrase> {
  const words = wordsOf(text);
  const spelled = await wordArrayToPhrase(words);
  const otherSigns = await inBothScripts(words);
  if (await isPhrase(spelled)) {
    const others = otherSigns.filter((phrase) => phrase !== spelled);
    return { phrase: spelled, isExact: isSameText(text, spelled), others };
  }
  const errors = await findTypingErrors(words);
  const others: string[] = [];
  for (const phrase of [...otherSigns, ...(errors ? await correctionsOf(words, errors) : [])]) {
    if (await isPhrase(phrase)) others.push(phrase);
  }
  return { isExact: false, problem: errors || others.length ? 'mistyped' : 'other text', others };
}

/** Whether a text has as many words as a phrase can have: 12, or three more, or six … */
export function hasPhraseLength(text: string): boolean {
  const { length } = wordsOf(text);
  return length >= 12 && length % 3 === 0;
}

/**
 * Whether two texts are equal, apart from blanks around them and from how their characters are encoded. Keyboards write
 * an accented letter as one character, word lists as two. Japanese phrases have wide blanks.
 */
export const isSameText = (a: string, b: string): boolean => plain(a) === plain(b);

const plain = (text: string) => text.trim().normalize('NFKD');

/** The words of a text, without numbers, commas and the like between them. Each Chinese character is a word. */
const wordsOf = (text: string): string[] =>
  plain(text)
    .toLowerCase()
    .replace(/\p{Script=Han}/gu, ' $& ')
    .match(/[\p{L}\p{M}]+/gu) ?? [];

const isPhrase = async (text: string) => (await findPhraseErrors(text)) === undefined;

/**
 * A phrase in both Chinese scripts. Their word lists match line by line, so a phrase that is valid in one is valid in
 * the other.
 */
async function inBothScripts(words: readonly string[]): Promise<string[]> {
  const { wordlists } = await modules.getBip39();
  const lists = await Promise.all(['chinese_simplified', 'chinese_traditional'].map(wordlists.getWordList));
  const numbers = words.map((word) => Math.max(...lists.map((list) => list.indexOf(word))));
  if (numbers.includes(-1)) return [];
  return lists.map((list) => numbers.map((number) => list[number]).join(' '));
}

interface TypingErrors {
  readonly language: string;
  readonly list: WordList;
  /** The positions of the words that the list does not contain. */
  readonly positions: readonly number[];
}

/** Finds the wrong words in a text that is nearly a phrase: long enough, with most of its words from one list. */
async function findTypingErrors(words: readonly string[]): Promise<TypingErrors | undefined> {
  if (words.length < 10) return undefined;
  const candidates = (await allLists()).map(({ language, list }) => ({
    language,
    list,
    positions: words.flatMap((word, position) => (list.includes(word) ? [] : [position])),
  }));
  const [least] = candidates.sort((a, b) => a.positions.length - b.positions.length);
  return least.positions.length <= words.length / 4 ? least : undefined;
}

/**
 * Replaces the wrong words by the nearest words of the list, in all combinations, of which some may be invalid phrases.
 * More than two wrong words would have too many combinations.
 */
async function correctionsOf(
  words: readonly string[],
  { language, list, positions }: TypingErrors,
): Promise<string[]> {
  if (positions.length > 2 || words.length % 3) return [];
  let versions = [words];
  for (const position of positions) {
    const distances = list.map((word) => editDistance(words[position], word));
    const least = Math.min(...distances);
    // No word is near if none shares a letter with the typed word. Chinese characters never share a letter.
    const nearest = least < words[position].length ? list.filter((_, i) => distances[i] === least) : [];
    versions = versions.flatMap((version) => nearest.map((word) => version.with(position, word)));
  }
  return Promise.all(versions.map((version) => wordArrayToPhrase(version, language)));
}
