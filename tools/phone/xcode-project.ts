import { createHash } from 'node:crypto';
import { project, type XcodeProject } from 'xcode';
import { put } from './project-files';

export interface XcodeAdditions {
  /** Files for the app's bundle: their names, and Xcode's names for their types. */
  readonly files: Readonly<Record<string, string>>;
  /** A file of texts for each language, in the language's folder. */
  readonly texts: { readonly name: string; readonly languages: readonly string[] };
  readonly settings: Readonly<Record<string, string | number>>;
  /** The oldest iOS that the app runs on. */
  readonly oldestSystem: string;
}

interface Reference {
  readonly value: string;
  readonly comment: string;
}
interface Group {
  readonly path?: string;
  readonly children: Reference[];
}

/**
 * Adds files and settings to Xcode's project file: Xcode packs only what it lists. Repeated runs replace the same
 * entries.
 */
export async function editXcodeProject(
  file: string,
  { files, texts, settings, oldestSystem }: XcodeAdditions,
): Promise<void> {
  const xcode = project(file);
  xcode.parseSync();

  const translations = texts.languages.map((language) =>
    define(xcode, 'PBXFileReference', language, {
      fileEncoding: 4,
      lastKnownFileType: 'text.plist.strings',
      name: quoted(language),
      path: quoted(`${language}.lproj/${texts.name}`),
      sourceTree: quoted('<group>'),
    }),
  );
  pack(
    xcode,
    define(xcode, 'PBXVariantGroup', texts.name, {
      children: translations,
      name: texts.name,
      sourceTree: quoted('<group>'),
    }),
  );
  for (const [name, type] of Object.entries(files)) {
    const details = { lastKnownFileType: type, path: name, sourceTree: quoted('<group>') };
    pack(xcode, define(xcode, 'PBXFileReference', name, details));
  }

  const [{ knownRegions }] = all<{ knownRegions: string[] }>(xcode, 'PBXProject');
  for (const language of texts.languages.map(quoted)) {
    if (!knownRegions.some((known) => quoted(known) === language)) knownRegions.push(language);
  }
  for (const { buildSettings } of all<{ buildSettings: Record<string, unknown> }>(
    xcode,
    'XCBuildConfiguration',
  )) {
    if ('PRODUCT_BUNDLE_IDENTIFIER' in buildSettings) Object.assign(buildSettings, settings);
    if ('IPHONEOS_DEPLOYMENT_TARGET' in buildSettings)
      buildSettings['IPHONEOS_DEPLOYMENT_TARGET'] = oldestSystem;
  }
  await put(file, xcode.writeSync());
}

const quoted = (text: string) => (text.startsWith('"') ? text : `"${text}"`);

function all<Kind>(xcode: XcodeProject, section: string): Kind[] {
  const objects = xcode.hash.project.objects[section] ?? {};
  return Object.values(objects).filter((object) => typeof object === 'object') as Kind[];
}

function define(xcode: XcodeProject, section: string, name: string, details: object): Reference {
  const value = keyOf(`${section} ${name}`);
  const objects = (xcode.hash.project.objects[section] ??= {});
  objects[value] = { isa: section, ...details };
  objects[`${value}_comment`] = name;
  return { value, comment: name };
}

/** Adds a file to the app's group and to its bundle. */
function pack(xcode: XcodeProject, file: Reference): void {
  const resource = define(xcode, 'PBXBuildFile', `${file.comment} in Resources`, {
    fileRef: file.value,
    fileRef_comment: file.comment,
  });
  const group = all<Group>(xcode, 'PBXGroup').find(({ path }) => path === 'App')!;
  const [phase] = all<{ files: Reference[] }>(xcode, 'PBXResourcesBuildPhase');
  for (const [list, entry] of [
    [group.children, file],
    [phase.files, resource],
  ] as const) {
    if (!list.some(({ value }) => value === entry.value)) list.push(entry);
  }
}

/** Xcode's keys have 24 hexadecimal digits. The same name always gives the same key. */
const keyOf = (name: string) => createHash('sha256').update(name).digest('hex').slice(0, 24).toUpperCase();
