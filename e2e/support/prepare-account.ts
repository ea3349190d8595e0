import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { LarkspireChainBundleSetup, type TransactionJson } from '#chain-core/node';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { genesisDocumentPath, genesisIdentities } from '#chains/vocabulary/genesis-identities';
import { askAt } from '#operator/fixtures/test-client';

/**
 * Gives an account on OrvaneV2 a pay password and a certificate, whose id it prints. It runs by itself: the browser
 * tests' own loader cannot read the chain core.
 *   PHRASE="…" PAY_PASSWORD="…" tsx e2e/support/prepare-account.ts <port of the operator>
 */
const { PHRASE: phrase = '', PAY_PASSWORD: payPassword = '' } = process.env;
const ask = askAt(Number(process.argv[2]));
const { dev } = genesisIdentities[CHAIN_NAME.OrvaneV2];
const path = '/wallet/orvanev2';

const send = async (transaction: TransactionJson): Promise<void> => {
  const { success, error } = await ask(`${path}/transactions/broadcast`, transaction);
  if (!success) throw new Error(error?.message);
};
/** New addresses get some coins when they are first heard of. */
const welcome = (address: string) => ask(`${path}/address/balance`, { address, assetType: dev.assetType });

const document = JSON.parse(await readFile(`src${genesisDocumentPath(dev)}`, 'utf8'));
const { transactionController, orvaneCore } = await LarkspireChainBundleSetup(document);
const { height: applyBlockHeight } = (await ask<{ height: number }>(`${path}/lastblock`)).result;

const address = addressOf(createKeypair(phrase).publicKey, dev.bnid);
await welcome(address);
const secrets = { mainSecret: phrase };
const password = { newPaySecret: payPassword, fee: 'AUTO', applyBlockHeight };
await send(await transactionController.createSignatureTransactionJSON(secrets, password));
const isSet = async () =>
  (await ask<{ secondPublicKey?: string }>(`${path}/address/info`, { address })).result.secondPublicKey;
while (!(await isSet())) await sleep(100);

const authority = createKeypair(`authority of ${phrase}`);
const senderId = addressOf(authority.publicKey, dev.bnid);
await welcome(senderId);
const { transaction: transactions, config, time } = orvaneCore;
const type = transactions.getTransactionFactory('ISSUE_CERTIFICATE');
const certificateId = `diploma${Date.now()}`;
const source = { sourceChainName: config.chainName, sourceChainMagic: config.magic };
const asset = { [type.recordName]: { ...source, certificateId, type: 2 } };
const body = {
  version: config.version,
  senderId,
  senderPublicKey: Buffer.from(authority.publicKey).toString('hex'),
  recipientId: address,
  rangeType: 0,
  range: [],
  fee: '100000',
  timestamp: time.getTimestamp(),
  fromMagic: config.magic,
  toMagic: config.magic,
  applyBlockHeight,
  effectiveBlockHeight: applyBlockHeight + 50,
  remark: {},
  storage: type.storageOf(asset),
};
const issue = await transactions.createTransaction('ISSUE_CERTIFICATE', body, asset, authority);
await send(issue.toJSON());
console.log(certificateId);
