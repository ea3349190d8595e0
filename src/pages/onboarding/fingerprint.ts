import { Injectable } from '@angular/core';
import { Capacitor } from '@capacitor/core';
import { NativeBiometric } from '#shell/device/biometric';
import { ToastPlugin } from '#shell/device/feedback';
import type { AvailableResult, BiometricOptions } from '@capgo/capacitor-native-biometric';

/** Why a check failed, as Android numbers it; other numbers are the plugin's own. */
export const BiometricCode = {
  noMatch: 0,
  /** Too many attempts: locked for half a minute. */
  lockedOut: 7,
  /** Disabled until the user resets it. */
  disabled: 9,
  /** The phone keeps no key for a finger any more: the next password brings it back. */
  keyLost: 21,
} as const;

const CODE_OF_PLUGIN: Record<string, number> = {
  10: BiometricCode.noMatch,
  4: BiometricCode.lockedOut,
  2: BiometricCode.disabled,
};

export interface BiometricResult {
  readonly success: boolean;
  readonly code?: number;
  readonly errorDetail?: string;
}

/** The phone's fingerprint check. */
@Injectable({ providedIn: 'root' })
export class NativeBiometricAdaptor {
  async isAvailable(): Promise<Pick<AvailableResult, 'isAvailable'>> {
    return Capacitor.isPluginAvailable('NativeBiometric')
      ? NativeBiometric.isAvailable()
      : { isAvailable: false };
  }

  /** @param check asks for the finger, and may need it for more than an answer */
  async verifyIdentity(
    options: BiometricOptions,
    check: (options: BiometricOptions) => Promise<void> = (prompt) => NativeBiometric.verifyIdentity(prompt),
  ): Promise<BiometricResult> {
    try {
      await check({ reason: options.title, ...options });
      return { success: true };
    } catch (error) {
      const { message, code } = error as { message: string; code?: string };
      if (/authentication failed/i.test(message)) return { success: false, code: BiometricCode.noMatch };
      // Without a number the phone has not even asked.
      if (!code || Number.isNaN(Number(code))) throw error;
      return { success: false, code: CODE_OF_PLUGIN[code] ?? Number(code), errorDetail: message };
    }
  }
}

/** When the phone locked its fingerprint check, in ms; forgotten with the run. */
export const FINGERPRINT_INTERVAL_SESSION_KEY = '👆INGERPRINT_INTERVAL';
/** Present once the phone has disabled the check. */
export const FINGERPRINT_PROHIBITION_OF_USE = '👆INGERPRINT_PROHIBITION_OF_USE';
const LOCKED_SECONDS = 30;

/** False while the phone's check is locked after too many attempts, which the user is told. */
export function checkFingerprintTimestamp(): boolean {
  const lockedAt = Number(sessionStorage.getItem(FINGERPRINT_INTERVAL_SESSION_KEY));
  const seconds = Math.floor((Date.now() - lockedAt) / 1000);
  if (!lockedAt || seconds >= LOCKED_SECONDS) return true;
  tellToWait(LOCKED_SECONDS - seconds);
  return false;
}

function tellToWait(seconds: number): void {
  void ToastPlugin.show($localize`:@@fingerprint.wait:Please try again in ${seconds}:seconds: seconds`);
}

/** Asks for the finger, and remembers what the phone says about further attempts. */
export async function askForFingerprint(
  adaptor: NativeBiometricAdaptor,
  check?: (options: BiometricOptions) => Promise<void>,
): Promise<BiometricResult> {
  const options = {
    maxAttempts: 5,
    title: $localize`:@@fingerprint.title:Verify Fingerprint`,
    negativeButtonText: $localize`:@@fingerprint.cancel:Cancel`,
  };
  const result = await adaptor.verifyIdentity(options, check);
  if (result.code === BiometricCode.lockedOut) {
    sessionStorage.setItem(FINGERPRINT_INTERVAL_SESSION_KEY, String(Date.now()));
    tellToWait(LOCKED_SECONDS);
  }
  if (result.code === BiometricCode.disabled) localStorage.setItem(FINGERPRINT_PROHIBITION_OF_USE, '1');
  return result;
}
