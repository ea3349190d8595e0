import { writeFileSync } from 'node:fs';
import { NAMED_COLORS } from '#ui-kit/theme/named-colors';

/** `npx tsx tools/theme.ts` writes the named colours as Tailwind's theme. */
const colors = Object.entries(NAMED_COLORS).map(
  ([name, value]) => `  --color-${name}: ${value.toLowerCase()};\n`,
);
writeFileSync(
  'src/ui-kit/theme/colors.css',
  `/* Written by tools/theme.ts from NAMED_COLORS. */\n@theme {\n${colors.join('')}}\n`,
);
