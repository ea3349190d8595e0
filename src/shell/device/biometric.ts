import { registerPlugin } from '@capacitor/core';
import type { AvailableResult, BiometricOptions } from '@capgo/capacitor-native-biometric';

/** Texts under the Keystore of Android or in the Keychain of iOS. Without anything to read, reading fails. */
export interface PhoneSecrets {
  getData(options: { key: string }): Promise<{ value: string }>;
  setData(options: { key: string; value: string }): Promise<void>;
  /** True for a stored text that cannot be read at the moment, too. */
  isDataSaved(options: { key: string }): Promise<{ isSaved: boolean }>;
}

/** The plugin's native side alone: its substitute for browsers accepts everybody. */
export const NativeBiometric = registerPlugin<
  PhoneSecrets & {
    isAvailable(): Promise<AvailableResult>;
    verifyIdentity(options: BiometricOptions): Promise<void>;
  }
>('NativeBiometric');
