/**
 * Invisible characters that are allowed: some separate words, others join or separate letters and parts of an emoji, or
 * set its style.
 */
const HARMLESS = ['\n', '\t', '\u200c', '\u200d', '\ufe0e', '\ufe0f'];

/** Whether white space is so long that it could push the rest of the text out of sight. */
const isGap = (blanks: string): boolean => blanks.length > 40 || blanks.split('\n').length > 4;

/**
 * No letter has so many marks. Piled up, they would cover other texts or reach beyond the page, and take long to draw.
 */
const PILE_OF_MARKS = /[\p{M}\u200c\u200d]{9,}/gu;

/** In some scripts, a line of twice the length takes four times as long to draw. */
const LONGEST_LINE = /[^\n]{1000}/gu;

/**
 * Writes codes for characters in another app's text that could make it read as something else: most invisible ones, and
 * those that change the direction. Also writes codes for long gaps and piles of marks, and breaks long lines.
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

/** Returns the address if it begins with `https:` or `data:image/`, otherwise undefined. */
export function pictureAddress(address: unknown): string | undefined {
  return typeof address === 'string' && /^(https:|data:image\/)/i.test(address) ? address : undefined;
}
