/*
 * Makes both phone projects once, in a folder named after this process, then checks the files that
 * come out: formats, permissions, privacy reasons, settings and languages. The tests share that
 * folder and run in order, so a test that changes it has to bring it back to the normal build for
 * those after it. What they expect comes partly from the repository itself, namely from the
 * sources of the installed plugins and the site's splash page.
 */
import { cp, mkdir, readdir, readFile, rm, writeFile } from 'node:fs/promises';
import { join } from 'node:path';
import { DOMParser } from '@xmldom/xmldom';
import { parse, parseOpenStep } from 'plist';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { installedPlugins, pluginNeeds } from './plugin-needs';
import { makeProject } from './project';

/** Inside the repository, because Capacitor must find the plugins. */
const ROOT = `.data/phone-test-${process.pid}`;

beforeAll(async () => {
  // Capacitor runs with this folder as its working directory, so it needs its own package.json and
  // configuration there. The tiny page takes the place of a built site.
  await mkdir(join(ROOT, 'www'), { recursive: true });
  await writeFile(join(ROOT, 'www/index.html'), '<!doctype html><head></head>');
  for (const file of ['package.json', 'capacitor.config.json']) await cp(file, join(ROOT, file));
  await makeProject('android', ROOT);
  await makeProject('ios', ROOT);
});
afterAll(() => rm(ROOT, { recursive: true, force: true }));

const readProject = (file: string) => readFile(join(ROOT, file), 'utf8');
const MANIFEST = 'android/app/src/main/AndroidManifest.xml';

/**
 * Latin-1 turns each byte into one character, so pictures and other binary files can be compared
 * as strings without loss. UTF-8 would replace different invalid bytes by the same character and
 * hide a change.
 */
async function allFiles(): Promise<Map<string, string>> {
  const entries = await readdir(ROOT, { recursive: true, withFileTypes: true });
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(entry.parentPath, entry.name));
  return new Map(
    await Promise.all(files.map(async (file) => [file, await readFile(file, 'latin1')] as const)),
  );
}

test('a second run changes nothing, except that it removes permissions that no plugin needs', async () => {
  // Taken before the extra permission goes in, so the comparison at the end succeeds only if the
  // run removes that line again and leaves all other bytes alone.
  const before = await allFiles();
  const manifest = await readProject(MANIFEST);
  const location = '    <uses-permission android:name="android.permission.ACCESS_FINE_LOCATION" />\n';
  await writeFile(join(ROOT, MANIFEST), manifest.replace('</manifest>', `${location}</manifest>`));
  await makeProject('android', ROOT);
  await makeProject('ios', ROOT);
  const after = await allFiles();
  // The names are compared first, because the next check goes through the files that exist
  // afterwards and wouldn't notice a deleted one.
  expect([...after.keys()]).toEqual([...before.keys()]);
  expect([...after].filter(([file, text]) => before.get(file) !== text).map(([file]) => file)).toEqual([]);
});

test('all generated files have a valid format', async () => {
  let read = 0;
  for (const [file, bytes] of await allFiles()) {
    // Gets the file's bytes back from the Latin-1 string and decodes them as UTF-8, which the
    // Chinese texts need.
    const text = Buffer.from(bytes, 'latin1').toString();
    if (/\.(xml|storyboard)$/.test(file)) {
      // Throws at every level, so that even a warning fails the test, and adds the file's name,
      // which the parser doesn't know.
      const onError = (level: string, message: string) => {
        throw new Error(`${file}: ${level}: ${message}`);
      };
      new DOMParser({ onError }).parseFromString(text, 'text/xml');
    } else if (/\.(plist|xcprivacy)$/.test(file)) parse(text);
    else if (/\.(strings|pbxproj)$/.test(file)) parseOpenStep(text);
    else if (/\.json$/.test(file)) JSON.parse(text);
    else continue;
    read++;
  }
  // Without this, the test would also pass if no file matched a format.
  expect(read).toBeGreaterThan(20);
});

