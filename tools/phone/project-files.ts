import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Writes a file only if its content changes, because the phones' tools rebuild all newer files. */
export async function put(file: string, content: string | Uint8Array): Promise<void> {
  const present = await readFile(file).catch(() => undefined);
  if (present?.equals(Buffer.from(content))) return;
  await mkdir(dirname(file), { recursive: true });
  await writeFile(file, content);
}

export async function edit(file: string, change: (text: string) => string): Promise<void> {
  await put(file, change(await readFile(file, 'utf8')));
}

type Replacement = readonly [pattern: RegExp, by: string | ((found: string) => string)];

/** Throws if a pattern isn't found: another version of Capacitor may make different projects. */
export function replace(text: string, ...replacements: readonly Replacement[]): string {
  return replacements.reduce((all, [pattern, by]) => {
    if (!pattern.test(all)) throw new Error(`The project has no ${String(pattern)}`);
    return all.replace(pattern, (found) => (typeof by === 'string' ? by : by(found)));
  }, text);
}
