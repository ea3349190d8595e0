/*
 * Extracts the English texts from the code with Angular's tool and holds them against the two
 * Chinese catalogues. `checkTexts` gathers the faults in one list and throws only at the end, so
 * that one run reports them together; `ambiguousIds` adds those that show only in the tool's
 * warnings.
 */
import { exec } from 'node:child_process';
import { readFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { promisify } from 'node:util';

interface Catalogue {
  readonly translations: Readonly<Record<string, string>>;
}
const parse = (json: string) => JSON.parse(json) as Catalogue;
const read = (locale: string) => readFile(`src/locales/${locale}/texts.json`, 'utf8');
export const readCatalogue = async (locale: string) => parse(await read(locale));
/**
 * Sorts the placeholders, so that a translation may reorder them but not drop, add or repeat one:
 * "{$A} of {$B}" has the same values as "{$B}: {$A}".
 */
const values = (text: string) => [...text.matchAll(/\{\$\w+\}/g)].map(String).sort().join(' ');

/** Compares the texts in the code with their translations. Also finds faults that the build ignores. */
export async function checkTexts(): Promise<void> {
  const folder = join(tmpdir(), `texts-${process.pid}`);
  const extraction = await promisify(exec)(
    `ng extract-i18n --format json --progress false --output-path ${folder} --out-file en.json`,
  );
  const source = new Map(Object.entries(parse(await readFile(`${folder}/en.json`, 'utf8')).translations));
  const faults = [...source.keys()]
    .filter((id) => /^\d+$/.test(id))
    .map((id) => `a text without an id: ${source.get(id)}`)
    .concat(ambiguousIds(extraction.stderr));

  const locales = ['zh-Hans', 'zh-Hant'];
  for (const locale of locales) {
    const json = await read(locale);
    const { translations } = parse(json);
    // Takes the ids from the raw file, because `JSON.parse` keeps only the last of two equal keys.
    // This finds only keys that are indented by exactly four spaces.
    const ids = [...json.matchAll(/^ {4}"(.+?)":/gm)].map(([, id]) => id);
    for (const id of ids.filter((id, index) => ids.indexOf(id) < index))
      faults.push(`${locale}: "${id}" is there twice`);
    for (const [id, text] of Object.entries(translations)) {
      const english = source.get(id);
      if (english === undefined) faults.push(`${locale}: "${id}" is used nowhere`);
      else if (values(english) !== values(text))
        faults.push(`${locale}: "${id}" has other values than "${english}"`);
    }
    for (const id of source.keys())
      if (!Object.hasOwn(translations, id)) faults.push(`${locale}: "${id}" is missing`);
  }
  if (faults.length) throw new Error(`The texts have ${faults.length} faults:\n  ${faults.join('\n  ')}`);
  console.log(`${source.size} texts in ${locales.length + 1} languages`);
}

/**
 * Finds ids with several English texts, which would all get the same translation. Ignores Angular's warnings about
 * texts that differ only in spaces.
 */
function ambiguousIds(warnings: string): string[] {
  // Drops what comes before the first heading. Each entry then begins with its id and a colon.
  const [, ...entries] = warnings.split('Duplicate messages with id ');
  return entries.flatMap((entry) => {
    const found = [...entry.matchAll(/^ +- "([^]*?)" : /gm)].map(([, text]) =>
      text.replace(/\s+/g, ' ').trim(),
    );
    const texts = [...new Set(found)];
    // If the copies differed only in spaces, one text is left here.
    return texts.length === 1 ? [] : [`${entry.split(':')[0]} has several texts: ${texts.join(' | ')}`];
  });
}
