import { randomBytes } from '#wallet/crypto/digests';
import { modules } from './wallet-modules';

export interface NewMnemonic {
  readonly mnemonic: string;
  readonly seedBuff: Uint8Array;
}

/** @param words at least 12, and a multiple of 3 */
export async function generateRandomMnemonic(words = 12, language = 'english'): Promise<NewMnemonic> {
  const bytes = Math.floor((words * 4) / 3);
  if (bytes % 4) {
    throw new Error(
      `Data length in bits should be divisible by 32, but it is not (${bytes} bytes = ${8 * bytes} bits).`,
    );
  }
  const { bip39, wordlists } = await modules.getBip39();
  const mnemonic = await bip39.generateMnemonic(
    bytes * 8,
    randomBytes,
    await wordlists.getWordList(language),
  );
  return { mnemonic, seedBuff: await bip39.mnemonicToSeed(mnemonic) };
}

/** The first problem of a phrase, as an English text. Undefined if the phrase is valid. */
export async function findPhraseErrors(phrase: string, language?: string): Promise<string | undefined> {
  const words = phraseToWordArray(phrase.normalize('NFKD'));
  if (!words.length) return 'Blank mnemonic';
  const { bip39, wordlists } = await modules.getBip39();
  const given = language ?? wordlists.getDefaultWordlist()?.language;
  const languages = given ? [given] : await languagesOf(words);
  if (!languages.length) return 'Cannot be matched to any language';

  const lists = await Promise.all(languages.map(wordlists.getWordList));
  const unknownWord = words.find((word) => !lists[0].includes(word));
  if (unknownWord !== undefined) {
    return `${unknownWord} not in wordlist, did you mean ${await findNearestWord(unknownWord, languages[0])}?`;
  }
  // English and French share some words, under different numbers, so the phrase may be valid in either.
  const valid = await Promise.all(lists.map((list) => bip39.validateMnemonic(phrase, list)));
  return valid.includes(true) ? undefined : 'Invalid mnemonic';
}

/** The first word of the list with the smallest edit distance. */
export async function findNearestWord(word: string, language: string): Promise<string> {
  const { wordlists } = await modules.getBip39();
  const list = await wordlists.getWordList(language);
  const distances = list.map((candidate) => editDistance(word, candidate));
  return list[distances.indexOf(Math.min(...distances))];
}

/** Splits at any run of white space, the ideographic space included. */
export function phraseToWordArray(phrase: string): string[] {
  return phrase.split(/\s+/).filter(Boolean);
}

export async function wordArrayToPhrase(words: readonly string[], language?: string): Promise<string> {
  return words.join((language ?? (await getLanguageFromWords(words))) === 'japanese' ? '\u3000' : ' ');
}

/** The languages whose lists contain the first word of the phrase. */
export async function getLanguageFromPhrase(phrase: string): Promise<string[] | undefined> {
  return getLanguagesFromWord(phraseToWordArray(phrase)[0]);
}

/** The first language whose list contains every word. */
export async function getLanguageFromWords(words: readonly string[]): Promise<string | undefined> {
  if (!words.length) return undefined;
  return (await allLists()).find(({ list }) => words.every((word) => list.includes(word)))?.language;
}

export async function getLanguagesFromWord(word: string | undefined): Promise<string[] | undefined> {
  if (!word) return undefined;
  return (await allLists()).filter(({ list }) => list.includes(word)).map(({ language }) => language);
}

/**
 * The languages in which a phrase can be written. Words that are in no list are misspelled, and exclude no language.
 * Returns no languages if all words are misspelled.
 */
async function languagesOf(words: readonly string[]): Promise<string[]> {
  const lists = await allLists();
  let possible = lists;
  for (const word of words) {
    const holding = possible.filter(({ list }) => list.includes(word));
    if (holding.length) possible = holding;
    else if (lists.some(({ list }) => list.includes(word))) return [];
  }
  return possible === lists ? [] : possible.map(({ language }) => language);
}

export async function allLists(): Promise<{ language: string; list: readonly string[] }[]> {
  const { wordlists } = await modules.getBip39();
  return Promise.all(
    wordlists.ALL_LANGUAGE.map(async (language) => ({
      language,
      list: await wordlists.getWordList(language),
    })),
  );
}

/** Levenshtein: insertions, deletions and substitutions cost 1 each. */
export function editDistance(from: string, to: string): number {
  let row = Array.from({ length: to.length + 1 }, (_, i) => i);
  for (const [i, character] of [...from].entries()) {
    const next = [i + 1];
    for (let j = 0; j < to.length; j++) {
      next.push(Math.min(row[j + 1] + 1, next[j] + 1, row[j] + (character === to[j] ? 0 : 1)));
    }
    row = next;
  }
  return row[to.length];
}
