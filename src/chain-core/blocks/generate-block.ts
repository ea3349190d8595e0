/*
 * Fills and signs a block in place. generateBlockAfter sets the magic, has insertTransactions send
 * the transactions through TransactionPassage, then computes the size and signs. For each
 * transaction the callbacks give the record its height and place, then sign it and check that it
 * still fits. The order matters, because each signature is taken over the bytes as they are at
 * that moment. Chains without delegates take the reward from a host hook, while others get a
 * participation value.
 */
import type { TransactionGetterHelper } from '#chain-core/host/host-modules';
import { HostHelpers } from '#chain-core/host/host-helpers';
import { detachedSign, type Keypair } from '#chain-core/model/accounts/account-keys';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure, refusal } from '#chain-core/model/errors/refusals';
import { tIndexOf, type TransactionInBlock } from '#chain-core/model/transactions/transaction-in-block';
import { Injectable } from '#toolkit/module-store';
import { CommonBlockVerify, type BlockBody } from './block-checks';
import { announce, type BlockEmitter } from './block-emitter';
import { BlockHelper } from './block-helper';
import { logStep } from './log';
import { setPayload, type Payload } from './payload';
import { TransactionPassage, type TransactionSequence } from './transaction-passage';

/** Completes a block that this node makes: its transactions, its size and its signatures. */
@Injectable('generateBlockCore', {
  dependencies: ['config', BlockHelper, CommonBlockVerify, TransactionPassage, HostHelpers],
})
export class GenerateBlockCore {
  constructor(
    private readonly config: ChainConfig,
    private readonly blockHelper: BlockHelper,
    private readonly commonBlockVerify: CommonBlockVerify,
    private readonly passage: TransactionPassage,
    private readonly hosts: HostHelpers,
  ) {}

  async generateBlockBefore(
    body: BlockBody,
    asset: object,
    transactions: TransactionSequence,
    emitter?: BlockEmitter,
  ): Promise<void> {
    ensure(body, 'PARAM_LOST', { param: 'body' });
    ensure(asset, 'PARAM_LOST', { param: 'asset' });
    ensure(transactions, 'PARAM_LOST', { param: 'transactions' });
    logStep('before generateBlock');
    await announce(emitter, 'beforeGenerateBlock', body, 'generateBlock');
  }

  /**
   * Changes and returns the given block. The config parameter supplies only the magic:
   * transactions, limits and the kind of chain still follow this.config.
   */
  async generateBlockAfter(
    block: BlockModel,
    transactions: TransactionSequence,
    keypair: Keypair,
    secondKeypair?: Keypair,
    emitter?: BlockEmitter,
    transactionGetter?: TransactionGetterHelper,
    config: ChainConfig = this.config,
  ): Promise<BlockModel> {
    block.magic = config.magic;
    await this.insertTransactions(block, transactions, keypair, secondKeypair, emitter, transactionGetter);
    logStep('before signatureBlock');
    await announce(emitter, 'beforeSignatureBlock', block, 'generateBlock');
    // Size and signatures come after the listeners of beforeSignatureBlock have finished, so a
    // change they make to the block is still counted.
    block.blockSize = this.commonBlockVerify.calcBlockSize(block);
    block.signatureBuffer = detachedSign(block.getBytes(true, true, true), keypair.secretKey);
    // The second signature is made after signatureBuffer is set, and asks getBytes for different
    // bytes: its first argument is false where the first signature has true.
    if (secondKeypair) {
      block.signSignatureBuffer = detachedSign(block.getBytes(false, true, true), secondKeypair.secretKey);
    }
    logStep('before generatedBlock');
    await announce(emitter, 'generatedBlock', block, 'generateBlock');
    return block;
  }

  async insertTransactions(
    block: BlockModel,
    transactions: TransactionSequence,
    keypair: Keypair,
    secondKeypair?: Keypair,
    emitter?: BlockEmitter,
    given?: TransactionGetterHelper,
  ): Promise<BlockModel> {
    const { height } = block;
    const isHomeChain = !this.config.generation.delegates;
    const transactionGetter = isHomeChain
      ? this.hosts.get('transactionGetterHelper', given)
      : this.hosts.find('transactionGetterHelper', given);
    const needHook = (prop: 'blockRewardsGetter' | 'startTindexGetter') =>
      ensure(emitter?.[prop], 'NOT_EXIST', { prop, target: 'eventEmitter' });
    // Checked before the first transaction runs. The reward is read only after the last one, so a
    // missing hook would otherwise surface when all that work is done.
    if (isHomeChain) needHook('blockRewardsGetter');
    logStep('begin insertTransactions');
    const { records, ...info } = await this.passage.run(transactions, {
      block,
      emitter,
      transactionGetter,
      taskname: emitter?.taskname ?? `core-generate-${height}`,
      prepare: (record) => {
        record.height = height;
        // The height is already set when the host picks the place, so the hook can read it from
        // the record. One number serves as both tIndex and index.
        const place = emitter?.tIndexGetter?.(record);
        record.assign({ tIndex: place, index: place });
        logStep('insert transaction: %d / %d', tIndexOf(record), block.numberOfTransactions);
      },
      finish: (record, payload) => this.sign(record, payload, [keypair, secondKeypair], emitter),
      nextPlace() {
        // Checked only when a place is asked for, so a run that never asks for one works without
        // this hook.
        needHook('startTindexGetter');
        return emitter!.startTindexGetter!();
      },
      async skip(error, transactionInBlock) {
        // The host must answer with continue exactly true. No emitter, no answer or a merely
        // truthy value such as 1 gives false.
        const answer = await emitter?.emit('error', { error, type: 'genesisBlock', transactionInBlock });
        return (answer as { continue?: boolean } | undefined)?.continue === true;
      },
    });
    logStep('finish insertTransactions');
    if (isHomeChain) block.reward = emitter!.blockRewardsGetter!(height);
    setPayload(block, records, info);
    if (!isHomeChain) block.blockParticipation = this.blockHelper.calcParticipationOfBlock(block);
    await this.tellFinished(block, emitter);
    return block;
  }

