/*
 * Builds test fixtures: a pair of channels joined by an in-process connection, and signed blocks
 * to send over it. Each side gets modules of its own from a separate call. A test can pass a
 * carrier to delay or drop messages, and can change single fields of a block.
 */
import { sampleModules, type SampleOptions } from '#chain-core/blocks/testing/sample-chain';
import { detachedSign, createKeypair } from '#chain-core/model/accounts/account-keys';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { GenerationName } from '#chain-core/model/generation';
import type { ModuleStroge } from '#toolkit/module-store';
import { ChainChannel } from '../chain-channel';
import type { ChainChannelEndpoint } from '../channel-engine';
import { linkedEndpoints, type Carrier } from './linked-endpoints';

export interface SamplePeers {
  /**
   * The modules of the asking side. Those of the answering side aren't returned.
   */
  readonly modules: ModuleStroge;
  /** `[0]` sends the requests, `[1]` answers them. */
  readonly [0]: ChainChannel;
  readonly [1]: ChainChannel;
  readonly ends: readonly [ChainChannelEndpoint, ChainChannelEndpoint];
}

/** Two nodes of one chain, each with a channel to the other. */
export function samplePeers(
  generation: GenerationName = 'general',
  options: SampleOptions & { readonly carry?: Carrier } = {},
): SamplePeers {
  const ends = linkedEndpoints(options.carry);
  // The options go to the answering side only, so a test shapes what is served while the asking
  // side keeps the defaults.
  const modules = [sampleModules(generation), sampleModules(generation, options)];
  const [asking, asked] = ends.map((end, i) => ChainChannel.create(modules[i], end));
  return { modules: modules[0], 0: asking, 1: asked, ends };
}

const generator = createKeypair('generator');

/** A signed block that belongs to no chain. */
export function sampleBlock(height: number, changes: object = {}, generation: GenerationName = 'general') {
  const Block = blockModels(generation).KM.get(BlockType.COMMON)!;
  const block = Block.fromObject({
    version: 1,
    height,
    timestamp: 10 * height,
    previousBlockSignature: '0a'.repeat(64),
    generatorPublicKeyBuffer: generator.publicKey,
    magic: 'XXXXX',
    reward: '0',
    asset: {},
    transactionInfo: { statisticInfo: { totalFee: '0' } },
    ...changes,
  }) as BlockModel;
  // Signing comes last, when `changes` has already replaced the defaults, so the signed bytes are
  // taken from the final block. `changes` replaces whole top-level fields: a given `asset` isn't
  // merged with the default one.
  block.signatureBuffer = detachedSign(block.getBytes(true, true, true), generator.secretKey);
  return block;
}
