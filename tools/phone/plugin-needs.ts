import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Reason } from './reasons';

/** The changes that a plugin needs in the native projects, according to its README and native sources. */
export interface PluginNeeds {
  /** Android's permissions. A number is the last API level that needs the permission. */
  readonly permissions?: Readonly<Record<string, true | number>>;
  /** Android's permissions that app stores refuse, so builds for stores lack them. */
  readonly permissionsOutsideStores?: Readonly<Record<string, true>>;
  /** Attributes of the application in Android's manifest. */
  readonly application?: Readonly<Record<string, string>>;
  /** Folders whose files the app may share with other Android apps, by their names in `file_paths.xml`. */
  readonly sharedFolders?: readonly string[];
  /** Texts that explain why the app needs a right. iPhones stop an app that asks without one. */
  readonly reasons?: readonly Reason[];
  /** Apple's code for the reason why an API is used. */
  readonly privacy?: Readonly<Record<string, string>>;
}

/** Up to Android 10 (API level 29): newer versions let an app save pictures without asking. */
const PUBLIC_FOLDERS = { READ_EXTERNAL_STORAGE: 29, WRITE_EXTERNAL_STORAGE: 29 };

/** Every plugin among the dependencies needs a row, even if it needs nothing. */
export const pluginNeeds: Readonly<Record<string, PluginNeeds>> = {
  '@capacitor/app': {},
  '@capacitor/browser': {},
  '@capacitor/camera': {
    permissions: { CAMERA: true, ...PUBLIC_FOLDERS },
    reasons: [
      'NSCameraUsageDescription',
      'NSPhotoLibraryUsageDescription',
      'NSPhotoLibraryAddUsageDescription',
    ],
  },
  '@capacitor/clipboard': {},
  '@capacitor/device': {},
  // Opens the package of a new version, which is in the app's own folder.
  '@capacitor/file-viewer': {
    permissionsOutsideStores: { REQUEST_INSTALL_PACKAGES: true },
    sharedFolders: ['files-path'],
  },
  '@capacitor/filesystem': {
    permissions: PUBLIC_FOLDERS,
    // For Android 10, which otherwise hides the pictures' folder even from apps with the permission.
    application: { requestLegacyExternalStorage: 'true' },
    privacy: { NSPrivacyAccessedAPICategoryFileTimestamp: 'C617.1' },
  },
  '@capacitor/haptics': { permissions: { VIBRATE: true } },
  '@capacitor/keyboard': {},
  '@capacitor/network': { permissions: { ACCESS_NETWORK_STATE: true } },
  // On Android, hides the app behind the picture "splash", in the style "Splash" (see android.ts).
  '@capacitor/privacy-screen': {},
  // The share sheet's "Save Image" adds to the photo library.
  '@capacitor/share': { reasons: ['NSPhotoLibraryAddUsageDescription'] },
  '@capacitor/splash-screen': {},
  '@capacitor/status-bar': {},
  '@capacitor/toast': {},
  '@capgo/capacitor-native-biometric': {
    permissions: { USE_BIOMETRIC: true },
    reasons: ['NSFaceIDUsageDescription'],
  },
  'capacitor-native-settings': {},
};

/** The names of the dependencies that bring native code. */
export async function installedPlugins(): Promise<string[]> {
  const descriptionOf = async (folder: string) =>
    JSON.parse(await readFile(join(folder, 'package.json'), 'utf8')) as {
      dependencies: Record<string, string>;
      capacitor?: object;
    };
  const names = Object.keys((await descriptionOf('.')).dependencies);
  const packages = await Promise.all(names.map((name) => descriptionOf(join('node_modules', name))));
  return names.filter((_, index) => packages[index].capacitor);
}
