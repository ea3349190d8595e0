/*
 * Turns the text of an import into a path relative to the project root, with forward slashes, and
 * checks the disk for it.
 */
import { existsSync, readFileSync, statSync } from 'node:fs';
import { dirname, join, relative, sep } from 'node:path';

export const root = join(import.meta.dirname, '../..');
const { imports } = JSON.parse(readFileSync(join(root, 'package.json'), 'utf8'));

/** Returns the project file that an import names, or undefined if there is none, as for packages. */
export function resolveImport(from, source) {
  let target;
  if (source.startsWith('.'))
    target = relative(root, join(root, dirname(from), source))
      .split(sep)
      .join('/');
  else if (source.startsWith('#')) {
    const [key, rest] = [source.slice(0, source.indexOf('/')), source.slice(source.indexOf('/') + 1)];
    target = imports[`${key}/*`]?.slice(2).replace('*.ts', rest);
  }
  if (!target) return undefined;
  return [target, `${target}.ts`, `${target}/index.ts`].find((file) => {
    const path = join(root, file);
    // A folder doesn't count, so its `index.ts` gets its turn.
    return existsSync(path) && statSync(path).isFile();
  });
}
