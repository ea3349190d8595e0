/*
 * Runs the wallet's steps from "Confirm" to the request in Node, with a fake IndexedDB and
 * prepared answers instead of a server. The setup stores one wallet with its password, and
 * `confirm` then takes a prepared payment through the password check, the signing and the
 * delivery. The other side does only the cryptography of these steps, with the salt and iterations
 * of the stored password, so it too needs the finished setup. The first three imports set up
 * globals that later modules may need while they load, so they stay on top.
 */
import '@angular/compiler';
import 'fake-indexeddb/auto';
import '@angular/localize/init';
import { readFile } from 'node:fs/promises';
import { ed25519 } from '@noble/curves/ed25519.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { utf8ToBytes } from '@noble/hashes/utils.js';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { PAYSECRET_CHECK_RESULT } from '#chains/chain-contract';
import { GENESIS_READER } from '#chains/internal/internal-chain-service';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { TRANSFER_FEES } from '#pages/shared/payment/payment-fees';
import { PAYMENT_DETAILS_PAGE_STATUS } from '#pages/shared/payment/payment-records';
import { PaymentFlow, type PreparedPayment } from '#pages/shared/payment/payment-flow';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { WalletFetchService } from '#wallet/client/wallet-fetch-service';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import { rootInjector } from '#wallet/testing/root-injector';
import type { BenchRow } from './bench-row';

const mnemonic = 'legal winner thank year wave sausage worth useful legal winner thank yellow';
const [password, paysecret] = ['a long password', 'pay with this'];

/** Prepared answers of the server, so that only the wallet's own work is measured. */
const answers: Record<string, unknown> = {
  lastblock: { height: 100, timestamp: 50_000 },
  'transactions/broadcast': 'accepted',
};
/**
 * Drops the first three parts of the path, the empty one before the leading slash included:
 * "/a/b/transactions/broadcast" looks up "transactions/broadcast". An unknown path gives
 * `undefined` instead of an error.
 */
const answer = async (path: string) => answers[path.split('/').slice(3).join('/')];
const services = rootInjector(
  { provide: Environment, useValue: new AppEnvironment('test') },
  { provide: WalletFetchService, useValue: { APP_URL: (path: string) => path, get: answer, post: answer } },
  {
    provide: GENESIS_READER,
    // Reads the asset from the source folder, where the browser would fetch it by the same path.
    useValue: async (path: string) => JSON.parse(await readFile(`src${path}`, 'utf8')),
  },
);
const [wallets, payments] = [services.get(WalletDataStorageService), services.get(PaymentFlow)];

const chain = CHAIN_NAME.Ravelin;
/**
 * The sender's address comes from the mnemonic itself, which is also the payment's `mainSecret`,
 * so the signing key belongs to the sender.
 */
const [senderAddress, receiveAddress] = [mnemonic, 'a friend'].map((secret) =>
  addressOf(createKeypair(secret).publicKey, 'c'),
);
const wallet = { name: 'Bench', chain, symbol: 'RVLN', notMainWalletKey: `${chain}-RVLN` };
const stored = { ...wallet, address: senderAddress, addressKey: `${chain}-${senderAddress}` };
// `confirm` looks this wallet up by chain and address.
await wallets.saveChainWallet(chain, stored);
await wallets.saveWalleterInfo({
  name: 'Bench',
  mnemonic,
  password,
  passwordTips: '',
  lastWalletActivate: stored,
});

/**
 * With 8 decimals, this amount is 1 RVLN. Together with the fee of 5000 it takes 100005000 of the
 * 200000000 in `mainBalance`.
 */
const transfer = { receiveAddress, assetType: 'RVLN', amount: '100000000' };
const payment: PreparedPayment = {
  args: { ...transfer, sendAddress: senderAddress, mainSecret: mnemonic, fee: '5000' },
  detail: {
    ...transfer,
    chain,
    senderAddress,
    fee: '5000',
    symbol: 'RVLN',
    decimals: 8,
    mainBalance: '200000000',
    status: PAYMENT_DETAILS_PAGE_STATUS.TransferDetails,
  },
  fee: payments.feeOf(chain, senderAddress, TRANSFER_FEES),
};

/** Does the main work after a tap on "Confirm": checks the password, signs the payment and sends it. */
async function confirm(): Promise<void> {
  const wallet = await wallets.getChainWalletInfoByChainAndAddress(chain, senderAddress);
  // Throws, so that a failed check stops the run instead of giving a short time.
  if (!(await wallets.verifyWalletPassword(wallet, password))) throw new Error('wrong password');
  const signed = await payments.sign(payment, { status: PAYSECRET_CHECK_RESULT.V2_SUCCESS, paysecret });
  await payments.deliver(signed!);
}

/**
 * Stands in size for the signed message; the signature itself is made over its 32-byte hash.
 */
const bytes = utf8ToBytes(JSON.stringify(payment.args));
/**
 * Two keys, because a payment with a paysecret is signed twice: once with the main secret, once
 * with both joined.
 */
const secretKeys = [mnemonic, `${mnemonic}-${paysecret}`].map((secret) => sha256(utf8ToBytes(secret)));
async function cryptography(): Promise<void> {
  const key = await crypto.subtle.importKey('raw', Buffer.from(password), 'PBKDF2', false, ['deriveBits']);
  const { salt, iterations } = (await wallets.getWalleterInfo())!.password;
  // 256 bits are one SHA-256 output, so PBKDF2 goes through its iterations just once.
  await crypto.subtle.deriveBits(
    { name: 'PBKDF2', hash: 'SHA-256', salt: Buffer.from(salt), iterations },
    key,
    256,
  );
  for (const secretKey of secretKeys) ed25519.sign(sha256(bytes), secretKey);
}

export const rows: readonly BenchRow[] = [
  { name: 'from "Confirm" to the request of a payment', ours: confirm, bare: cryptography, atMost: 2 },
];
