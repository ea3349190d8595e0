/*
 * Compares the characters that each locale's poster texts use now with the list saved when the
 * fonts were last cut. The font files themselves aren't opened.
 */
import { readdir } from 'node:fs/promises';
import { expect, test } from 'vitest';
import { committedCharacters, posterCharacters } from './poster-fonts';

test('the fonts of the posters have all characters of their texts (if not, run tools/poster-fonts.ts)', async () => {
  const cut = await committedCharacters();
  for (const locale of await readdir('src/locales')) {
    // For a locale that has no entry in the list, all its characters count as missing.
    const missing = [...(await posterCharacters(locale))].filter(
      (character) => !cut[locale]?.includes(character),
    );
    expect(missing, locale).toEqual([]);
  }
});
