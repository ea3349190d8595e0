import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { dirname } from 'node:path';

/** Leaves a file alone that is so already: the phones' tools build again whatever is newer. */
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

/** Fails where there is nothing to replace: the projects of another Capacitor may look different. */
export function replace(text: string, ...replacements: readonly Replacement[]): string {
  return replacements.reduce((all, [pattern, by]) => {
    if (!pattern.test(all)) throw new Error(`The project has no ${String(pattern)}`);
    return all.replace(pattern, (found) => (typeof by === 'string' ? by : by(found)));
  }, text);
}