  /** Completes and signs the record of an applied transaction. Throws if the record doesn't fit into the block. */
  private async sign(
    record: TransactionInBlock,
    payload: Payload,
    [keypair, secondKeypair]: readonly [Keypair, Keypair?],
    emitter: BlockEmitter | undefined,
  ): Promise<Uint8Array> {
    // The host's values must be on the record before the check and the signatures, which both read
    // the record.
    if (emitter?.assetPrealnumGetter) {
      record.assign({ assetPrealnum: emitter.assetPrealnumGetter(record) });
    }
    checkAssetPrealnum(record);
    record.signatureBuffer = detachedSign(record.getBytes(true, true), keypair.secretKey);
    if (secondKeypair) {
      record.signSignatureBuffer = detachedSign(record.getBytes(false, true), secondKeypair.secretKey);
    }
    // The full length is known only once the signatures are set, so the room check comes last. It
    // adds this record to the payload's totals, and a refusal keeps the bytes from being returned.
    const bytes = record.freeze().getBytes();
    await this.checkRoom(
      payload.length + bytes.length,
      payload.blobSize + record.transaction.getBlobSize(),
      emitter,
    );
    return bytes;
  }

  /**
   * Refuses a transaction that doesn't fit into the block. Above 95 % of a limit, tells the host, which can then
   * stop bringing transactions.
   */
  async checkRoom(payloadLength: number, blobSize: number, emitter?: BlockEmitter): Promise<void> {
    const { maxBlockSize, maxBlockBlobSize, maxBlobSizePerBlock } = this.config;
    // The host can lower the limit but not raise it: with 1000 configured, a hook value of 400
    // gives 400, and 5000 gives 1000. maxBlobSizePerBlock counts only if maxBlockBlobSize is null
    // or undefined.
    const maxBlobSize = Math.min(
      maxBlockBlobSize ?? maxBlobSizePerBlock,
      emitter?.customMaxBlobSizeGetter?.() ?? Infinity,
    );
    const warn = async (event: string, prop: string, size: number, limit: number) => {
      // A size equal to the limit still fits. With a limit of 1000, 950 passes silently, 951 and
      // 1000 send the event, and 1001 throws.
      if (size > limit) {
        const detail = { prop: `${prop} ${size}`, target: 'block', field: limit };
        // "minor" tells the host to keep the transaction, because the next block may have room.
        throw Object.assign(refusal('PROP_SHOULD_LTE_FIELD', detail), { SEVERIFY: 'minor' });
      }
      if (size > 0.95 * limit) await emitter?.emit(event, { [prop]: size });
    };
    await warn('nearMaxPayloadLength', 'payloadLength', payloadLength, maxBlockSize);
    await warn('nearMaxBlobSize', 'blobSize', blobSize, maxBlobSize);
  }

  private async tellFinished(block: BlockModel, emitter?: BlockEmitter): Promise<void> {
    if (!emitter?.has('finishedDealTransactions')) return;
    console.warn('@deprecated', 'logic "finishedDealTransactions" 事件已经被遗弃，请及时更新并升级代码');
    await emitter.emit('finishedDealTransactions', block);
  }
}

/**
 * The amounts are strings, so their sign is read from the first character without converting them:
 * "0" and "12" pass, "-5" is refused. A record without assetPrealnum passes.
 */
function checkAssetPrealnum(record: TransactionInBlock): void {
  const { assetPrealnum, height, transaction } = record;
  if (!assetPrealnum) return;
  const { type, senderId, recipientId, signature } = transaction;
  const recipient = recipientId ? ` recipientId ${recipientId}` : ' ';
  for (const prop of ['remainAssetPrealnum', 'frozenMainAssetPrealnum'] as const) {
    ensure(!assetPrealnum[prop].startsWith('-'), 'PROP_IS_INVALID', {
      prop: `${prop} ${assetPrealnum[prop]}`,
      target: 'assetPrealnum',
      detail: `height ${height} tIndex ${tIndexOf(record)} type ${type} senderId ${senderId} ${recipient} signature ${signature}`,
    });
  }
}
