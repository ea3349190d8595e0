/*
 * Compares the creation of a whole transfer with only the hashing and signing in it. The core is
 * set up once from the genesis document, and each call of `transfer` then starts from the same
 * arguments.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { RavelinBundleSetup, type GenesisDocument } from '#chain-core/node';
import genesis from '../../src/assets/genesis/ravelin-RRJJO.json';
import type { BenchRow } from './bench-row';

const mainSecret = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
const core = await RavelinBundleSetup(genesis as unknown as GenesisDocument);
const { accountBaseHelper, transaction: transactionCore } = core.orvaneCore;
const args = {
  secrets: { mainSecret },
  transaction: { fee: '1200', recipientId: await accountBaseHelper.getAddressFromSecret('recipient') },
  assetInfo: { sourceChainMagic: core.getMagic(), assetType: core.getAssetType(), amount: '100000000' },
};
const transfer = () => core.transactionController.createTransferTransactionJSON(args);
/**
 * Made once in advance, so that `bare` has the bytes of a real transfer to hash.
 */
const finished = await transactionCore.recombineTransaction(await transfer());

export const rows: readonly BenchRow[] = [
  {
    name: 'create and sign a transfer',
    ours: transfer,
    // Derives the key from the secret's text on each call, because `transfer` gets the text as
    // well.
    bare: () => ed25519.sign(sha256(finished.getBytes()), sha256(utf8ToBytes(mainSecret))),
    atMost: 1.5,
  },
];
