import { readdir, readFile } from 'node:fs/promises';
import { resolveImport } from './lint/imports.js';

/** The files with which the app, its style sheet and the operator begin. */
const STARTS = [
  'src/shell/main.ts',
  'src/shell/older-engines.ts',
  'src/shell/request-router/loader.ts',
  'src/shell/request-router/service-worker.ts',
  'src/ui-kit/theme/tailwind-colors.ts',
  'operator/main.ts',
];
const IMPORT = /(?:\bfrom\s+|\bimport\s*\(?\s*|\bnew URL\(\s*)['"]([^'"]+)['"]/g;

/**
 * Refuses code in `src/`, except tests, that neither the app nor the operator imports, unless ARCHITECTURE.md lists it
 * under "Kept for others". Also refuses entries of that list that are in use.
 */
export async function checkUnreached(): Promise<void> {
  const reached = new Set<string>();
  const waiting = [...STARTS];
  for (let file = waiting.pop(); file; file = waiting.pop()) {
    if (reached.has(file)) continue;
    reached.add(file);
    if (!file.endsWith('.ts')) continue;
    for (const [, source] of (await readFile(file, 'utf8')).matchAll(IMPORT)) {
      const target = resolveImport(file, source);
      if (target) waiting.push(target);
    }
  }
  const unreached = (await readdir('src', { recursive: true }))
    .map((name) => `src/${name.replaceAll('\\', '/')}`)
    .filter((file) => /\.ts$/.test(file) && !/\.test\.ts$|\/testing\//.test(file) && !reached.has(file));

  const [, section = ''] = (await readFile('ARCHITECTURE.md', 'utf8')).split('## Kept for others');
  const kept = [...section.split('\n## ', 1)[0].matchAll(/`(src\/[^`]+)`/g)].map(([, path]) => path);
  const faults = [
    ...unreached
      .filter((file) => !kept.some((path) => file.startsWith(path)))
      .map((file) => `${file}: no program imports it. Delete it, or add it to the list`),
    ...kept
      .filter((path) => !unreached.some((file) => file.startsWith(path)))
      .map((path) => `${path} is in use: remove it from the list`),
  ];
  if (faults.length) throw new Error(`"Kept for others" in ARCHITECTURE.md:\n  ${faults.join('\n  ')}`);
}
