/*
 * Times the way from one phrase to the accounts of three outside coins and six internal chains,
 * against the least cryptography for it. Both sides start from the text on each call.
 */
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { ed25519 } from '@noble/curves/ed25519.js';
import { HDKey } from '@scure/bip32';
import { mnemonicToSeedWebcrypto } from '@scure/bip39';
import { CaltrisSignUtil } from '#wallet/keys/caltris-sign-util';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import type { BenchRow } from './bench-row';

const phrase = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
/**
 * The numbers are the coin types in the derivation path: Tron uses m/44'/195'/0'/0/0. Two coins
 * share 60, and `bare` derives that path twice.
 */
const outsideCoins = { 'TRX - Tron': 195, 'ETH - Ethereum': 60, 'BSC - Binance Smart Chain': 60 };
const internalPrefixes = ['b', 'b', 'b', 'b', 'b', 'b'];

async function ours(): Promise<void> {
  const service = new MnemonicService(); // a new service has no cached seed
  for (const coinKey of Object.keys(outsideCoins))
    await service.recoveryChainAccountByMnemonic(phrase, coinKey);
  for (const prefix of internalPrefixes) {
    const util = new CaltrisSignUtil(prefix);
    await util.getAddressFromPublicKey((await util.createKeypair(phrase)).publicKey);
  }
}

/** Makes one seed, one derivation for each outside coin, and one public key for each internal chain. */
async function bare(): Promise<void> {
  // Makes the slow seed just once, so `ours` stays within 1.2 only if its service reuses the seed
  // for all three coins.
  const seed = await mnemonicToSeedWebcrypto(phrase);
  for (const type of Object.values(outsideCoins)) HDKey.fromMasterSeed(seed).derive(`m/44'/${type}'/0'/0/0`);
  // The prefix doesn't enter the key, so this computes the same key six times.
  for (const _ of internalPrefixes) ed25519.getPublicKey(sha256(utf8ToBytes(phrase)));
}

export const rows: readonly BenchRow[] = [
  { name: "a phrase to all chains' accounts", ours, bare, atMost: 1.2 },
];