test('the projects declare all permissions and reasons that plugins name in their sources', async () => {
  const manifest = await readProject(MANIFEST);
  const info = parse(await readProject('ios/App/App/Info.plist')) as Record<string, string>;
  const privacy = await readProject('ios/App/App/PrivacyInfo.xcprivacy');
  // A match fills just one of the three groups: `android.permission.CAMERA` gives `right` =
  // "CAMERA" and leaves `reason` and `purpose` undefined, so only one of the checks below applies
  // to it.
  const named = /\bpermission\.([A-Z_]+)|\b(NS\w+UsageDescription)\b|\b(NSPrivacyAccessedAPICategory\w+)/g;
  const missing: string[] = [];
  for (const plugin of await installedPlugins()) {
    // The name is in an array because a plain string would be read as a path of properties, split
    // at its dots.
    expect(pluginNeeds, 'a plugin has no row in plugin-needs.ts').toHaveProperty([plugin]);
    const folder = join('node_modules', plugin);
    // The README counts as a source, too, since a plugin may name there what the app itself must
    // declare.
    const sources = (await readdir(folder, { recursive: true })).filter((name) =>
      /^(README\.md|(android|ios)\/.*\.(java|kt|swift|xml))$/.test(name),
    );
    for (const source of sources) {
      for (const [, right, reason, purpose] of (await readFile(join(folder, source), 'utf8')).matchAll(
        named,
      )) {
        // The quotes demand the whole name: a longer permission that begins with the same letters
        // doesn't count.
        if (right && !manifest.includes(`"android.permission.${right}"`)) missing.push(`${plugin}: ${right}`);
        if (reason && !info[reason]) missing.push(`${plugin}: ${reason}`);
        if (purpose && !privacy.includes(purpose)) missing.push(`${plugin}: ${purpose}`);
      }
    }
  }
  expect(missing).toEqual([]);
});

test('a build for an app store lacks the permission to install packages', async () => {
  const installs = async () => (await readProject(MANIFEST)).includes('REQUEST_INSTALL_PACKAGES');
  // Shows that the normal build has this name at all. Otherwise the check for stores would prove
  // nothing.
  expect(await installs()).toBe(true);
  await makeProject('android', ROOT, true);
  expect(await installs()).toBe(false);
  await makeProject('android', ROOT);
});

test('the app allows no backups, no unencrypted traffic and no rotation', async () => {
  const manifest = new DOMParser().parseFromString(await readProject(MANIFEST), 'text/xml');
  // Reads only the first element with this tag. If there is none, the result is undefined and the
  // comparison fails.
  const attribute = (tag: string, name: string) =>
    manifest.getElementsByTagName(tag)[0]?.getAttribute(`android:${name}`);
  expect(attribute('application', 'allowBackup')).toBe('false');
  expect(attribute('application', 'dataExtractionRules')).toBe('@xml/data_extraction_rules');
  expect(attribute('application', 'usesCleartextTraffic')).toBe('false');
  expect(attribute('activity', 'screenOrientation')).toBe('portrait');
  expect(await readProject('ios/App/App/AppDelegate.swift')).toContain('isExcludedFromBackup = true');
  expect(parse(await readProject('ios/App/App/Info.plist'))).toMatchObject({
    UISupportedInterfaceOrientations: ['UIInterfaceOrientationPortrait'],
  });
});

test("the bundle has all languages, and its splash screen the colour of the site's splash page", async () => {
  // The project file is a flat table whose objects name each other by key. The test follows these
  // keys from the resources phase to its build files, from their `fileRef` to the packed file or
  // group, and from the group's children to one path for each language.
  const { objects } = parseOpenStep(await readProject('ios/App/App.xcodeproj/project.pbxproj')) as {
    objects: Record<
      string,
      { isa: string; name?: string; children?: string[]; path?: string; files?: string[]; fileRef?: string }
    >;
  };
  const bundle = Object.values(objects).find(({ isa }) => isa === 'PBXResourcesBuildPhase')!;
  const packed = bundle.files!.map((key) => objects[objects[key].fileRef!]);
  const texts = packed.find(({ name }) => name === 'InfoPlist.strings')!;
  const languages = texts.children!.map((key) => objects[key].path);
  expect(languages).toEqual(['en', 'zh-Hans', 'zh-Hant'].map((name) => `${name}.lproj/InfoPlist.strings`));
  for (const file of languages)
    expect(await readProject(`ios/App/App/${file}`)).toContain('NSFaceIDUsageDescription');
  expect(packed.map(({ path }) => path)).toContain('PrivacyInfo.xcprivacy');

  // The colours are compared as text, so both files must spell the colour alike, including upper
  // and lower case, and the page needs a space after it.
  const [, color] = /<color name="splash">(.*)</.exec(
    await readProject('android/app/src/main/res/values/app.xml'),
  )!;
  expect(await readFile('src/shell/request-router/splash.html', 'utf8')).toContain(`background: ${color} `);
});
