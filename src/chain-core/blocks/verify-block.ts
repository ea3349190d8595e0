/*
 * Judges a block by its own fields and a chain's config, and refuses it at the first rule that
 * fails. Control runs from the body through the derived fields to the signature, with a stop at
 * the transactions for some genesis blocks. The class itself changes no fields, so one instance
 * can serve many blocks. Checks that need neither config nor field validators are delegated to
 * commonBlockVerify.
 */
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { ensure } from '#chain-core/model/errors/refusals';
import { TransactionCore } from '#chain-core/transactions/transaction-core';
import { encodeBinaryToHex } from '#toolkit/bytes';
import { Injectable } from '#toolkit/module-store';
import { CommonBlockVerify } from './block-checks';
import { compareField, ensureSame } from './chain-comparer';
import { Payload } from './payload';
import { mismatch } from './wordings';

/**
 * Checks a block without the state of the chain. On chains with delegates, also checks the transactions of a genesis
 * block.
 */
@Injectable('verifyBlockCore', { dependencies: ['config', BaseHelper, TransactionCore, CommonBlockVerify] })
export class VerifyBlockCore {
  constructor(
    private readonly config: ChainConfig,
    private readonly baseHelper: BaseHelper,
    private readonly transactionCore: TransactionCore,
    private readonly commonBlockVerify: CommonBlockVerify,
  ) {}

  /**
   * A caller may pass another chain's config. It decides the expected magic and whether genesis
   * transactions are checked here; commonBlockVerify receives only the block.
   */
  async verify(block: BlockModel, config: ChainConfig = this.config): Promise<void> {
    this.commonBlockVerify.verifyBlockBody(block, block?.remark);
    await this.verifyBlockDerivativeInfo(block, config);
    if (config.generation.delegates && block.height === 1) await this.verifyBlockTransactions(block);
    await this.commonBlockVerify.verifySignature(block);
  }

  async verifyBlockDerivativeInfo(block: BlockModel, config: ChainConfig = this.config): Promise<void> {
    const { baseHelper: is } = this;
    const target = 'block';
    const need = (value: unknown, prop: string) => ensure(value, 'PROP_IS_REQUIRE', { prop, target });
    // Callers put the value into prop, so that the refusal's text shows the field's name and what
    // it held.
    const check = (isValid: boolean, prop: string, type?: string) =>
      ensure(isValid, 'PROP_IS_INVALID', { prop, type, target });
    const { previousBlockSignature, numberOfTransactions, payloadHash, payloadLength } = block;
    const { magic, generatorPublicKey, signature } = block;
    // Block 1 has no predecessor, so its previousBlockSignature may hold anything, even undefined.
    const continues = block.height === 1 || is.isValidBlockSignature(previousBlockSignature);
    check(continues, `previousBlockSignature ${previousBlockSignature}`);
    const natural = 'natural number';
    check(is.isNaturalNumber(numberOfTransactions), `numberOfTransactions ${numberOfTransactions}`, natural);
    need(payloadHash, `payloadHash ${payloadHash}`);
    check(is.isNaturalNumber(payloadLength), `payloadLength ${payloadLength}`, natural);
    // Well-formed fields don't show which chain a block belongs to; this comparison stops a block
    // of another chain.
    ensureSame(
      magic === config.magic,
      mismatch(`block.magic ${magic}`, `genesisBlock.magic ${config.magic}`, 'block_body', 'genesis_block'),
    );
    // Presence is tested before format, so an absent key is reported as required and not as
    // invalid. The signature below follows the same order.
    need(generatorPublicKey, 'generatorPublicKey');
    const isKey = is.isValidPublicKey(generatorPublicKey);
    check(isKey, `generatorPublicKey ${generatorPublicKey}`, 'account publicKey');
    need(signature, 'signature');
    check(is.isValidSignature(signature), `signature ${signature}`, 'signature');
    this.commonBlockVerify.verifyBlockReward(block);
    this.commonBlockVerify.verifyBlockSize(block);
    this.commonBlockVerify.verifyBlockBlobSize(block);
  }

  /** Checks signatures and payload of a genesis block's transactions: hosts apply this block without a replay. */
  async verifyBlockTransactions(block: BlockModel): Promise<void> {
    const payload = new Payload();
    for (const [i, { transaction }] of block.transactions.entries()) {
      await this.transactionCore.transactionHelper.verifyTransactionSignature(transaction);
      // The bytes come from the block's buffer list and not from a new encoding, so entry i of
      // that list must belong to transaction i.
      payload.add(block.transactionBufferList[i], transaction.getBlobSize());
    }
    const { offset, payloadHashBuffer, payloadLength } = payload.digest();
    compareField('payloadHash', block.payloadHash, encodeBinaryToHex(payloadHashBuffer));
    compareField('payloadLength', block.payloadLength, payloadLength);
    // The digest's offset serves as the count here. TransactionPassage.run instead prefers the
    // number from its statistics, which can be higher on the home chain.
    compareField('numberOfTransactions', block.numberOfTransactions, offset);
  }
}
