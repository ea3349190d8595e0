import { exec } from 'node:child_process';
import { readdir, readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

interface Catalogue {
  readonly translations: Readonly<Record<string, string>>;
}
const readCatalogue = async (file: string) => JSON.parse(await readFile(file, 'utf8')) as Catalogue;
const values = (text: string) => [...text.matchAll(/\{\$\w+\}/g)].map(String).sort().join(' ');

/** Compares the texts in the code with the catalogues: what the build lets pass fails here. */
export async function checkTexts(): Promise<void> {
  const folder = join(tmpdir(), `texts-${process.pid}`);
  const extraction = await promisify(exec)(
    `ng extract-i18n --format json --progress false --output-path ${folder} --out-file en.json`,
  );
  const source = new Map(Object.entries((await readCatalogue(`${folder}/en.json`)).translations));
  const workspace = await readFile('angular.json', 'utf8');
  const faults = [...source.keys()]
    .filter((id) => /^\d+$/.test(id))
    .map((id) => `a text without an id: ${source.get(id)}`)
    .concat(ambiguousIds(extraction.stderr));

  const locales = await readdir('src/locales');
  for (const locale of ['zh-Hans', 'zh-Hant'])
    if (!locales.includes(locale)) faults.push(`${locale} has no files`);
  for (const locale of locales) {
    const found = new Map<string, string>();
    for (const name of await readdir(`src/locales/${locale}`)) {
      const file = `src/locales/${locale}/${name}`;
      if (!workspace.includes(`"${file}"`)) faults.push(`${file} is not listed in angular.json`);
      for (const [id, text] of Object.entries((await readCatalogue(file)).translations)) {
        const english = source.get(id);
        if (found.has(id)) faults.push(`${file}: "${id}" stands in two files`);
        else if (english === undefined) faults.push(`${file}: "${id}" is used nowhere`);
        else if (values(english) !== values(text))
          faults.push(`${file}: "${id}" has other values than "${english}"`);
        found.set(id, text);
      }
    }
    for (const id of source.keys()) if (!found.has(id)) faults.push(`${locale}: "${id}" is missing`);
  }
  if (faults.length) throw new Error(`The texts have ${faults.length} faults:\n  ${faults.join('\n  ')}`);
  console.log(`${source.size} texts in ${locales.length + 1} languages`);
}

/**
 * Ids with several English texts, all of which would get one translation. Angular warns of those, too, that differ in the
 * spaces around them alone: they are the same text.
 */
function ambiguousIds(warnings: string): string[] {
  const [, ...entries] = warnings.split('Duplicate messages with id ');
  return entries.flatMap((entry) => {
    const found = [...entry.matchAll(/^ +- "([^]*?)" : /gm)].map(([, text]) =>
      text.replace(/\s+/g, ' ').trim(),
    );
    const texts = [...new Set(found)];
    return texts.length === 1 ? [] : [`${entry.split(':')[0]} has several texts: ${texts.join(' | ')}`];
  });
}
