import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { addressOf, createKeypair } from '#chain-core/model/accounts/account-keys';
import { LarkspireChainBundleSetup, type TransactionJson } from '#chain-core/node';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { chainTable } from '#chains/vocabulary/chain-table';
import {
  genesisDocumentPath,
  genesisIdentities,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { askAt } from '#operator/fixtures/test-client';

/**
 * Gives an account a pay password on OrvaneV2 and another on Virelle, and a certificate on OrvaneV2, whose id it prints. It
 * runs by itself: the browser tests' own loader cannot read the chain core.
 *   PHRASE="…" PAY_PASSWORD="…" tsx e2e/support/prepare-account.ts <port of the operator>
 */
const { PHRASE: phrase = '', PAY_PASSWORD: payPassword = '' } = process.env;
const ask = askAt(Number(process.argv[2]));

async function openChain(chain: InternalChain) {
  const { dev } = genesisIdentities[chain];
  const path = `/wallet/${chainTable[chain].serverWord}`;
  const document = JSON.parse(await readFile(`src${genesisDocumentPath(dev)}`, 'utf8'));
  const { height } = (await ask<{ height: number }>(`${path}/lastblock`)).result;
  const addressOfSecret = (secret: string) => addressOf(createKeypair(secret).publicKey, dev.bnid);
  return {
    core: await LarkspireChainBundleSetup(document),
    applyBlockHeight: height,
    async send(transaction: TransactionJson): Promise<void> {
      const { success, error } = await ask(`${path}/transactions/broadcast`, transaction);
      if (!success) throw new Error(error?.message);
    },
    /** New addresses get some coins when they are first heard of. */
    async welcome(secret: string): Promise<string> {
      const address = addressOfSecret(secret);
      await ask(`${path}/address/balance`, { address, assetType: dev.assetType });
      return address;
    },
    async hasPayPassword(address: string): Promise<boolean> {
      const { result } = await ask<{ secondPublicKey?: string }>(`${path}/address/info`, { address });
      return Boolean(result.secondPublicKey);
    },
  };
}

async function setPayPassword(chain: InternalChain, newPaySecret: string): Promise<void> {
  const { core, applyBlockHeight, send, welcome, hasPayPassword } = await openChain(chain);
  const address = await welcome(phrase);
  const password = { newPaySecret, fee: 'AUTO', applyBlockHeight };
  await send(
    await core.transactionController.createSignatureTransactionJSON({ mainSecret: phrase }, password),
  );
  while (!(await hasPayPassword(address))) await sleep(100);
}

async function giveCertificate(): Promise<string> {
  const { core, applyBlockHeight, send, welcome } = await openChain(CHAIN_NAME.OrvaneV2);
  const { transaction: transactions, config, time } = core.orvaneCore;
  const issuer = `authority of ${phrase}`;
  const authority = createKeypair(issuer);
  const type = transactions.getTransactionFactory('ISSUE_CERTIFICATE');
  const certificateId = `diploma${Date.now()}`;
  const source = { sourceChainName: config.chainName, sourceChainMagic: config.magic };
  const asset = { [type.recordName]: { ...source, certificateId, type: 2 } };
  const body = {
    version: config.version,
    senderId: await welcome(issuer),
    senderPublicKey: Buffer.from(authority.publicKey).toString('hex'),
    recipientId: await welcome(phrase),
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
  return certificateId;
}

await Promise.all([
  setPayPassword(CHAIN_NAME.OrvaneV2, payPassword),
  setPayPassword(CHAIN_NAME.Virelle, `${payPassword} on Virelle`),
]);
console.log(await giveCertificate());
