import { Capacitor, registerPlugin } from '@capacitor/core';
import type {
  AccessControl,
  AvailableResult,
  BiometricOptions,
  SetDataOptions,
} from '@capgo/capacitor-native-biometric';

/** What the phone says when it asks for the finger. */
export type FingerprintPrompt = Pick<BiometricOptions, 'reason' | 'title' | 'negativeButtonText'>;

/** The fingers that the phone knows now; its value in the plugin, whose code stays out of the first page. */
export const BIOMETRY_CURRENT_SET = 1 satisfies AccessControl.BIOMETRY_CURRENT_SET;

/** Texts under the Keystore of Android or in the Keychain of iOS. Without anything to read, reading fails. */
export interface PhoneSecrets {
  getData(options: { key: string }): Promise<{ value: string }>;
  /** @param options.accessControl keeps the text for `getSecureData` alone, which asks for the finger */
  setData(options: Pick<SetDataOptions, 'key' | 'value' | 'accessControl'>): Promise<void>;
  getSecureData(options: { key: string } & FingerprintPrompt): Promise<{ value: string }>;
  deleteData(options: { key: string }): Promise<void>;
  /** True for a stored text that cannot be read at the moment, too. */
  isDataSaved(options: { key: string }): Promise<{ isSaved: boolean }>;
  isAvailable(): Promise<Pick<AvailableResult, 'isAvailable'>>;
}

/** The plugin's native side alone: its substitute for browsers accepts everybody. */
export const NativeBiometric = registerPlugin<
  PhoneSecrets & {
    verifyIdentity(options: BiometricOptions): Promise<void>;
  }
>('NativeBiometric');

/** Whether the device knows a finger or a face at the moment. */
export async function hasFinger(): Promise<boolean> {
  return Capacitor.isPluginAvailable('NativeBiometric') && (await NativeBiometric.isAvailable()).isAvailable;
}
