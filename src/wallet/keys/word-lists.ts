/**
 * Each list has its own file, which is loaded at its first use. If the words are in several lists, the phrase may be
 * valid in any of these languages; `getLanguageFromWords` names the first one.
 */
const loaders = {
  english: () => import('@scure/bip39/wordlists/english.js'),
  japanese: () => import('@scure/bip39/wordlists/japanese.js'),
  chinese_simplified: () => import('@scure/bip39/wordlists/simplified-chinese.js'),
  chinese_traditional: () => import('@scure/bip39/wordlists/traditional-chinese.js'),
  czech: () => import('@scure/bip39/wordlists/czech.js'),
  french: () => import('@scure/bip39/wordlists/french.js'),
  italian: () => import('@scure/bip39/wordlists/italian.js'),
  korean: () => import('@scure/bip39/wordlists/korean.js'),
  portuguese: () => import('@scure/bip39/wordlists/portuguese.js'),
  spanish: () => import('@scure/bip39/wordlists/spanish.js'),
};

export type Language = keyof typeof loaders;
export type WordList = readonly string[];

interface DefaultWordList {
  readonly language: string;
  readonly wordlist: WordList;
}

const loaded = new Map<string, WordList>();
let defaultWordList: DefaultWordList | undefined;

export const wordlists = {
  ALL_LANGUAGE: Object.keys(loaders) as readonly Language[],

  async getWordList(language: string): Promise<WordList> {
    if (!Object.hasOwn(loaders, language)) throw new Error(`unsupport language: ${language}`);
    const wordlist = loaded.get(language) ?? (await loaders[language as Language]()).wordlist;
    loaded.set(language, wordlist);
    return wordlist;
  },

  /**
   * Sets the language in which phrases are checked if the caller names none. Without it, the language is detected.
   */
  setDefaultWordlist(language: string, wordlist = loaded.get(language)): void {
    if (!wordlist) throw new Error(`need load wordList first, call \`await getWordList('${language}')\`.`);
    defaultWordList = { language, wordlist };
  },

  getDefaultWordlist: (): DefaultWordList | undefined => defaultWordList,
};
