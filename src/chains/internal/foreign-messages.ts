/**
 * Refuses to sign a text for another app if a chain could read it as a certificate, a transaction or a block: these are
 * signed in the same way.
 */
export function refuseChainDocument(message: string): void {
  if (isCertificate(message)) throw new Error('A certificate cannot be signed as a message.');
  // Transactions and blocks are signed as bytes. The first byte marks the field with their version, and is a control
  // character.
  if ([...message].some((character) => character < ' ' && !LINE_CHARACTERS.includes(character)))
    throw new Error('Only text can be signed as a message.');
}

const LINE_CHARACTERS = '\t\n\r';

/** Whether the text could be a certificate of any kind: they are signed as JSON with a member "body". */
function isCertificate(message: string): boolean {
  try {
    const document = JSON.parse(message) as unknown;
    return typeof document === 'object' && document !== null && 'body' in document;
  } catch {
    return false;
  }
}
