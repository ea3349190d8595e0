import { allLists, editDistance, findPhraseErrors, wordArrayToPhrase } from './mnemonics';
import { modules } from './wallet-modules';
import type { WordList } from './word-lists';

/** What a typed text says as a phrase. */
export interface ReadPhrase {
  /** In the word list's own spelling, of which internal chains make their keys; none when the text is no phrase. */
  readonly phrase?: string;
  /** Whether that was typed. Other blanks, capitals or commas make another text, and on internal chains another key. */
  readonly isExact: boolean;
  /** Why there is no phrase. Internal chains take any other text for a secret, too. */
  readonly problem?: 'mistyped' | 'other text';
  /** The phrases that may be meant instead: in the other Chinese characters, or without the typing error. */
  readonly others: readonly string[];
}

/** The one way from a text field to a phrase. */
export async function readPhrase(text: string): Promise<ReadPhrase> {
  const words = wordsOf(text);
  const spelled = await wordArrayToPhrase(words);
  const otherSigns = await inBothScripts(words);
  if (await isPhrase(spelled)) {
    const others = otherSigns.filter((phrase) => phrase !== spelled);
    return { phrase: spelled, isExact: isSameText(text, spelled), others };
  }
  const slip = await findSlip(words);
  const others: string[] = [];
  for (const phrase of [...otherSigns, ...(slip ? await withoutSlip(words, slip) : [])]) {
    if (await isPhrase(phrase)) others.push(phrase);
  }
  return { isExact: false, problem: slip || others.length ? 'mistyped' : 'other text', others };
}

/** Keyboards write an accented letter as one sign, word lists as two. */
export const isSameText = (a: string, b: string): boolean => plain(a) === plain(b);

const plain = (text: string) => text.trim().normalize('NFKD');

/** Whatever stands between them, numbers included. Chinese words are single signs, which need nothing between them. */
const wordsOf = (text: string): string[] =>
  plain(text)
    .toLowerCase()
    .replace(/\p{Script=Han}/gu, ' $& ')
    .match(/[\p{L}\p{M}]+/gu) ?? [];

const isPhrase = async (text: string) => (await findPhraseErrors(text)) === undefined;

/** Both Chinese lists have the same words at the same places: a phrase of one is always valid in the other, too. */
async function inBothScripts(words: readonly string[]): Promise<string[]> {
  const { wordlists } = await modules.getBip39();
  const lists = await Promise.all(['chinese_simplified', 'chinese_traditional'].map(wordlists.getWordList));
  const numbers = words.map((word) => Math.max(...lists.map((list) => list.indexOf(word))));
  if (numbers.includes(-1)) return [];
  return lists.map((list) => numbers.map((number) => list[number]).join(' '));
}

interface Slip {
  readonly language: string;
  readonly list: WordList;
  /** The places of the words that the list does not have. */
  readonly places: readonly number[];
}

/** What is wrong with a text that is nearly a phrase: as long as one, and most of its words from one list. */
async function findSlip(words: readonly string[]): Promise<Slip | undefined> {
  if (words.length < 10) return undefined;
  const slips = (await allLists()).map(({ language, list }) => ({
    language,
    list,
    places: words.flatMap((word, place) => (list.includes(word) ? [] : [place])),
  }));
  const [least] = slips.sort((a, b) => a.places.length - b.places.length);
  return least.places.length <= words.length / 4 ? least : undefined;
}

/** With the nearest words of the list in place of up to two wrong ones: for more of them, there are too many ways. */
async function withoutSlip(words: readonly string[], { language, list, places }: Slip): Promise<string[]> {
  if (places.length > 2 || words.length % 3) return [];
  let versions = [words];
  for (const place of places) {
    const distances = list.map((word) => editDistance(words[place], word));
    const least = Math.min(...distances);
    // A Chinese sign resembles no other.
    const nearest = least < words[place].length ? list.filter((_, i) => distances[i] === least) : [];
    versions = versions.flatMap((version) => nearest.map((word) => version.with(place, word)));
  }
  return Promise.all(versions.map((version) => wordArrayToPhrase(version, language)));
}
