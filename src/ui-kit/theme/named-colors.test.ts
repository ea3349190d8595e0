/*
 * Compares the `--color-` lines of the style sheet with the table, order included; only the
 * table's values are lowercased, so the sheet must hold lowercase ones.
 */
import { readFileSync } from 'node:fs';
import { expect, test } from 'vitest';
import { NAMED_COLORS } from './named-colors';

test('the style sheet holds the named colours of today (else run npx tsx tools/theme.ts)', () => {
  const sheet = readFileSync('src/ui-kit/theme/colors.css', 'utf8');
  const colors = [...sheet.matchAll(/--color-([\w-]+): (#\w+);/g)].map(([, name, value]) => [name, value]);
  expect(colors).toEqual(Object.entries(NAMED_COLORS).map(([name, value]) => [name, value.toLowerCase()]));
});
