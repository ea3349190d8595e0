/*
 * Sends transactions to a running operator and waits where a later step needs their effect. Each
 * task opens its chain first, which yields a chain core for building transactions and a few
 * requests bound to that chain's path. Pay passwords come first, then the certificate and the
 * offers side by side. Those later transactions are signed by helper accounts whose secrets are
 * derived from the phrase, so the new pay password plays no part in them.
 */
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
import { askAt } from '#operator/testing/test-client';

// Prepares an account for the browser tests: sets a pay password on OrvaneV2 and another on Virelle. On OrvaneV2, the
// account also gets a certificate, and another account offers digital properties for sale and sends it a gift. Prints
// the certificate, the offers and the gift as JSON. This script runs as its own process, because the loader of the
// browser tests cannot read all of the chain core.
//   PHRASE="…" PAY_PASSWORD="…" tsx e2e/support/prepare-account.ts <port of the operator>
const { PHRASE: phrase = '', PAY_PASSWORD: payPassword = '' } = process.env;
/**
 * The port is the first argument after the script's own path.
 */
const ask = askAt(Number(process.argv[2]));

/**
 * Each call builds its own core and reads the height once, so all transactions of one task share
 * the same starting height.
 */
async function openChain(chain: InternalChain) {
  const { dev } = genesisIdentities[chain];
  const path = `/wallet/${chainTable[chain].serverWord}`;
  // The path is relative to the working directory, so the script has to start in the project's
  // root.
  const document = JSON.parse(await readFile(`src${genesisDocumentPath(dev)}`, 'utf8'));
  const { height } = (await ask<{ height: number }>(`${path}/lastblock`)).result;
  const addressOfSecret = (secret: string) => addressOf(createKeypair(secret).publicKey, dev.bnid);
  return {
    core: await LarkspireChainBundleSetup(document),
    applyBlockHeight: height,
    // Turns a refusal into an exception, which ends the script. Success means only that the
    // operator accepted the broadcast; whoever needs the transaction in a block has to wait for it
    // separately.
    async send(transaction: TransactionJson): Promise<void> {
      const { success, error } = await ask(`${path}/transactions/broadcast`, transaction);
      if (!success) throw new Error(error?.message);
    },
    /** Asks for an address's balance, so that the operator gives it some coins. */
    async welcome(secret: string): Promise<string> {
      // The address depends on the chain's own prefix as well as on the secret, so it is derived
      // per chain.
      const address = addressOfSecret(secret);
      await ask(`${path}/address/balance`, { address, assetType: dev.assetType });
      return address;
    },
    /** Waits for the block with the transaction, and returns the block's signature. */
    async blockOf({ signature }: TransactionJson): Promise<string> {
      // Repeats until the transaction turns up, without a limit on the number of attempts.
      for (;;) {
        // The height is read again in each round, because the block with the transaction may be
        // newer than the last search.
        const { height: maxHeight } = (await ask<{ height: number }>(`${path}/lastblock`)).result;
        const found = await ask<{ trs: { height: number }[] }>(`${path}/transactions/query`, {
          maxHeight,
          signature,
        });
        const [transaction] = found.result.trs;
        // An empty result means that the transaction is in no block yet. Once found, its own
        // height leads to the block.
        if (transaction) {
          const { height } = transaction;
          const { result } = await ask<{ blocks: { signature: string }[] }>(`${path}/block/query`, {
            height,
          });
          return result.blocks[0]!.signature;
        }
        await sleep(500);
      }
    },
    async hasPayPassword(address: string): Promise<boolean> {
      const { result } = await ask<{ secondPublicKey?: string }>(`${path}/address/info`, { address });
      return Boolean(result.secondPublicKey);
    },
  };
}

/**
 * The account is welcomed before it sends anything, because the transaction costs a fee.
 */
async function setPayPassword(chain: InternalChain, newPaySecret: string): Promise<void> {
  const { core, applyBlockHeight, send, welcome, hasPayPassword } = await openChain(chain);
  const address = await welcome(phrase);
  const password = { newPaySecret, fee: 'AUTO', applyBlockHeight };
  await send(
    await core.transactionController.createSignatureTransactionJSON({ mainSecret: phrase }, password),
  );
  // The account's record shows a second public key only after the chain has applied the
  // transaction, so this is the proof that the password is in force.
  while (!(await hasPayPassword(address))) await sleep(100);
}

