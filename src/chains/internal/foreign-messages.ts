/**
 * Another app may ask for signatures, which are made as the chain's own are: of a text that the chain would read as a
 * certificate, a transaction or a block, none is made.
 */
export function refuseChainDocument(message: string): void {
  if (isCertificate(message)) throw new Error('A certificate cannot be signed as a message.');
  // The bytes of whatever a chain signs begin with such a character: the tag of the version.
  if ([...message].some((character) => character < ' ' && !LINE_CHARACTERS.includes(character)))
    throw new Error('Only text can be signed as a message.');
}

const LINE_CHARACTERS = '\t\n\r';

/** Of every kind: what its makers sign is a JSON text with the certificate's body. */
function isCertificate(message: string): boolean {
  try {
    const document = JSON.parse(message) as unknown;
    return typeof document === 'object' && document !== null && 'body' in document;
  } catch {
    return false;
  }
}
