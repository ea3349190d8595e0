/** Letters that join, in some scripts and in pictures of people. */
const JOINERS = ['\u200c', '\u200d'];

/**
 * A text from outside with nothing hidden in it: characters that turn the direction or cannot be seen would let it read as
 * something else.
 */
export function visibleText(text: string): string {
  return text.replace(/[\p{Cc}\p{Cf}\p{Zl}\p{Zp}]/gu, (character) =>
    character === '\n' || character === '\t' || JOINERS.includes(character)
      ? character
      : `\\u{${character.codePointAt(0)!.toString(16)}}`,
  );
}

/** Pictures from outside come encrypted, or with the text itself. Anything else is not loaded. */
export function pictureAddress(address: unknown): string | undefined {
  return typeof address === 'string' && /^(https:|data:image\/)/i.test(address) ? address : undefined;
}
