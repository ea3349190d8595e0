import { createHash } from 'node:crypto';
import { cp, mkdir, readdir, readFile, rename, rm, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pathToFileURL } from 'node:url';
import { gzipSync } from 'node:zlib';
import { build as bundle } from 'esbuild';
import type { BuildKind } from '#shell/framework/build-settings';
import { command } from './command';
import { withPolicy } from './content-policy';

/** The most bytes that the first page of a locale may have, compressed and without the digests of all files. */
const FIRST_PAGE_BYTES = 180_000;
const DIGESTS = /<script type="importmap">[^]*?<\/script>/;
const ROUTES = 'src/pages/routes.ts';
const ROUTER = 'src/shell/request-router';
/** Code that only hosts of the chain core need. The app must not contain it. */
const HOST_CODE = /^(src\/chain-core\/(node\.ts|(host|blocks|verify|network)\/)|node_modules\/ws\/)/;

/** Capacitor packs this folder, so only releases are built into it. */
const RELEASE = 'www';

/** Builds the whole site into a folder: the locales' folders, the splash page with its loader, the request router. */
export async function buildSite(
  kind: BuildKind,
  site = kind === 'production' ? RELEASE : 'dist',
): Promise<void> {
  const old = site === RELEASE ? [''] : ['locales', 'assets', 'metadata.json'];
  await Promise.all(old.map((name) => rm(join(site, name), { recursive: true, force: true })));
  await command(`ng build --configuration ${kind} --output-path ${site} --stats-json`);
  const outputs = await takeReport(join(site, 'browser-stats.json'));
  checkNoHostCode(outputs);
  await rename(join(site, 'browser'), join(site, 'locales'));

  const version = (JSON.parse(await readFile('package.json', 'utf8')) as { version: string }).version;
  const channel = process.env['APP_CHANNEL'] ?? 'beta';
  const pages = new Map([[join(site, 'index.html'), `${ROUTER}/splash.html`]]);
  const locales: Record<string, string[]> = {};
  for (const locale of await readdir(join(site, 'locales'))) {
    const folder = join(site, 'locales', locale);
    pages.set(`${folder}/index.html`, `${folder}/index.html`);
    locales[locale] = await readdir(folder, { recursive: true });
  }
  const texts = await Promise.all([...pages.values()].map(readPage));
  const filledIn = texts.map((text) =>
    text
      .replaceAll('%version%', version)
      .replaceAll('%channel%', channel)
      .replace('%filesOfTabs%', filesOf(outputs, [ROUTES, 'src/pages/wallet/tabs/tabs.ts']))
      .replace('%filesOfBeginning%', filesOf(outputs, [ROUTES, 'src/pages/onboarding/mnemonic-page.ts'])),
  );
  const guarded = withPolicy(filledIn.map(putBaseFirst), { kind, channel });
  await Promise.all([...pages.keys()].map((page, index) => writeFile(page, guarded[index])));
  for (const locale of Object.keys(locales)) await checkFirstPage(join(site, 'locales', locale));
  await mkdir(join(site, 'assets'), { recursive: true });
  await cp('src/assets', join(site, 'assets'), { recursive: true });
  await cp(`${ROUTER}/too-old.html`, join(site, 'too-old.html'));

  // Paths that the request router leaves alone: assets, local files on phones, and the operator of test builds.
  const untouched = ['/assets', '/_capacitor_file_', ...(kind === 'production' ? [] : ['/operator/'])];
  await bundle({
    entryPoints: { loader: `${ROUTER}/loader.ts`, 'service-worker': `${ROUTER}/service-worker.ts` },
    outdir: site,
    bundle: true,
    minify: true,
    format: 'esm',
    target: 'es2021',
    define: { UNTOUCHED_PREFIXES: JSON.stringify(untouched) },
  });
  if (kind === 'production') await printPlaceholders(join(site, 'locales/en-US'));
  // Written last, so that only a complete build has it.
  await writeFile(join(site, 'metadata.json'), JSON.stringify({ version, locales }));
}

/**
 * Reads a page, and replaces the digests in its import map by shorter ones: a locale's page has hundreds, and they
 * can't be compressed.
 */
