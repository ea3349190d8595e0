export interface QuizWord {
  readonly data: string;
}

/**
 * The words of a phrase, which the user puts back in order. A wrong word must be removed before the next can be placed.
 */
export class MnemonicQuiz {
  /** The shuffled words to choose from. */
  readonly _configMnemonicArr: readonly QuizWord[];
  /** One place for each word, to be filled from the first to the last. */
  exhibitionnemonicArr: readonly (QuizWord | undefined)[];

  constructor(readonly configMnemonicArr: readonly string[]) {
    this._configMnemonicArr = disorder(configMnemonicArr.map((data) => ({ data })));
    this.exhibitionnemonicArr = configMnemonicArr.map(() => undefined);
  }

  /** Whether the word is in the wrong place. Only its text counts, because a phrase may contain a word twice. */
  isWrong(index: number): boolean {
    const word = this.exhibitionnemonicArr[index];
    return word !== undefined && word.data !== this.configMnemonicArr[index];
  }

  isUsed(word: QuizWord): boolean {
    return this.exhibitionnemonicArr.includes(word);
  }

  /** The place of the wrong word, or -1. */
  get wrongIndex(): number {
    return this.exhibitionnemonicArr.findIndex((_, index) => this.isWrong(index));
  }

  /** True while no wrong word is placed. */
  get allFlag(): boolean {
    return this.wrongIndex === -1;
  }

  /** True while a place is empty. */
  get btnFlag(): boolean {
    return this.exhibitionnemonicArr.includes(undefined);
  }

  /** Puts an unused word into the next place, unless a wrong word has to be removed first. */
  randomClick(word: QuizWord): void {
    if (!this.btnFlag || !this.allFlag || this.isUsed(word)) return;
    const currentProgress = this.exhibitionnemonicArr.indexOf(undefined);
    this.exhibitionnemonicArr = this.exhibitionnemonicArr.with(currentProgress, word);
  }

  /** Removes a word if it is wrong; right ones stay. */
  btnClick1(index: number): void {
    if (this.isWrong(index)) this.exhibitionnemonicArr = this.exhibitionnemonicArr.with(index, undefined);
  }

  /** Puts every word in its place. */
  autoComplete(): void {
    const left = [...this._configMnemonicArr];
    this.exhibitionnemonicArr = this.configMnemonicArr.map((data) => {
      const index = left.findIndex((word) => word.data === data);
      return left.splice(index, 1)[0];
    });
  }
}

/** Shuffles a list with the algorithm of Fisher and Yates, in which every order is equally likely. */
function disorder<Item>(items: readonly Item[]): Item[] {
  const shuffled = [...items];
  for (let last = shuffled.length - 1; last > 0; last--) {
    const other = Math.floor(Math.random() * (last + 1));
    [shuffled[last], shuffled[other]] = [shuffled[other], shuffled[last]];
  }
  return shuffled;
}
