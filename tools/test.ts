import { buildSite } from './build';
import { checkTexts } from './check-texts';
import { ensureChromium } from './chromium';
import { command } from './command';

const steps: readonly [name: string, run: () => unknown][] = [
  ['Format', () => command('prettier --check --log-level warn .')],
  ['Lint', () => command('eslint --max-warnings 0 .')],
  ['Types', () => command('tsc -p . && tsc -p tsconfig.worker.json')],
  ['Unit tests', () => command('vitest run')],
  ['Texts', checkTexts],
  ['Build', () => buildSite('test')],
  ['Sample apps', () => command('ng build --configuration samples --progress false')],
  ['Browser tests', () => command('playwright test', { CHROMIUM_PATH: ensureChromium() })],
];

for (const [name, run] of steps) {
  const started = performance.now();
  console.log(`\n── ${name}`);
  try {
    await run();
  } catch (error) {
    console.error(`\n${name} failed: ${error instanceof Error ? error.message : String(error)}`);
    process.exit(1);
  }
  console.log(`${name}: ${((performance.now() - started) / 1000).toFixed(1)} s`);
}
console.log('\nAll checks passed.');
