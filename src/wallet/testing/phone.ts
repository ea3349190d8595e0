import type { NativeBiometric } from '#shell/device/biometric';

/** An error as the plugin's native side throws it. */
const refusal = (message: string, code?: string) => Object.assign(new Error(message), { code });

/** Misread fingerprints in a row that lock the phone's sensor. */
const MOST_MISREADS = 5;

/**
 * A fake phone that stores texts unless it is broken, and returns them unless it is locked. It answers like the plugin
 * on Android. But with `isActive` false, it refuses fingerprints, as an iPhone does before the app is active.
 */
export function phone({ isBroken = false, hasStrongCheck = true } = {}) {
  const texts = new Map<string, string>();
  /** Texts that need a fingerprint, with the fingerprints that the phone must still know. */
  const textsForFinger = new Map<string, { readonly value: string; readonly fingers?: string }>();
  let misreads = 0;

  /** @param attempts after how many misread fingers the plugin gives up */
  function readFinger(attempts: number): void {
    if (own.fingers.length === 0) throw refusal('No fingerprints enrolled.', '3');
    while (!own.lockOut && attempts-- > 0) {
      if (own.fingers.includes(own.finger)) return void (misreads = 0);
      if (++misreads === MOST_MISREADS) own.lockOut = 'for a while';
    }
    if (own.lockOut === 'for good') throw refusal('Too many attempts. Fingerprint sensor disabled.', '2');
    if (own.lockOut) throw refusal('Too many attempts. Try again later.', '4');
    throw refusal('Too many failed attempts', '4');
  }

  const own: typeof NativeBiometric & {
    isLocked: boolean;
    /** The fingerprints that the phone knows. There are none without a screen lock. */
    fingers: string[];
    isActive: boolean;
    /** The finger on the sensor. */
    finger: string;
    /** The sensor is locked: for half a minute, or until the owner types the phone's own password. */
    lockOut?: 'for a while' | 'for good';
  } = {
    isLocked: false,
    isActive: true,
    fingers: ['own'],
    finger: 'own',
    async getData({ key }) {
      const value = texts.get(key);
      if (value === undefined) throw refusal('No data found');
      if (own.isLocked) throw refusal('Failed to get data');
      return { value };
    },
    async isDataSaved({ key }) {
      return { isSaved: texts.has(key) || textsForFinger.has(key) };
    },
    async setData({ key, value, accessControl }) {
      if (accessControl && !(hasStrongCheck && own.fingers.length)) throw refusal('Failed to save data');
      if (isBroken) return;
      if (!accessControl) texts.set(key, value);
      else textsForFinger.set(key, { value, fingers: accessControl === 1 ? String(own.fingers) : undefined });
    },
    async getSecureData({ key }) {
      const stored = textsForFinger.get(key);
      if (!stored) throw refusal('No protected data found', '21');
      if (!own.isActive) throw refusal('Failed to retrieve data: -25308', '0');
      if (stored.fingers !== undefined && stored.fingers !== String(own.fingers)) {
        textsForFinger.delete(key);
        throw refusal('Biometric enrollment changed', '0');
      }
      readFinger(1);
      return { value: stored.value };
    },
    async deleteData({ key }) {
      texts.delete(key);
      textsForFinger.delete(key);
    },
    async isAvailable() {
      return { isAvailable: own.fingers.length > 0 };
    },
    async verifyIdentity({ maxAttempts = 1 }) {
      if (!own.isActive) throw refusal('User interaction is required.', '13');
      readFinger(maxAttempts);
    },
  };
  return own;
}
