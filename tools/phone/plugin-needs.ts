import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { Reason } from './reasons';

/** What a plugin asks of the projects that it is built into, by its README and its native sources. */
export interface PluginNeeds {
  /** Android's permissions; with a number, for versions up to that API level only. */
  readonly permissions?: Readonly<Record<string, true | number>>;
  /** Android's permissions that app stores refuse: builds for them go without. */
  readonly permissionsOutsideStores?: Readonly<Record<string, true>>;
  /** Attributes of the application in Android's manifest. */
  readonly application?: Readonly<Record<string, string>>;
  /** Folders whose files the app may hand to another app on Android, as `file_paths.xml` names them. */
  readonly sharedFolders?: readonly string[];
  /** Why an iPhone is asked for something: it ends an app that does not say so. */
  readonly reasons?: readonly Reason[];
  /** Apple's number for the purpose for which an interface is used. */
  readonly privacy?: Readonly<Record<string, string>>;
}

/** Android 10: newer ones let an app write its pictures without asking. */
const PUBLIC_FOLDERS = { READ_EXTERNAL_STORAGE: 29, WRITE_EXTERNAL_STORAGE: 29 };

/** A row for each plugin among the dependencies, also for those that need nothing. */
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
  // Opens the package of a new version, which lies among the app's own files.
  '@capacitor/file-viewer': {
    permissionsOutsideStores: { REQUEST_INSTALL_PACKAGES: true },
    sharedFolders: ['files-path'],
  },
  '@capacitor/filesystem': {
    permissions: PUBLIC_FOLDERS,
    // Android 10 alone would hide the folder for pictures even from an app with the permission.
    application: { requestLegacyExternalStorage: 'true' },
    privacy: { NSPrivacyAccessedAPICategoryFileTimestamp: 'C617.1' },
  },
  '@capacitor/haptics': { permissions: { VIBRATE: true } },
  '@capacitor/keyboard': {},
  '@capacitor/network': { permissions: { ACCESS_NETWORK_STATE: true } },
  // Hides the app behind the picture "splash", in the style "Splash" (see android.ts).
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
