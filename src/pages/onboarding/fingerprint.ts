import { Injectable } from '@angular/core';
import { AppPlugin } from '#shell/device/app';
import { hasBiometry, NativeBiometric } from '#shell/device/biometric';
import { ToastPlugin } from '#shell/device/feedback';
import type { AvailableResult, BiometricOptions } from '@capgo/capacitor-native-biometric';

/** Why a fingerprint check has failed. A result may also contain another code, which is then the plugin's own. */
export const BiometricCode = {
  /** The finger or face was not recognised, or the check failed for an unknown reason. */
  again: 0,
  /** Too many attempts: locked for half a minute. */
  wait: 7,
  /** The phone has disabled its fingerprint check. */
  off: 9,
  /** The phone no longer has the key, usually because fingerprints were added or removed. */
  lost: 21,
} as const;

/** The plugin's refusals by code and text. The plugin's own texts are always English. The first match counts. */
const REFUSALS: readonly [code: string, text: RegExp, meaning: number][] = [
  ['4', /^Too many failed attempts$/, BiometricCode.again], // from the plugin: the phone may allow more attempts
  ['4', /./, BiometricCode.wait],
  ['2', /./, BiometricCode.off],
  ['10', /./, BiometricCode.again],
  ['0', /enrollment changed|crypto object unavailable/i, BiometricCode.lost],
  ['21', /./, BiometricCode.lost],
];

export interface BiometricResult {
  readonly success: boolean;
  readonly code?: number;
  readonly errorDetail?: string;
}

/** The phone's check of the user's fingerprint or face. */
@Injectable({ providedIn: 'root' })
export class NativeBiometricAdaptor {
  async isAvailable(): Promise<Pick<AvailableResult, 'isAvailable'>> {
    return { isAvailable: await hasBiometry() };
  }

  /** @param check asks for the finger or face, and may decrypt a key with it */
  async verifyIdentity(
    options: BiometricOptions,
    check: (options: BiometricOptions) => Promise<void> = (prompt) => NativeBiometric.verifyIdentity(prompt),
  ): Promise<BiometricResult> {
    try {
      await check({ reason: options.title, ...options });
      return { success: true };
    } catch (error) {
      const { message, code } = error as { message: string; code?: string };
      if (/authentication failed/i.test(message)) return { success: false, code: BiometricCode.again };
      // Errors without a number say nothing about the finger.
      if (!code || Number.isNaN(Number(code))) throw error;
      const refusal = REFUSALS.find(([known, text]) => known === code && text.test(message));
      return { success: false, code: refusal?.[2] ?? Number(code), errorDetail: message };
    }
  }
}

/** When the phone locked its fingerprint check, in ms since 1970. Forgotten when the app ends. */
export const FINGERPRINT_INTERVAL_SESSION_KEY = '👆INGERPRINT_INTERVAL';
/** The name of the `localStorage` entry that is set when the phone disables the check. */
export const FINGERPRINT_PROHIBITION_OF_USE = '👆INGERPRINT_PROHIBITION_OF_USE';
const LOCKED_SECONDS = 30;

/**
 * Whether the half minute after too many attempts is over. If not, tells the user how long to wait.
 */
export function checkFingerprintTimestamp(): boolean {
  const lockedAt = Number(sessionStorage.getItem(FINGERPRINT_INTERVAL_SESSION_KEY));
  const seconds = Math.floor((Date.now() - lockedAt) / 1000);
  // If the clock has been set back since, nobody knows how long to wait.
  if (!lockedAt || seconds < 0 || seconds >= LOCKED_SECONDS) return true;
  tellToWait(LOCKED_SECONDS - seconds);
  return false;
}

function tellToWait(seconds: number): void {
  void ToastPlugin.show($localize`:@@fingerprint.wait:Please try again in ${seconds}:seconds: seconds`);
}

/** Asks for the finger or face, and remembers what the phone says about further attempts. */
export async function askForFingerprint(
  adaptor: NativeBiometricAdaptor,
  check?: (options: BiometricOptions) => Promise<void>,
): Promise<BiometricResult> {
  const options = {
    maxAttempts: 5,
    title: $localize`:@@fingerprint.title:Verify Fingerprint`,
    negativeButtonText: $localize`:@@fingerprint.cancel:Cancel`,
  };
  await AppPlugin.whenActive();
  const result = await adaptor.verifyIdentity(options, check);
  if (result.code === BiometricCode.wait) {
    sessionStorage.setItem(FINGERPRINT_INTERVAL_SESSION_KEY, String(Date.now()));
    tellToWait(LOCKED_SECONDS);
  }
  if (result.code === BiometricCode.off) localStorage.setItem(FINGERPRINT_PROHIBITION_OF_USE, '1');
  return result;
}
