import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { GROUND_COLORS, type LogoShape } from '../app-logo';
import { logoPicture } from './pictures';
import type { PluginNeeds } from './plugin-needs';
import { edit, put, replace } from './project-files';

export interface AppFacts {
  /** Such as "1.5.2". */
  readonly version: string;
  /** A whole number that grows with the version. */
  readonly build: number;
  /** The colour behind the logo while the app starts. */
  readonly splashColor: string;
  /** The oldest versions that the app supports. */
  readonly oldest: { readonly webView: number; readonly ios: string };
  readonly isForStore: boolean;
}

/** Adds everything that this app needs to Capacitor's Android project. */
export async function completeAndroid(
  folder: string,
  needs: readonly PluginNeeds[],
  app: AppFacts,
): Promise<void> {
  const main = join(folder, 'app/src/main');
  const resources = join(main, 'res');
  await edit(join(main, 'AndroidManifest.xml'), (text) => manifest(text, needs, app));
  await edit(join(main, 'assets', 'capacitor.config.json'), (text) => config(text, app));
  await edit(join(folder, 'app/build.gradle'), (text) =>
    replace(
      text,
      [/versionCode \d+/, `versionCode ${app.build}`],
      [/versionName ".*"/, `versionName "${app.version}"`],
    ),
  );
  for (const [file, text] of Object.entries(resourceFiles(app, needs)))
    await put(join(resources, file), text);
  await removeOldSplash(resources);
  for (const [density, scale] of Object.entries(DENSITIES)) {
    for (const { file, size, shape } of PICTURES) {
      const picture = await logoPicture(shape, size * scale);
      await put(join(resources, file.replace('*', density)), picture);
    }
  }
}

// The manifest

const APPLICATION = {
  // Keys stay on the phone: no backups, and no transfers to another phone (since Android 12, these need the rules).
  allowBackup: 'false',
  fullBackupContent: 'false',
  dataExtractionRules: '@xml/data_extraction_rules',
  usesCleartextTraffic: 'false',
};
const ACTIVITY = { screenOrientation: 'portrait' };

function manifest(text: string, needs: readonly PluginNeeds[], { isForStore }: AppFacts): string {
  const application = Object.assign({}, APPLICATION, ...needs.map((need) => need.application)) as Attributes;
  const permissions = Object.assign(
    { INTERNET: true },
    ...needs.flatMap((need) => [need.permissions, isForStore ? {} : need.permissionsOutsideStores]),
  ) as Record<string, true | number>;
  const lines = Object.entries(permissions).map(([name, upTo]) => {
    // `tools:replace` makes this limit win if a library's own manifest has another one.
    const limit =
      upTo === true ? '' : ` android:maxSdkVersion="${upTo}" tools:replace="android:maxSdkVersion"`;
    return `    <uses-permission android:name="android.permission.${name}"${limit} />\n`;
  });
  // Phones without a camera can install the app, too.
  if (permissions['CAMERA']) {
    lines.push('    <uses-feature android:name="android.hardware.camera" android:required="false" />\n');
  }
  const bare = text.replace(/ *<uses-(permission|feature)\b[^>]*>\n/g, '');
  return replace(
    bare,
    [
      /<manifest\b[^>]*>/,
      (tag) => withAttributes(tag, { 'xmlns:tools': 'http://schemas.android.com/tools' }),
    ],
    [/<application\b[^>]*>/, (tag) => withAttributes(tag, named(application))],
    [/<activity\b[^>]*>/, (tag) => withAttributes(tag, named(ACTIVITY))],
    [/<\/manifest>/, (tag) => lines.join('') + tag],
  );
}

/** On an older web view, the app shows too-old.html. */
function config(text: string, { oldest }: AppFacts): string {
  const settings = {
    ...(JSON.parse(text) as object),
    android: { minWebViewVersion: oldest.webView },
    server: { errorPath: 'too-old.html' },
  };
  return `${JSON.stringify(settings, null, 2)}\n`;
}

type Attributes = Readonly<Record<string, string>>;

const named = (attributes: Attributes): Attributes =>
  Object.fromEntries(Object.entries(attributes).map(([name, value]) => [`android:${name}`, value]));

/** Sets attributes of a tag. Each new one gets its own line if the others have one. */
function withAttributes(tag: string, attributes: Attributes): string {
  const [gap] = /\n\s+(?=.*$)/.exec(tag) ?? [' '];
  return Object.entries(attributes).reduce((all, [name, value]) => {
    const attribute = `${name}="${value}"`;
    const present = new RegExp(`${name}="[^"]*"`);
    return present.test(all) ? all.replace(present, attribute) : all.replace(/>$/, `${gap}${attribute}>`);
  }, tag);
}

// Resources

