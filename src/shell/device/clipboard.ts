import { onPhone } from './phone';

/**
 * Milliseconds until the app tries to remove a copied secret from the clipboard, where other apps can read it: long
 * enough to paste it. When the app locks, for example, it does not wait that long.
 */
const SECRET_MS = 60_000;

/** Marks that the app has copied a secret. The mark is in the session storage, so that it survives a reload. */
const SECRET_MARK = 'SECRET_IN_CLIPBOARD';

let expiry: ReturnType<typeof setTimeout> | undefined;

/** Copies a text. Fails if the system refuses. */
export async function copyText(text: string, isSecret = false): Promise<void> {
  await write(text);
  clearTimeout(expiry);
  if (!isSecret) return sessionStorage.removeItem(SECRET_MARK);
  sessionStorage.setItem(SECRET_MARK, 'true');
  expiry = setTimeout(() => void takeBackSecret(), SECRET_MS);
}

/**
 * Empties the clipboard if the last text that the app copied in this session was a secret. In a browser, that may have
 * to wait for the next tap.
 */
export async function takeBackSecret(): Promise<void> {
  if (sessionStorage.getItem(SECRET_MARK) === null) return;
  // Without a recent tap, browsers may refuse to write, or ask the user for a permission.
  if (onPhone || navigator.userActivation?.isActive !== false) {
    try {
      await write('');
      return sessionStorage.removeItem(SECRET_MARK);
    } catch {
      // The next tap tries again.
    }
  }
  // In the capture phase, this runs before a button that copies something else.
  addEventListener('click', takeBackAtTap, { once: true, capture: true });
}

const takeBackAtTap = () => void takeBackSecret();

async function write(text: string): Promise<void> {
  if (!onPhone) return navigator.clipboard.writeText(text);
  const { Clipboard } = await import('@capacitor/clipboard');
  await Clipboard.write({ string: text });
}
