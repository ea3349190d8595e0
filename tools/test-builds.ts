import { readdir, stat, utimes } from 'node:fs/promises';
import { join } from 'node:path';
import { buildSite } from './build';
import { command } from './command';

const SETTINGS = [
  'angular.json',
  'package.json',
  'package-lock.json',
  'tsconfig.json',
  'tsconfig.app.json',
  'tsconfig.samples.json',
  'tools/build.ts',
  'tools/content-policy.ts',
];

/** Builds the site that the local operator serves, if a source has changed. */
export async function buildTestSite(): Promise<void> {
  await refresh('dist/metadata.json', ['src'], () => buildSite('test'));
}

/** Builds the sample apps of the browser tests, if a source has changed. */
export async function buildSamples(): Promise<void> {
  const build = () => command('ng build --configuration samples --progress false');
  await refresh('dist/samples/en-US/index.html', ['src', 'e2e/samples'], build);
}

/**
 * Builds if a source or setting is newer than the file `built`. Dates that file back to the start of the build, because
 * sources may change during the build.
 */
async function refresh(built: string, sources: readonly string[], build: () => Promise<void>): Promise<void> {
  const timeOf = async (path: string) => (await stat(path)).mtimeMs;
  const builtAt = await timeOf(built).catch(() => -Infinity);
  const inside = await Promise.all(
    sources.map(async (folder) => {
      const names = await readdir(folder, { recursive: true });
      return names.filter((name) => !name.endsWith('.test.ts')).map((name) => join(folder, name));
    }),
  );
  const times = await Promise.all([...SETTINGS, ...sources, ...inside.flat()].map(timeOf));
  if (times.every((time) => time <= builtAt)) return;
  const started = new Date();
  await build();
  await utimes(built, started, started);
}
