import type { PhoneSecrets } from '#shell/device/biometric';

/** A phone that keeps texts, unless it is broken, and gives them out, unless it is locked. */
export function phone({ isBroken = false, hasStrongCheck = true } = {}) {
  const texts = new Map<string, string>();
  const textsForFinger = new Map<string, string>();
  const own: PhoneSecrets & { isLocked: boolean; finger: 'own' | 'of somebody else' } = {
    isLocked: false,
    finger: 'own',
    async getData({ key }) {
      const value = texts.get(key);
      if (value === undefined || own.isLocked) throw new Error('Failed to get data');
      return { value };
    },
    async isDataSaved({ key }) {
      return { isSaved: texts.has(key) || textsForFinger.has(key) };
    },
    async setData({ key, value, accessControl }) {
      if (accessControl && !hasStrongCheck) throw new Error('Failed to save data');
      if (!isBroken) (accessControl ? textsForFinger : texts).set(key, value);
    },
    async getSecureData({ key }) {
      const value = textsForFinger.get(key);
      if (value === undefined) throw Object.assign(new Error('No protected data found'), { code: '21' });
      if (own.finger !== 'own') throw Object.assign(new Error('Authentication failed'), { code: '10' });
      return { value };
    },
    async deleteData({ key }) {
      texts.delete(key);
      textsForFinger.delete(key);
    },
  };
  return own;
}