async function readPage(path: string): Promise<string> {
  const page = await readFile(path, 'utf8');
  const names = [...page.matchAll(/"\.\/([\w-]+\.js)":"sha384-/g)].map(([, name]) => name!);
  const digests = new Map(
    await Promise.all(
      names.map(async (name): Promise<[string, string]> => {
        const file = await readFile(join(dirname(path), name));
        return [name, createHash('sha256').update(file).digest('base64')];
      }),
    ),
  );
  return page.replaceAll(/"\.\/([\w-]+\.js)":"sha384-[^"]+"/g, (_, name: string) => {
    return `"./${name}":"sha256-${digests.get(name)}"`;
  });
}

/** Moves the import map, which has the files' digests, behind `<base>`: its addresses are relative to that. */
function putBaseFirst(page: string): string {
  const [map = ''] = DIGESTS.exec(page) ?? [];
  return page.replace(map, '').replace(/<base [^>]*>/, (base) => `${base}\n    ${map}`);
}

/** The bundler's report about the files that it has made. */
type Outputs = Readonly<
  Record<
    string,
    {
      readonly entryPoint?: string;
      readonly inputs: Readonly<Record<string, { readonly bytesInOutput: number }>>;
      readonly imports: readonly { readonly path: string; readonly kind: string }[];
    }
  >
>;

/** Reads the bundler's report and deletes it, because it doesn't belong to the site. */
async function takeReport(path: string): Promise<Outputs> {
  const { outputs } = JSON.parse(await readFile(path, 'utf8')) as { outputs: Outputs };
  await rm(path);
  return outputs;
}

/** The files that must be loaded before these sources can run, except the app's main file. */
function filesOf(outputs: Outputs, sources: readonly string[]): string {
  const files = new Set<string>();
  const add = (file: string): void => {
    const output = outputs[file];
    if (!output || files.has(file) || output.entryPoint === 'src/shell/main.ts') return;
    files.add(file);
    for (const { path, kind } of output.imports) if (kind === 'import-statement') add(path);
  };
  for (const source of sources) {
    const entry = Object.keys(outputs).find((file) => outputs[file]!.entryPoint === source);
    if (!entry) throw new Error(`${source} has no file of its own`);
    add(entry);
  }
  return [...files].join(' ');
}

function checkNoHostCode(outputs: Outputs): void {
  const inputs = Object.values(outputs).flatMap((output) => Object.entries(output.inputs));
  const astray = inputs.filter(([file, { bytesInOutput }]) => bytesInOutput > 0 && HOST_CODE.test(file));
  if (astray.length) {
    const files = [...new Set(astray.map(([file]) => file))];
    throw new Error(`The app must not contain what only hosts need:\n  ${files.join('\n  ')}`);
  }
}

async function checkFirstPage(folder: string): Promise<void> {
  // Leaves out the digests of all files: they add more than 10 kB, even if the first page has little code.
  const page = (await readFile(`${folder}/index.html`, 'utf8')).replace(DIGESTS, '');
  const files = new Set([...page.matchAll(/(?:src|href)="([\w-]+\.(?:js|css))"/g)].map((match) => match[1]));
  const parts = await Promise.all([...files].map((file) => readFile(join(folder, file))));
  const bytes = [Buffer.from(page), ...parts].reduce((sum, part) => sum + gzipSync(part).length, 0);
  console.log(`${folder}: first page ${(bytes / 1000).toFixed(0)} kB compressed`);
  if (bytes > FIRST_PAGE_BYTES)
    throw new Error(`${folder}: the first page is over ${FIRST_PAGE_BYTES / 1000} kB`);
}

/** Prints the settings that must be filled in before a release. */
async function printPlaceholders(folder: string): Promise<void> {
  const files = (await readdir(folder)).filter((name) => name.endsWith('.js'));
  const texts = await Promise.all(files.map((name) => readFile(join(folder, name), 'utf8')));
  const left = new Set(texts.flatMap((text) => text.match(/[\w:/.-]+\.example\b[\w/.-]*/g) ?? []));
  if (left.size > 0)
    console.warn(`\nTo fill in before a release (see README.md):\n  ${[...left].sort().join('\n  ')}\n`);
}

// `npx tsx tools/build.ts test /tmp/site`
if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  await buildSite((process.argv[2] ?? 'production') as BuildKind, process.argv[3]);
}
