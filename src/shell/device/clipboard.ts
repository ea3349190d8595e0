import { onPhone } from './phone';

/** A copied secret is there for every app: long enough to be pasted, it is taken back. */
const SECRET_MS = 60_000;

let holdsSecret = false;
let expiry: ReturnType<typeof setTimeout> | undefined;

/** Fails where the system refuses. */
export async function copyText(text: string, isSecret = false): Promise<void> {
  await write(text);
  holdsSecret = isSecret;
  clearTimeout(expiry);
  if (isSecret) expiry = setTimeout(() => void takeBackSecret(), SECRET_MS);
}

/** Empties the clipboard, unless the app has copied something else since. */
export async function takeBackSecret(): Promise<void> {
  if (!holdsSecret) return;
  try {
    await write('');
    holdsSecret = false;
  } catch {
    // A browser lets only the page in front write: it is done when the user returns.
    addEventListener('focus', () => void takeBackSecret(), { once: true });
  }
}

async function write(text: string): Promise<void> {
  if (!onPhone) return navigator.clipboard.writeText(text);
  const { Clipboard } = await import('@capacitor/clipboard');
  await Clipboard.write({ string: text });
}
