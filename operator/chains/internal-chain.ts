import { randomUUID } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { addressOf, createKeypair, isAddress } from '#chain-core/model/accounts/account-keys';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { TransactionTypeKey } from '#chain-core/model/transactions/transaction-types';
import {
  LarkspireChainBundleSetup,
  RavelinBundleSetup,
  type ApplyTransactionEvent,
  type TransactionJson,
} from '#chain-core/node';
import { chainTable } from '#chains/vocabulary/chain-table';
import {
  genesisDocumentPath,
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { Exception } from '#toolkit/exceptions';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { Ledger, type Block } from '../ledger';
import { demand, filled, get, paged, post, Refusal, text, whole, type Route } from '../routes';
import type { Store } from '../store';
import { assetKey, EventBooking, type AccountFact, type AssetFact } from './apply-events';
import { TREASURY_SECRET, type Gift, type OperatorChain } from './chain';
import { entityRegister } from './entities';

const COIN = 10n ** 8n;
/** The operator's dollar coin exists on every one of these chains. */
const ZUSK = 'ZUSK';

/**
 * What this ledger does not keep: stakes by their owners, later issues of assets, what other chains say, the
 * transactions inside others, and what a host would make of its own.
 */
const notTaken: readonly TransactionTypeKey[] = [
  'STAKE_ASSET',
  'UNSTAKE_ASSET',
  'INCREASE_ASSET',
  'EMIGRATE_ASSET',
  'IMMIGRATE_ASSET',
  'REGISTER_CHAIN',
  'MULTIPLE',
  'PROMISE',
  'PROMISE_RESOLVE',
  'MACRO',
  'MACRO_CALL',
  'CUSTOM',
];

/** An internal chain on one of its networks. The chain core judges what is sent to it. */
export async function larkspireChain(
  chain: InternalChain,
  network: ChainNetwork,
  store: Store,
): Promise<OperatorChain> {
  const { generation, [network]: identity } = genesisIdentities[chain];
  const { operatorTag, serverWord } = chainTable[chain];
  const { magic, assetType: mainAsset, bnid, beginEpochTime } = identity;
  const file = join(import.meta.dirname, '../../src', genesisDocumentPath(identity));
  const document = JSON.parse(await readFile(file, 'utf8'));
  const core = await (generation === 'homeChain' ? RavelinBundleSetup : LarkspireChainBundleSetup)(document);
  const { config, transaction: transactionCore, transactionHelper, time } = core.orvaneCore;

  const name = operatorTag ?? chain.toUpperCase();
  const bank = addressOf(createKeypair(DEVELOPMENT_SECRET).publicKey, bnid);
  const ledger = new Ledger<TransactionJson>(`${name} ${network}`, store, bank);
  const key = (assetType: string) => assetKey({ magic, assetType });
  // The accounts that the genesis block introduces spend in it all they get.
  const left =
    BigInt(document.asset.genesisAsset.genesisAmount) - BigInt(document.transactionInfo.totalAmount);
  const issued = [
    { asset: key(mainAsset), amount: left },
    { asset: key(ZUSK), amount: 10n ** 9n * COIN },
  ];
  ledger.begin(beginEpochTime, issued);
  for (const { asset, amount } of issued) {
    const fact: AssetFact = { applyAddress: bank, genesisAddress: bank, issuedAssetPrealnum: String(amount) };
    ledger.setFact(`asset ${asset.split('/')[1]}`, fact);
  }
  const tokens = () =>
    ledger.facts<AssetFact>('asset ').map(([assetType, fact]) => ({
      assetType,
      ...fact,
      remainAssetPrealnum: String(ledger.total(key(assetType))),
      frozenMainAssetPrealnum: '0',
      publishTime: beginEpochTime,
      sourceChainName: identity.chainName,
      sourceChainMagic: magic,
      iconUrl: '',
    }));

  const blockOf = (block: Block) => ({
    height: block.height,
    timestamp: Math.floor((block.time - beginEpochTime) / 1000),
    magic,
  });

  const read = async (json: TransactionJson) => {
    const type = transactionCore.getTransactionFactoryFromType(String(json.type));
    const transaction = await type.fromJSON(json, { verify: true }).catch((error: unknown) => {
      throw error instanceof Exception ? error : new Refusal('PARAMETER ERROR, this is no transaction');
    });
    return { type, transaction };
  };

  const broadcast = async (json: TransactionJson, now: number): Promise<string> => {
    const { type, transaction } = await read(json);
    const events: ApplyTransactionEvent[] = [];
    await type.applyTransaction(transaction, {
      emit: (_, event) => events.push(event as ApplyTransactionEvent),
    });

    // From here on nothing waits, so that no other transaction comes between the checks and the booking.
    const { signature, senderId, recipientId = '', fee, storageValue = '' } = transaction;
    if (ledger.waits(signature)) return signature;
    const minFee = transactionHelper.calcTransactionMinFee(transaction, transaction.getBytes().length);
    if (BigInt(fee) < BigInt(minFee)) {
      throw new Refusal(`Transaction fee is not enough, minFee ${minFee}`, 400, Number(minFee));
    }
    // Nothing here compares acceptances, grabs and signatures with the offers, gifts and trusts that they answer.
    const isAnswer = transaction.storage?.key === 'transactionSignature';
    demand(!isAnswer && !notTaken.includes(type.key), `Transaction type ${transaction.type} is not taken`);
    checkChain(transaction);
    checkTime(transaction);
    checkAccounts(transaction);
    const booking = new EventBooking(ledger);
    for (const event of events) booking.take(event);
    const entry = { id: signature, sender: senderId, recipient: recipientId, asset: storageValue };
    ledger.accept({ ...entry, movements: booking.movements, record: transaction.toJSON() }, now, () =>
      booking.settle(),
    );
    return signature;
  };

  /** Assets go by the name of their chain as well as by its magic. */
  const checkChain = ({ version, asset }: Transaction) => {
    demand(version <= config.version, `Transaction version ${version} is above that of the chain`);
    const [source] = Object.values(asset.toJSON()) as Record<string, unknown>[];
    const isKnown = source?.['sourceChainMagic'] !== magic || source['sourceChainName'] === config.chainName;
    demand(isKnown, `Asset not exist, no chain ${source?.['sourceChainName']} has the magic ${magic}`);
  };

  const checkTime = ({ applyBlockHeight, effectiveBlockHeight, timestamp }: Transaction) => {
    const height = ledger.lastBlock.height + 1;
    demand(
      applyBlockHeight <= height,
      `Transaction applies from block ${applyBlockHeight}, this is ${height}`,
    );
    demand(
      effectiveBlockHeight >= height,
      `Transaction expired at block ${effectiveBlockHeight}, this is ${height}`,
    );
    const isPast = time.getSlotNumberByTimestamp(timestamp) <= time.getSlotNumberByTimestamp();
    demand(isPast, `Transaction timestamp ${timestamp} is in the future`);
  };

  /** Neither account may be frozen, and one with a pay secret signs with it, too. */
  const checkAccounts = ({ senderId, recipientId, senderSecondPublicKey }: Transaction) => {
    const { accountStatus = 0, secondPublicKey } = accountOf(senderId);
    demand(accountStatus < 16, `Account ${senderId} is frozen`);
    demand(accountOf(recipientId).accountStatus !== 17, `Account ${recipientId} is frozen`);
    demand(senderSecondPublicKey === secondPublicKey, 'Transaction is signed with another pay secret');
  };
  const accountOf = (address = ''): AccountFact => ledger.fact<AccountFact>(`account ${address}`) ?? {};

  /** Two equal transfers of one second would be one and the same transaction, but for their remarks. */
  const sign = (
    mainSecret: string,
    recipientId: string,
    { asset, amount }: Gift,
    remark: Readonly<Record<string, string>>,
  ): Promise<TransactionJson> =>
    core.transactionController.createTransferTransactionJSON({
      secrets: { mainSecret },
      transaction: { fee: 'AUTO', recipientId, applyBlockHeight: ledger.lastBlock.height, remark },
      assetInfo: { sourceChainMagic: magic, assetType: asset.split('/')[1], amount: String(amount) },
    });

  const path = `/wallet/${serverWord}`;
  const address = (value: unknown) => (isAddress(value, bnid) ? value : undefined);
  const routes: Route[] = [
    post(`${path}/address/balance`, { address, assetType: filled }, (ask) => ({
      amount: String(ledger.balance(ask.address, key(ask.assetType))),
    })),
    post(`${path}/address/asset`, { address }, (ask) => {
      const assets: Record<string, Record<string, object>> = {};
      for (const { asset, amount } of ledger.holdings(ask.address)) {
        const [magic, assetType] = asset.split('/');
        (assets[magic] ??= {})[assetType] = { assetType, assetNumber: amount, iconUrl: '' };
      }
      return { assets };
    }),
    post(`${path}/address/info`, { address }, (ask) => ({
      accountStatus: 0,
      ...ledger.fact<AccountFact>(`account ${ask.address}`),
    })),

    get(`${path}/lastblock`, {}, () => blockOf(ledger.lastBlock)),
    post(`${path}/block/query`, { height: whole }, ({ height }) => {
      const block = ledger.findBlock(height);
      return { blocks: block ? [blockOf(block)] : [] };
    }),

    {
      method: 'POST',
      path: `${path}/transactions/broadcast`,
      answer: (json, { now }) => broadcast(json as TransactionJson, now),
    },
    post(
      `${path}/transactions/query`,
      {
        maxHeight: whole,
        'signature?': text,
        'address?': address,
        'senderId?': address,
        'recipientId?': address,
        'storageValue?': text,
        'page?': whole,
        'pageSize?': whole,
      },
      ({
        signature,
        page,
        pageSize = 20,
        senderId: sender,
        recipientId: recipient,
        storageValue: asset,
        ...ask
      }) => {
        const filter = { id: signature, sender, recipient, asset, ...ask };
        const entries = ledger.history(filter, pageSize, page);
        return { trs: entries.map(({ height, record }) => ({ height, transaction: record })) };
      },
    ),
    post(`${path}/pendingTr`, { senderId: address }, ({ senderId }) =>
      ledger.pending(senderId).map(({ accepted, record }) => ({
        state: 2,
        trJson: record,
        createdTime: new Date(accepted).toISOString(),
      })),
    ),

    post(
      `${path}/assets`,
      { page: whole, pageSize: whole, 'assetType?': text },
      ({ page, pageSize, assetType = '' }) => {
        const found = tokens().filter((token) => token.assetType.includes(assetType.toUpperCase()));
        return paged('dataList', found, page, pageSize);
      },
    ),
    post(`${path}/asset/details`, { assetType: filled }, ({ assetType }) =>
      tokens().find((token) => token.assetType === assetType),
    ),
  ];

  return {
    name,
    ledger,
    forgeInterval: identity.forgeInterval,
    gifts: [mainAsset, ZUSK].map((asset) => ({ asset: key(asset), amount: 1000n * COIN })),
    coins: [mainAsset, ZUSK].map((symbol) => ({ symbol, asset: key(symbol), decimals: 8, contract: '' })),
    decimals: 8,
    routes,
    addressOf: address,
    async send(recipientId, gift) {
      const json = await sign(DEVELOPMENT_SECRET, recipientId, gift, { gift: randomUUID() });
      await broadcast(json, Date.now());
    },

    entities: entityRegister(core, ledger, (json) => broadcast(json, Date.now())),

    treasury: addressOf(createKeypair(TREASURY_SECRET).publicKey, bnid),
    async signPayout(recipientId, gift, memo) {
      const transaction = await sign(TREASURY_SECRET, recipientId, gift, { order: memo });
      return { id: transaction.signature, transaction };
    },
    async readTransfer(json) {
      const { type, transaction } = await read(json as TransactionJson);
      demand(type.key === 'TRANSFER_ASSET', `Transaction type ${transaction.type} is no transfer`);
      checkChain(transaction);
      const { signature: id, senderId: sender, recipientId: recipient = '', remark, timestamp } = transaction;
      const { transferAsset } = transaction.asset.toJSON() as {
        transferAsset: { sourceChainMagic: string; assetType: string; amount: string };
      };
      const { sourceChainMagic, assetType, amount } = transferAsset;
      return {
        id,
        sender,
        recipient,
        asset: assetKey({ magic: sourceChainMagic, assetType }),
        amount: BigInt(amount),
        remark,
        signedAt: beginEpochTime + timestamp * 1000,
      };
    },
    broadcast: (json, now) => broadcast(json as TransactionJson, now),
    receiptOf(id) {
      const entry = ledger.find(id);
      return entry && { isInBlock: entry.height !== null, feeInfo: { fee: entry.record.fee } };
    },
  };
}
