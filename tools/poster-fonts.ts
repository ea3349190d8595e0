import { mkdtemp, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { pathToFileURL } from 'node:url';
import subsetFont from 'subset-font';
import { readCatalogue } from './check-texts';
import { command } from './command';

// Reduces the fonts of the share posters to the characters in their texts. Fonts and characters are committed, so run
// this (`npx tsx tools/poster-fonts.ts`) only after a change of a text `poster.…`.

const FONTS = 'src/assets/fonts/poster';
const CHARACTERS = 'tools/poster-characters.json';

/** Packages that are installed only while this tool runs, because they are large. */
const sources = {
  latin: '@fontsource/inter@5.3.1/inter-latin',
  'zh-Hans': '@fontsource/noto-sans-sc@5.3.1/noto-sans-sc-chinese-simplified',
  'zh-Hant': '@fontsource/noto-sans-tc@5.3.0/noto-sans-tc-chinese-traditional',
};

/** All printable characters of ASCII, for codes, addresses and numbers. */
const ascii = Array.from({ length: 95 }, (_, index) => String.fromCharCode(32 + index)).join('');

/** The characters in the texts of a locale's posters that aren't in ASCII. */
export async function posterCharacters(locale: string): Promise<string> {
  const { translations } = await readCatalogue(locale);
  const texts = Object.entries(translations).filter(([id]) => id.startsWith('poster.'));
  const used = new Set(texts.map(([, text]) => text).join(''));
  return [...used]
    .filter((character) => !ascii.includes(character))
    .sort()
    .join('');
}

export async function committedCharacters(): Promise<Record<string, string>> {
  return JSON.parse(await readFile(CHARACTERS, 'utf8')) as Record<string, string>;
}

async function main(): Promise<void> {
  const characters: Record<string, string> = { latin: `${ascii}“”—…` };
  for (const locale of await readdir('src/locales')) characters[locale] = await posterCharacters(locale);
  const folder = await mkdtemp(join(tmpdir(), 'poster-fonts-'));
  try {
    const packages = Object.values(sources).map((source) => source.slice(0, source.lastIndexOf('/')));
    await command(`npm install --prefix ${folder} --ignore-scripts --no-audit ${packages.join(' ')}`);
    for (const [name, source] of Object.entries(sources)) {
      const [scope, version, file] = source.split('/');
      const files = join(folder, 'node_modules', scope, version.split('@')[0], 'files');
      for (const weight of [400, 700]) {
        const whole = await readFile(join(files, `${file}-${weight}-normal.woff2`));
        const cut = await subsetFont(whole, characters[name], { targetFormat: 'woff2' });
        await writeFile(`${FONTS}/${name}-${weight}.woff2`, cut);
      }
    }
  } finally {
    await rm(folder, { recursive: true });
  }
  await writeFile(CHARACTERS, `${JSON.stringify(characters, undefined, 2)}\n`);
}

if (import.meta.url === pathToFileURL(process.argv[1]).href) await main();
