import { onPhone } from './phone';

/**
 * Milliseconds for which a copied secret stays in the clipboard, where other apps can read it: long enough to paste it.
 */
const SECRET_MS = 60_000;

let holdsSecret = false;
let expiry: ReturnType<typeof setTimeout> | undefined;

/** Copies a text. Fails if the system refuses. */
export async function copyText(text: string, isSecret = false): Promise<void> {
  await write(text);
  holdsSecret = isSecret;
  clearTimeout(expiry);
  if (isSecret) expiry = setTimeout(() => void takeBackSecret(), SECRET_MS);
}

/** Removes a copied secret, unless the app has copied something else since. */
export async function takeBackSecret(): Promise<void> {
  if (!holdsSecret) return;
  try {
    await write('');
    holdsSecret = false;
  } catch {
    // A browser lets only the page in front write to the clipboard, so wait until the user returns.
    addEventListener('focus', () => void takeBackSecret(), { once: true });
  }
}

async function write(text: string): Promise<void> {
  if (!onPhone) return navigator.clipboard.writeText(text);
  const { Clipboard } = await import('@capacitor/clipboard');
  await Clipboard.write({ string: text });
}