const DOMAINS = ['root', 'file', 'database', 'sharedpref', 'external'];
const nothing = DOMAINS.map((domain) => `<exclude domain="${domain}" path="." />`).join('');

const resource = (body: string) => `<?xml version="1.0" encoding="utf-8"?>\n${body}\n`;
const ANDROID = 'xmlns:android="http://schemas.android.com/apk/res/android"';

const icon = resource(`<adaptive-icon ${ANDROID}>
    <background android:drawable="@drawable/ic_launcher_background" />
    <foreground android:drawable="@mipmap/ic_launcher_foreground" />
    <monochrome android:drawable="@mipmap/ic_launcher_foreground" />
</adaptive-icon>`);

function resourceFiles({ splashColor }: AppFacts, needs: readonly PluginNeeds[]): Record<string, string> {
  const folders = ['external-path', 'cache-path', ...needs.flatMap((need) => need.sharedFolders ?? [])];
  const splash = `
        <item name="windowSplashScreenBackground">@color/splash</item>
        <item name="windowSplashScreenAnimatedIcon">@drawable/splash_icon</item>`;
  return {
    'xml/file_paths.xml': resource(`<paths>
${folders.map((kind) => `    <${kind} name="${kind}" path="." />`).join('\n')}
</paths>`),
    'xml/data_extraction_rules.xml': resource(`<data-extraction-rules>
    <cloud-backup>${nothing}</cloud-backup>
    <device-transfer>${nothing}</device-transfer>
</data-extraction-rules>`),
    // Screen readers read title_activity_auth_activity when the phone asks for a fingerprint.
    'values/app.xml': resource(`<resources>
    <color name="splash">${splashColor}</color>
    <color name="behind_page">#757575</color>
    <string name="title_activity_auth_activity">@string/app_name</string>
</resources>`),
    // Up to Android 9, `behind_page` is grey: there it shows behind the system's bars, whose icons are white on some
    // pages and black on others. Since Android 10, it can show while the keyboard opens.
    'values-v29/app.xml': resource(`<resources>
    <color name="behind_page">#ffffff</color>
</resources>`),
    // Capacitor and the privacy screen need the styles by these names. The styles are light, because the app has no
    // dark mode. Before Android 12, the splash screen fades out in the style of the running app, so that style needs
    // its settings, too.
    'values/styles.xml': resource(`<resources>
    <style name="AppTheme" parent="Theme.AppCompat.Light.DarkActionBar" />
    <style name="AppTheme.NoActionBar" parent="Theme.AppCompat.Light.NoActionBar">
        <item name="android:background">@null</item>${splash}
        <item name="android:windowBackground">@color/behind_page</item>
    </style>
    <style name="AppTheme.NoActionBarLaunch" parent="Theme.SplashScreen">${splash}
        <item name="postSplashScreenTheme">@style/AppTheme.NoActionBar</item>
    </style>
    <style name="Splash" parent="AppTheme.NoActionBar" />
</resources>`),
    'drawable/splash.xml': resource(`<layer-list ${ANDROID}>
    <item android:drawable="@color/splash" />
    <item android:drawable="@drawable/splash_icon" android:width="288dp" android:height="288dp" android:gravity="center" />
</layer-list>`),
    'drawable/ic_launcher_background.xml': resource(`<shape ${ANDROID}>
    <gradient android:startColor="${GROUND_COLORS[0]}" android:endColor="${GROUND_COLORS[1]}" android:angle="315" />
</shape>`),
    'mipmap-anydpi-v26/ic_launcher.xml': icon,
    'mipmap-anydpi-v26/ic_launcher_round.xml': icon,
  };
}

/** Deletes Capacitor's splash pictures: they have the same name as our drawable/splash.xml, which fits all sizes. */
async function removeOldSplash(resources: string): Promise<void> {
  const folders = (await readdir(resources)).filter((name) => name.startsWith('drawable'));
  await Promise.all(folders.map((name) => rm(join(resources, name, 'splash.png'), { force: true })));
}

// Pictures

const DENSITIES = { mdpi: 1, hdpi: 1.5, xhdpi: 2, xxhdpi: 3, xxxhdpi: 4 };

/** Sizes in dp. */
const PICTURES: readonly { file: string; size: number; shape: LogoShape }[] = [
  // Up to Android 7.
  { file: 'mipmap-*/ic_launcher.png', size: 48, shape: { corner: 22, margin: 4 } },
  { file: 'mipmap-*/ic_launcher_round.png', size: 48, shape: { corner: 44, margin: 4 } },
  // Newer launchers show only the middle 72 of the 108, in their own shape.
  { file: 'mipmap-*/ic_launcher_foreground.png', size: 108, shape: { margin: 22 } },
  // The logo has the same size as on the site's splash page.
  { file: 'drawable-*/splash_icon.png', size: 288, shape: { corner: 22, margin: 100 } },
];
