import { pbkdf2, sha, type Bytes } from '#wallet/crypto/digests';
import type { WordList } from './word-lists';

/** The rules of BIP-39. Usual packages support only up to 24 words, but the wallet also creates and reads 36. */
export const bip39 = {
  /** @param random returns `count` fresh bytes from a secure source */
  async generateMnemonic(
    entropyBits: number,
    random: (count: number) => Uint8Array,
    wordlist: WordList,
  ): Promise<string> {
    if (!(entropyBits >= 128)) throw new Error('Invalid entropy');
    const words = await wordsOf(random(entropyBits / 8), wordlist);
    return words.join(wordlist[0] === FIRST_JAPANESE_WORD ? '\u3000' : ' ');
  },

  async validateMnemonic(phrase: string, wordlist: WordList): Promise<boolean> {
    const words = phrase.normalize('NFKD').split(' ');
    const numbers = words.map((word) => wordlist.indexOf(word));
    if (words.length < 12 || words.length % 3 || numbers.includes(-1)) return false;
    const bits = numbers.map((number) => number.toString(2).padStart(11, '0')).join('');
    const entropy = bits.slice(0, (words.length / 3) * 32).match(/.{8}/g)!;
    const expected = await wordsOf(
      Uint8Array.from(entropy, (byte) => parseInt(byte, 2)),
      wordlist,
    );
    return expected.every((word, i) => word === words[i]);
  },

  /** The seed of a phrase: 64 bytes, made with an empty passphrase. */
  mnemonicToSeed: (phrase: string): Promise<Bytes> =>
    pbkdf2('SHA-512', phrase.normalize('NFKD'), 'mnemonic', 2048, 64),
};

const FIRST_JAPANESE_WORD = 'あいこくしん';

/**
 * The words for some entropy. Each stands for 11 bits of the entropy and its checksum, which has one bit for every 4
 * bytes.
 */
async function wordsOf(entropy: Uint8Array, wordlist: WordList): Promise<string[]> {
  const checksum = bitsOf(await sha('SHA-256', entropy)).slice(0, entropy.length / 4);
  return (bitsOf(entropy) + checksum).match(/.{11}/g)!.map((bits) => wordlist[parseInt(bits, 2)]);
}

const bitsOf = (bytes: Uint8Array) => Array.from(bytes, (byte) => byte.toString(2).padStart(8, '0')).join('');
