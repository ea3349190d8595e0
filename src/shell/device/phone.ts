import { Capacitor } from '@capacitor/core';

/** Whether the app runs on a phone. In a browser, each function here does the nearest thing that a page can do. */
export const onPhone = Capacitor.isNativePlatform();

/** The app's own page in the phone's settings, where a refused permission can be granted. */
export async function openAppSettings(): Promise<void> {
  if (!onPhone) return; // a browser keeps its permissions beside the address, out of a page's reach
  const { NativeSettings, AndroidSettings, IOSSettings } = await import('capacitor-native-settings');
  await NativeSettings.open({
    optionAndroid: AndroidSettings.ApplicationDetails,
    optionIOS: IOSSettings.App,
  });
}

/** Asks the user whether to open the phone's settings after a refusal. */
export type RefusalQuestion = () => Promise<boolean>;
