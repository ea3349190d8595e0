import { bytesToHex } from '@noble/hashes/utils.js';
import { expect } from 'vitest';
import generalGenesis from '../../../assets/genesis/caltris-W2RHN.json';
import homeChainGenesis from '../../../assets/genesis/ravelin-RRJJO.json';
import { createKeypair, detachedSign } from '../../model/accounts/account-keys';
import type { Transaction } from '../../model/transactions/transaction';
import type { TransactionTypeKey } from '../../model/transactions/transaction-types';
import {
  DunmoreBundleSetup,
  LarkspireChainBundleSetup,
  RavelinBundleSetup,
  type GenesisDocument,
} from '../setup';
import type { Account, ApplyTransactionEvent } from '../types/apply-events';

/** The genesis documents of main nets don't say who made the first block, so the tests use this account. */
export const generatorSecret = 'generator';
const firstBlock = {
  generatorPublicKey: bytesToHex(createKeypair(generatorSecret).publicKey),
  signature: '0b'.repeat(64),
};

/** One chain of each generation. */
export const chains = {
  general: await LarkspireChainBundleSetup({
    ...generalGenesis,
    ...firstBlock,
  } as unknown as GenesisDocument),
  homeChain: await RavelinBundleSetup({ ...homeChainGenesis, ...firstBlock } as unknown as GenesisDocument),
  dunmore: await DunmoreBundleSetup({ ...generalGenesis, ...firstBlock } as unknown as GenesisDocument),
};
export type Chain = keyof typeof chains;

export const senderKeypair = createKeypair('sender');
const { publicKey } = senderKeypair;
export const senderId = await chains.general.orvaneCore.accountBaseHelper.getAddressFromPublicKey(publicKey);
/** The sender, as events contain it. */
export const sender: Account = { address: senderId, publicKeyBuffer: publicKey };
export const recipientId = 'bHMsViFHVaa5VAh1f57Br4e92keVh1HDsu';
export const tax = { taxCollector: 'bNScoDzZZXbKVtANStZRcwDN4rbHaxmvYY', taxAssetPrealnum: '3' };

/** A well-formed signature, for any transaction whose real one does not matter. */
export const signature = '0a'.repeat(64);

/** Replaces fields of the body. `chain` is the general one by default. */
export interface Changes {
  readonly chain?: Chain;
  readonly [field: string]: unknown;
}
export const onHomeChain: Changes = { chain: 'homeChain' };
export const onDunmore: Changes = { chain: 'dunmore' };

/** @param record the type's own record, which is the only member of the asset; undefined for types without one. */
export async function create(key: TransactionTypeKey, record?: object, changes: Changes = {}) {
  const { chain = 'general', ...body } = changes;
  const { config, transaction: core } = chains[chain].orvaneCore;
  const type = core.getTransactionFactory(key);
  const asset = record ? { [type.recordName]: record } : {};
  const transaction = await core.createTransactionWithoutSignature(
    key,
    {
      version: 1,
      senderId,
      senderPublicKey: bytesToHex(publicKey),
      recipientId,
      rangeType: 0,
      range: [],
      fee: '7',
      timestamp: 1,
      fromMagic: config.magic,
      toMagic: config.magic,
      applyBlockHeight: 2,
      effectiveBlockHeight: 3,
      remark: {},
      storage: 'storage' in body ? undefined : type.storageOf(asset),
      ...body,
    },
    asset,
  );
  return { type, transaction };
}

export async function sign(...args: Parameters<typeof create>): Promise<Transaction> {
  const { transaction } = await create(...args);
  transaction.signatureBuffer = detachedSign(transaction.getBytes(true, true), senderKeypair.secretKey);
  return transaction;
}

/**
 * Expects that the signed transaction stays the same as JSON and as bytes, and that changes of its JSON are refused or
 * ignored.
 */
export async function expectRoundTrip(...args: Parameters<typeof create>): Promise<Transaction> {
  const transaction = await sign(...args);
  const { transaction: core } = chains[args[2]?.chain ?? 'general'].orvaneCore;
  const receive = async (text: string) =>
    JSON.stringify(await core.recombineTransaction(JSON.parse(text), { verify: true }));
  const text = JSON.stringify(transaction);
  expect(await receive(text)).toBe(text);
  expect(JSON.stringify(core.parseBytesToSomeTransaction(transaction.getBytes()))).toBe(text);
  // Testing every character would take too long.
  for (let index = 0; index < text.length; index += 13) {
    const character = String.fromCharCode(text.charCodeAt(index) ^ 1);
    const changed = text.slice(0, index) + character + text.slice(index + 1);
    expect(await receive(changed).catch(() => undefined)).not.toBe(changed);
  }
  return transaction;
}

/** Returns the message of the error that refuses the transaction, if there is one. */
export function refusal(...args: Parameters<typeof create>): Promise<string | undefined> {
  return create(...args).then(
    () => undefined,
    (error: Error) => error.message,
  );
}

const names = { [senderId]: 'sender', [recipientId]: 'recipient', [tax.taxCollector]: 'collector' };

/** Each event with the account that it is about, and the amount if there is one: "asset sender -5 COIN". */
export async function eventsOf(...args: Parameters<typeof create>): Promise<string[]> {
  return (await applied(...args)).map(([event, info]) => {
    const { address, amount, assetInfo } = info as ApplyTransactionEvent<'asset'>['applyInfo'];
    return [event, names[address], amount && `${amount} ${assetInfo.assetType}`].filter(Boolean).join(' ');
  });
}

/** The events that are specific to the type, with all their details. */
export async function changesOf(
  ...args: Parameters<typeof create>
): Promise<[event: string, info: object][]> {
  return (await applied(...args)).filter(([event]) => event !== 'fee' && event !== 'count');
}

async function applied(...args: Parameters<typeof create>): Promise<[event: string, info: object][]> {
  const { type, transaction } = await create(...args);
  transaction.signature = signature;
  const heard: [string, object][] = [];
  await type.applyTransaction(transaction, {
    emit: (event, { applyInfo }: { applyInfo?: object }) => heard.push([event, { ...applyInfo }]),
  });
  return heard;
}
