import { describe, expect, it } from 'vitest';
import { bytesToHex } from '@noble/hashes/utils.js';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import { Resolve } from '#toolkit/module-store';
import { CommonBlockVerify } from './block-checks';
import { BlockCore } from './block-core';
import { GenesisBlockFactory } from './block-factories';
import { RoundEndBlockLogicVerifier } from './block-logic-verifier';
import { sampleModules } from './testing/sample-chain';

const KEY = 'ab'.repeat(32);
const SIGNATURE = 'cd'.repeat(64);

describe('the size of a block', () => {
  const checks = Resolve(CommonBlockVerify, sampleModules('general'));
  const Common = blockModels('general').KM.get(BlockType.COMMON)!;
  const blockOf = (text: string) =>
    Common.fromObject({
      version: 1,
      height: 2,
      generatorPublicKey: KEY,
      previousBlockSignature: SIGNATURE,
      remark: { text },
      asset: {},
      transactionInfo: {},
    }) as BlockModel;

  it('counts the signatures and the size field before they are set, even if the size field gets longer', () => {
    const sizes = Array.from({ length: 300 }, (_, i) => {
      const block = blockOf('x'.repeat(16000 + i));
      const size = checks.calcBlockSize(block);
      block.blockSize = size;
      block.signatureBuffer = new Uint8Array(64).fill(1);
      block.signSignatureBuffer = new Uint8Array(64).fill(1);
      expect(block.getBytes()).toHaveLength(size);
      expect(() => checks.verifyBlockSize(block)).not.toThrow();
      return size;
    });
    expect(sizes.some((size) => size < 0x4000) && sizes.some((size) => size > 0x4000)).toBe(true);
  });
});

describe('the body of a block', () => {
  const body = {
    version: 1,
    height: 2,
    timestamp: 0,
    previousBlockSignature: SIGNATURE,
    generatorEquity: '0',
    remark: {},
  };
  const checks = Resolve(CommonBlockVerify, sampleModules('general'));

  it.each([
    [{}, undefined],
    [{ height: 1, previousBlockSignature: '' }, undefined],
    [{ previousBlockSignature: '' }, 'previousBlockSignature'],
    [{ version: 0 }, 'version 0'],
    [{ height: 1.5 }, 'height 1.5'],
    [{ timestamp: -1 }, 'timestamp -1'],
    [{ generatorEquity: undefined }, 'generatorEquity'],
    [{ remark: undefined }, 'remark'],
    [{ remark: { note: 5 } }, 'remark'],
  ])('with %o has a fault in: %s', (changes, fault) => {
    const check = () => checks.verifyBlockBody({ ...body, ...changes } as never, {});
    if (fault) expect(check).toThrow(fault);
    else expect(check).not.toThrow();
  });

  const ratio = { numerator: '1', denominator: '2' };
  const second = { maxMultipleOfAssetAndMainAsset: ratio };
  const fourth = {
    ...second,
    maxVotesPerBlock: 0,
    voteMinChainAsset: '1',
    issueEntityFactoryMinChainAsset: '1',
    maxMultipleOfEntityAndMainAsset: ratio,
  };
  it.each([
    [1, {}, undefined],
    [3, {}, 'maxMultipleOfAssetAndMainAsset'],
    [
      3,
      { maxMultipleOfAssetAndMainAsset: { numerator: '0', denominator: '1' } },
      'maxMultipleOfAssetAndMainAsset',
    ],
    [3, second, undefined],
    [4, second, 'maxVotesPerBlock'],
    [4, { ...fourth, voteMinChainAsset: undefined }, 'voteMinChainAsset'],
    [4, { ...fourth, issueEntityFactoryMinChainAsset: '-1' }, 'issueEntityFactoryMinChainAsset -1'],
    [4, fourth, undefined],
  ])(
    'of Dunmore, first block, version %i, with the parameters %o lacks: %s',
    (version, genesisAsset, fault) => {
      const factory = Resolve(GenesisBlockFactory, sampleModules('dunmore'));
      const check = () => factory.verifyBlockBody({ ...body, version, height: 1 }, { genesisAsset });
      if (fault) expect(check).toThrow(fault);
      else expect(check).not.toThrow();
    },
  );
});

it.each([
  [['b', 'a']],
  [['a', 'c'], 'newDelegates c'],
  [['a', 'a'], 'newDelegates a'],
  [['a'], 'newDelegates length 1'],
])('compares the new delegates of a round in any order: %j', async (given, fault?: string) => {
  const transactionGetterHelper = { getRegisterNewDelegates: () => ['a', 'b'] } as never;
  const modules = sampleModules('general', { host: { transactionGetterHelper } });
  const check = Resolve(RoundEndBlockLogicVerifier, modules).isValidNewDelegates(400, given);
  if (fault) await expect(check).rejects.toThrow(fault);
  else await check;
});

it.each([
  [1, 'GenesisBlockModel'],
  [2, 'CommonBlockModel'],
  [4, 'RoundEndBlockModel'],
  [300, 'RoundEndBlockModel'],
  [301, 'CommonBlockModel'],
])('reads block %i as a %s, whether it is told the height or not', async (height, name) => {
  const core = Resolve(BlockCore, sampleModules('general', { genesis: { blockPerRound: 4 } }));
  const block = await core.recombineBlock({ version: 300, height, asset: {}, transactionInfo: {} } as never);
  const bytes = block.getBytes();
  for (const read of [block, core.parseBytesToSomeBlock(bytes), core.parseBytesToSomeBlock(bytes, height)]) {
    expect((read.constructor as unknown as { modelName: string }).modelName).toBe(name);
    expect(bytesToHex(read.getBytes())).toBe(bytesToHex(bytes));
  }
});
