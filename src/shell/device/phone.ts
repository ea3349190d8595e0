import { Capacitor } from '@capacitor/core';

/** Whether this is the packed app on a phone. In a browser, the functions in this folder do what a page can. */
export const onPhone = Capacitor.isNativePlatform();

/** Opens the app's page in the phone's settings, where the user can grant a refused permission. */
export async function openAppSettings(): Promise<void> {
  if (!onPhone) return; // a page cannot open the browser's permissions
  const { NativeSettings, AndroidSettings, IOSSettings } = await import('capacitor-native-settings');
  await NativeSettings.open({
    optionAndroid: AndroidSettings.ApplicationDetails,
    optionIOS: IOSSettings.App,
  });
}

/** Asks the user whether to open the phone's settings after a refusal. */
export type RefusalQuestion = () => Promise<boolean>;
