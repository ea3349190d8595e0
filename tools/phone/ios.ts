import { readdir, rm } from 'node:fs/promises';
import { join } from 'node:path';
import { build, parse, type PlistValue } from 'plist';
import type { AppFacts } from './android';
import { opaqueLogoPicture, logoPicture } from './pictures';
import type { PluginNeeds } from './plugin-needs';
import { edit, put, replace } from './project-files';
import { LANGUAGES, type Reason, reasons } from './reasons';
import { editXcodeProject } from './xcode-project';

/** Adds everything that this app needs to Capacitor's iOS project. */
export async function completeIos(
  folder: string,
  needs: readonly PluginNeeds[],
  app: AppFacts,
): Promise<void> {
  const target = join(folder, 'App/App');
  const given = [...new Set(needs.flatMap((need) => need.reasons ?? []))];
  await edit(join(target, 'Info.plist'), (text) => info(text, given));
  for (const language of LANGUAGES) {
    const lines = given.map((name) => `"${name}" = "${reasons[name][language]}";\n`);
    await put(join(target, `${language}.lproj/InfoPlist.strings`), lines.join(''));
  }
  await put(join(target, 'PrivacyInfo.xcprivacy'), privacy(needs));
  await edit(join(target, 'AppDelegate.swift'), keepOutOfBackups);
  await editXcodeProject(join(folder, 'App/App.xcodeproj/project.pbxproj'), {
    texts: { name: 'InfoPlist.strings', languages: LANGUAGES },
    files: { 'PrivacyInfo.xcprivacy': 'text.xml' },
    settings: { MARKETING_VERSION: app.version, CURRENT_PROJECT_VERSION: app.build },
    oldestSystem: app.oldest.ios,
  });

  // Capacitor copies this version from the project only at its next run.
  await edit(join(folder, 'App/CapApp-SPM/Package.swift'), (text) =>
    replace(text, [/\.iOS\(\.v\d+\)/, `.iOS(.v${parseInt(app.oldest.ios)})`]),
  );

  const pictures = join(target, 'Assets.xcassets');
  await put(
    join(pictures, 'AppIcon.appiconset/AppIcon-512@2x.png'),
    await opaqueLogoPicture({ corner: 0 }, 1024),
  );
  await putSplash(join(pictures, 'Splash.imageset'));
  await edit(join(target, 'Base.lproj/LaunchScreen.storyboard'), (text) =>
    launchScreen(text, app.splashColor),
  );
}

// Declarations

type Dictionary = Record<string, PlistValue>;

function info(text: string, given: readonly Reason[]): string {
  const others = Object.entries(parse(text) as Dictionary).filter(
    ([key]) => !/^NS\w+UsageDescription$/.test(key),
  );
  const upright = ['UIInterfaceOrientationPortrait'];
  return plist({
    ...Object.fromEntries(others),
    UISupportedInterfaceOrientations: upright,
    // iPads rotate all apps that can share the screen with others.
    'UISupportedInterfaceOrientations~ipad': upright,
    UIRequiresFullScreen: true,
    // The app has no dark mode. A phone in dark mode could draw a white clock on its light pages.
    UIUserInterfaceStyle: 'Light',
    // The app uses only standard cryptography, so Apple need not ask about it at each upload.
    ITSAppUsesNonExemptEncryption: false,
    ...Object.fromEntries(given.map((name) => [name, reasons[name].en])),
  });
}

function privacy(needs: readonly PluginNeeds[]): string {
  const purposes = needs.flatMap((need) => Object.entries(need.privacy ?? {}));
  return plist({
    NSPrivacyTracking: false,
    // The operator's payment services recognise the phone by its device id.
    NSPrivacyCollectedDataTypes: [
      {
        NSPrivacyCollectedDataType: 'NSPrivacyCollectedDataTypeDeviceID',
        NSPrivacyCollectedDataTypeLinked: true,
        NSPrivacyCollectedDataTypeTracking: false,
        NSPrivacyCollectedDataTypePurposes: ['NSPrivacyCollectedDataTypePurposeAppFunctionality'],
      },
    ],
    NSPrivacyAccessedAPITypes: purposes.map(([type, purpose]) => ({
      NSPrivacyAccessedAPIType: type,
      NSPrivacyAccessedAPITypeReasons: [purpose],
    })),
  });
}

const plist = (content: Dictionary): string => `${build(content)}\n`;

/**
 * Adds code that excludes the app's folders from backups at each start: there is no setting for it, and the system may
 * forget the mark.
 */
function keepOutOfBackups(text: string): string {
  if (text.includes('isExcludedFromBackup')) return text;
  const code = `        // Keys stay on the phone: no backup may hold the wallet.
        for name in ["Library", "Documents"] {
            var folder = URL(fileURLWithPath: NSHomeDirectory()).appendingPathComponent(name)
            var values = URLResourceValues()
            values.isExcludedFromBackup = true
            try? folder.setResourceValues(values)
        }
`;
  return replace(text, [/ *\/\/ Override point for customization after application launch\.\n/, code]);
}

// The splash screen

/** The logo has the same size as on the site's splash page. */
const LOGO = 88;

async function putSplash(folder: string): Promise<void> {
  const images = [1, 2, 3].map((scale) => ({
    idiom: 'universal',
    filename: `splash@${scale}x.png`,
    scale: `${scale}x`,
  }));
  const wanted = images.map(({ filename }) => filename);
  const old = (await readdir(folder)).filter((name) => name.endsWith('.png') && !wanted.includes(name));
  await Promise.all(old.map((name) => rm(join(folder, name))));
  for (const [index, name] of wanted.entries()) {
    await put(join(folder, name), await logoPicture({ corner: 22 }, LOGO * (index + 1)));
  }
  const contents = { images, info: { version: 1, author: 'xcode' } };
  await put(join(folder, 'Contents.json'), `${JSON.stringify(contents, null, 2)}\n`);
}

function launchScreen(text: string, color: string): string {
  const [red, green, blue] = color
    .match(/[\da-f]{2}/gi)!
    .map((part) => (parseInt(part, 16) / 255).toFixed(4));
  const ground =
    `<color key="backgroundColor" red="${red}" green="${green}" blue="${blue}" alpha="1"` +
    ' colorSpace="custom" customColorSpace="sRGB"/>';
  return replace(
    text,
    [/contentMode="\w+"/, 'contentMode="center"'],
    [/<color key="backgroundColor"[^>]*\/>/, ground],
    [/<image name="Splash"[^>]*\/>/, `<image name="Splash" width="${LOGO}" height="${LOGO}"/>`],
  );
}