async function giveCertificate(): Promise<string> {
  const { core, applyBlockHeight, send, welcome } = await openChain(CHAIN_NAME.OrvaneV2);
  const { transaction: transactions, config, time } = core.orvaneCore;
  // The same phrase gives the same issuer on every run, and one that differs from the receiving
  // account.
  const issuer = `authority of ${phrase}`;
  const authority = createKeypair(issuer);
  const type = transactions.getTransactionFactory('ISSUE_CERTIFICATE');
  // The time keeps the identifiers of repeated runs apart.
  const certificateId = `diploma${Date.now()}`;
  const source = { sourceChainName: config.chainName, sourceChainMagic: config.magic };
  // The record's key is taken from the transaction type, and the same object later supplies the
  // storage entry, so the two agree.
  const asset = { [type.recordName]: { ...source, certificateId, type: 2 } };
  // The transaction is valid for a window of 50 blocks from the height read at the start: at
  // height 120, it runs from 120 to 170.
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

export interface FriendsThings {
  readonly offer: TransactionJson;
  /** An offer of several things, each for the same price. */
  readonly offers: TransactionJson;
  readonly gift: TransactionJson;
  readonly blockOfGift: string;
}

async function offerThings(): Promise<FriendsThings> {
  const { core, applyBlockHeight, send, welcome, blockOf } = await openChain(CHAIN_NAME.OrvaneV2);
  const { exchangeTransactionCtrl: exchanges } = core;
  const mainSecret = `friend of ${phrase}`;
  const friend = await welcome(mainSecret);
  const options = { fee: 'AUTO', applyBlockHeight, recipientId: friend };
  // Broadcasts a transaction and returns the very one that was sent, so its signature can be
  // searched for later.
  const sent = async (made: Promise<TransactionJson>) => {
    await send(await made);
    return made;
  };

  // The factory's identifier becomes part of each property's name, so a new one per run keeps the
  // names of all three new as well.
  const factoryId = `f${Date.now().toString(36)}`;
  const money = { entityFrozenAssetPrealnum: '0', purchaseAssetPrealnum: '0' };
  const entityFactory = { factoryId, entityPrealnum: '10', ...money };
  // The factory goes out before the properties, which refer to it.
  await sent(exchanges.createIssueEntityFactoryTransactionJSON({ mainSecret }, options, entityFactory));
  // With the factory "fabc", the first name is "m_fabc_pear".
  const ids = ['pear', 'plum', 'fig'].map((name) => `m_${factoryId}_${name}`);
  const entityStructList = ids.map((entityId) => ({ entityId, taxAssetPrealnum: '0' }));
  const entities = { entityFactoryPossessor: friend, entityFactory, entityStructList };
  await sent(exchanges.createIssueEntityMultiTransactionJSON({ mainSecret }, options, entities));

  const [chainName, magic, assetType] = [core.getChainName(), core.getMagic(), core.getAssetType()];
  const taxInformation = { taxCollector: friend, taxAssetPrealnum: '0' };
  // The pear goes into the single offer, and the plum and the fig into the joint one, so no
  // property is offered twice.
  const [pear, ...others] = ids.map((toExchangeAssetType) => ({
    toExchangeChainName: chainName,
    toExchangeSource: magic,
    toExchangeParentAssetType: 3,
    toExchangeAssetType,
    toExchangeAssetPrealnum: '1',
    taxInformation,
  }));
  const price = {
    beExchangeChainName: chainName,
    beExchangeSource: magic,
    beExchangeParentAssetType: 5,
    beExchangeAssetType: assetType,
    beExchangeAssetPrealnum: '20000000',
  };
  // The offers name no recipient; the gift below adds one to the same options.
  const open = { fee: 'AUTO', applyBlockHeight };
  const offer = await sent(
    exchanges.createToExchangeAnyTransactionJSON({ mainSecret }, open, { ...pear!, ...price }),
  );
  const offers = await sent(
    exchanges.createToExchangeAnyMultiTransactionJSON({ mainSecret }, open, others, price),
  );
  const present = { sourceChainName: chainName, sourceChainMagic: magic, parentAssetType: 5, assetType };
  // One grab in total, so the gift is used up when the account takes it.
  const gift = await sent(
    exchanges.createGiftAnyTransactionJSON(
      { mainSecret },
      { ...open, recipientId: await welcome(phrase) },
      { ...present, amount: '30000000', totalGrabableTimes: 1, giftDistributionRule: 0 },
    ),
  );
  // Waiting for the gift's block also delays the output until the gift can be found on the chain.
  return { offer, offers, gift, blockOfGift: await blockOf(gift) };
}

// The two run at once because they concern different chains. The passwords differ too: "tulip" on
// the first becomes "tulip on Virelle" on the second.
await Promise.all([
  setPayPassword(CHAIN_NAME.OrvaneV2, payPassword),
  setPayPassword(CHAIN_NAME.Virelle, `${payPassword} on Virelle`),
]);
const [certificate, things] = await Promise.all([giveCertificate(), offerThings()]);
// The caller gets one JSON object, with the certificate's identifier beside the offers, the gift
// and its block.
console.log(JSON.stringify({ certificate, ...things }));
