/*
 * Builds what tests of block code need to stand on: a module store with a chain's config and host
 * modules, and a block getter that answers from an array. The two builders are independent of each
 * other and take the generation's name first.
 */
import type { BlockGetterHelper, HostModules } from '#chain-core/host/host-modules';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import { ChainConfig, type GenesisBlock } from '#chain-core/model/config/chain-config';
import type { GenerationName, PerGeneration } from '#chain-core/model/generation';
import { ModuleStroge } from '#toolkit/module-store';
import general from '../../../assets/genesis/caltristest-E599K.json';
import homeChain from '../../../assets/genesis/ravelin-RVDEH.json';

/**
 * The dunmore entry shares the general document, so the two differ only by the generation name
 * that goes into ChainConfig.
 */
const documents = { general, homeChain, dunmore: general } as unknown as PerGeneration<GenesisBlock>;

export interface SampleOptions {
  /** Other values for fields of the genesis asset. */
  readonly genesis?: object;
  readonly host?: Partial<HostModules>;
}

/** A chain core's modules, without any services yet. */
export function sampleModules(generation: GenerationName, options: SampleOptions = {}): ModuleStroge {
  const document = documents[generation];
  // The merge is shallow: a field in options.genesis replaces the asset's whole field, nested
  // objects included. Spreading leaves the imported JSON unchanged for other tests.
  const asset = { genesisAsset: { ...document.asset.genesisAsset, ...options.genesis } };
  const config = new ChainConfig({ ...document, asset }, 'sample', generation);
  return new ModuleStroge([['config', config], ...Object.entries(options.host ?? {})]);
}

/** A host with these blocks. A record has only the fields that the test needs. */
export function hostWith(generation: GenerationName, records: readonly object[]) {
  const Block = blockModels(generation).KM.get(BlockType.COMMON)!;
  const blocks = records.map(
    (record) => Block.fromObject({ asset: {}, transactionInfo: {}, ...record }) as BlockModel,
  );
  const blockGetterHelper: Partial<BlockGetterHelper> = {
    getBlockByHeight: (height) => blocks.find((block) => block.height === height),
    // Takes the last record, whatever its height, so records belong in ascending order.
    getLastBlock: () => blocks.at(-1)!,
    // The upper bound is excluded: from 1 to 3 gives heights 1 and 2.
    getBlocksByRange: (min, max) => blocks.filter(({ height }) => height >= min && height < max),
  };
  return { blocks, blockGetterHelper: blockGetterHelper as BlockGetterHelper };
}
