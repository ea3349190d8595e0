import { Capacitor, registerPlugin } from '@capacitor/core';
import type {
  AccessControl,
  AvailableResult,
  BiometricOptions,
  SetDataOptions,
} from '@capgo/capacitor-native-biometric';

/** The texts with which the phone asks for a fingerprint or a face. */
export type FingerprintPrompt = Pick<BiometricOptions, 'reason' | 'title' | 'negativeButtonText'>;

/**
 * Makes a text readable only with the fingerprints and faces that the phone knows when the text is stored. If an
 * Android phone refuses such a key, the plugin makes one that later fingerprints can use, too. This is a copy of the
 * plugin's constant, because an import would add the plugin's code to the first page.
 */
export const BIOMETRY_CURRENT_SET = 1 satisfies AccessControl.BIOMETRY_CURRENT_SET;

/** Stores texts under the protection of Android's Keystore or the iPhone's Keychain. Reading a missing text fails. */
export interface PhoneSecrets {
  getData(options: { key: string }): Promise<{ value: string }>;
  /** @param options.accessControl lets only `getSecureData` read the text, which asks for a fingerprint or a face */
  setData(options: Pick<SetDataOptions, 'key' | 'value' | 'accessControl'>): Promise<void>;
  getSecureData(options: { key: string } & FingerprintPrompt): Promise<{ value: string }>;
  deleteData(options: { key: string }): Promise<void>;
  /** Whether a text is stored, even if it cannot be read at the moment. */
  isDataSaved(options: { key: string }): Promise<{ isSaved: boolean }>;
  isAvailable(): Promise<Pick<AvailableResult, 'isAvailable'>>;
}

/** Uses only the plugin's native side: its substitute for browsers accepts everybody. */
export const NativeBiometric = registerPlugin<
  PhoneSecrets & {
    verifyIdentity(options: BiometricOptions): Promise<void>;
  }
>('NativeBiometric');

/** Whether the device can check the user's fingerprint or face. */
export async function hasBiometry(): Promise<boolean> {
  return Capacitor.isPluginAvailable('NativeBiometric') && (await NativeBiometric.isAvailable()).isAvailable;
}
