import { readdir, readFile } from 'node:fs/promises';
import { checkTexts } from './check-texts';
import { checkUnreached } from './check-unreached';
import { ensureChromium } from './chromium';
import { command } from './command';
import { buildSamples, buildTestSite } from './test-builds';
import { tryToInstallWebKit } from './webkit';

/** Here, the linter and the compiler keep their results, so that the next run has less to check. */
const CACHE = 'node_modules/.cache';

/**
 * The checks, in the order in which `npm test` runs all of them. Those with the parameter `only` can run just some test
 * files.
 */
const steps: Record<string, (only: readonly string[]) => unknown> = {
  format: () => command('prettier --check --log-level warn --cache .'),
  lint: () => command(`eslint --max-warnings 0 --cache --cache-location ${CACHE}/eslint .`),
  types: () =>
    command(
      [
        `tsc -p . --incremental --tsBuildInfoFile ${CACHE}/types.json`,
        'tsc -p tsconfig.worker.json',
        // `ngc` also checks the templates.
        'ngc -p tsconfig.app.json --noEmit',
        'ngc -p tsconfig.samples.json --noEmit',
      ].join(' && '),
    ),
  unreached: checkUnreached,
  unit: (only) => command(['vitest run', ...only].join(' ')),
  texts: checkTexts,
  browser: async (only) => {
    await prepareFor(only);
    await command(['playwright test', ...only].join(' '), { CHROMIUM_PATH: ensureChromium() });
  },
};

const wanted = process.argv.slice(2);
const names = wanted.filter((word) => Object.hasOwn(steps, word));
const only = wanted.filter((word) => !names.includes(word));
if (only.length && !names.some((name) => steps[name].length)) {
  const known = Object.keys(steps).join(', ');
  console.error(
    `"${only[0]}" is no check. The checks are: ${known}. Names of test files can follow "unit" and "browser".`,
  );
  process.exit(1);
}
const failed: string[] = [];
for (const name of names.length ? names : Object.keys(steps)) {
  const started = performance.now();
  console.log(`\n── ${name}`);
  try {
    await steps[name](only);
  } catch (error) {
    console.error(`\n${name} failed: ${error instanceof Error ? error.message : String(error)}`);
    failed.push(name);
  }
  console.log(`${name}: ${((performance.now() - started) / 1000).toFixed(1)} s`);
}
if (failed.length) process.exitCode = 1;
console.log(failed.length ? `\nFailed: ${failed.join(', ')}` : '\nAll checks passed.');

/**
 * Builds the sample apps only if the wanted browser tests use them, and the site unless all these tests use the sample
 * apps. Tries to install WebKit for its test.
 */
async function prepareFor(only: readonly string[]): Promise<void> {
  const files = (await readdir('e2e')).filter((name) => name.endsWith('.spec.ts'));
  const specs = files.filter((name) => !only.length || only.some((part) => name.includes(part)));
  if (specs.includes('webkit.spec.ts')) tryToInstallWebKit();
  const texts = await Promise.all(specs.map((name) => readFile(`e2e/${name}`, 'utf8')));
  const ofSamples = texts.filter((text) => text.includes('SAMPLES_PORT')).length;
  if (ofSamples < specs.length) await buildTestSite();
  if (ofSamples) await buildSamples();
}
