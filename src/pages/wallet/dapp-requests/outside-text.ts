/** Besides blanks: what joins letters in some scripts and in pictures of people, and says how a picture is drawn. */
const HARMLESS = ['\n', '\t', '\u200c', '\u200d', '\ufe0e', '\ufe0f'];

/** Whether blanks are so long that they would push the rest of a text out of sight. */
const isGap = (blanks: string): boolean => blanks.length > 40 || blanks.split('\n').length > 4;

/** No letter has as many marks. They would lie over other texts or beside the page, and take long to draw. */
const PILE_OF_MARKS = /[\p{M}\u200c\u200d]{9,}/gu;

/** In some scripts, a line of twice the length takes four times as long to draw. */
const LONGEST_LINE = /[^\n]{1000}/gu;

/**
 * A text from outside with nothing hidden in it: characters that turn the direction or cannot be seen would let it read as
 * something else.
 */
export function visibleText(text: string): string {
  return text
    .replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}\p{Default_Ignorable_Code_Point}]/gu, (character) =>
      HARMLESS.includes(character) ? character : codeOf(character),
    )
    .replace(/[\s\u2800]{4,}/g, (blanks) => (isGap(blanks) ? `\n${countedCodes(blanks)}\n` : blanks))
    .replace(PILE_OF_MARKS, countedCodes)
    .replace(LONGEST_LINE, '$&\n');
}

const codeOf = (character: string): string => `\\u{${character.codePointAt(0)!.toString(16)}}`;

const countedCodes = (characters: string): string =>
  characters
    .replace(
      /(.)\1*/gsu,
      (run, character: string) => `${codeOf(character)}×${run.length / character.length} `,
    )
    .trim();

/** Pictures from outside come encrypted, or with the text itself. Anything else is not loaded. */
export function pictureAddress(address: unknown): string | undefined {
  return typeof address === 'string' && /^(https:|data:image\/)/i.test(address) ? address : undefined;
}
