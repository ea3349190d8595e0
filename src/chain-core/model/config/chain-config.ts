import { deepMerge } from '#toolkit/config-map';
import { EventEmitter } from '#toolkit/emitters';
import { GENERATIONS, type Generation, type GenerationName, type PerGeneration } from '../generation';
import { allKeys, genesisKeys, type GenesisParameters } from '../genesis-fields';

export enum NetType {
  MAINNET = 'b',
  TESTNET = 'c',
}

/** The JSON form of a chain's first block, with the fields that the configuration reads. */
export interface GenesisBlock {
  readonly version: number;
  readonly generatorPublicKey: string;
  readonly signature: string;
  readonly asset: { readonly genesisAsset: GenesisParameters };
}

/** The fields of the genesis block that a consensus version changes, with their new values. */
export type PartialGenesisBlock = DeepPartial<GenesisBlock>;

type DeepPartial<T> = T extends object ? { readonly [Name in keyof T]?: DeepPartial<T[Name]> } : T;

/** Has a getter for each genesis field, which the end of this file adds. */
const GenesisReader = class {} as new () => GenesisParameters;

/** The parameters of one chain: its genesis block, merged with the changes of later consensus versions. */
export class ChainConfig extends GenesisReader {
  readonly generation: Generation;
  /** A host can set another amount, which is lost at the next change of consensus versions. */
  declare genesisAmount: string;
  /** The smallest amount of any asset. */
  readonly miniUnit = '1';
  readonly events = new EventEmitter<{ hookGenesisBlockApply: [config: object] }>();
  /** The merged block, from which the parameters are read. */
  hookedGenesisBlock: GenesisBlock;
  private readonly _hookBlockMap: Map<number, PartialGenesisBlock>;

  constructor(
    readonly genesisBlock: GenesisBlock,
    readonly business: string,
    generation: GenerationName = 'general',
  ) {
    super();
    this.generation = GENERATIONS[generation];
    this.hookedGenesisBlock = genesisBlock;
    this._hookBlockMap = new Map([[genesisBlock.version, genesisBlock]]);
  }

  /** Replaces the changes of the version. To add to them, merge with `getHookGenesisBlock` first. */
  setHookGenesisBlock(version: number, partialBlock: PartialGenesisBlock): void {
    this._hookBlockMap.set(version, partialBlock);
    this._applyHookGenesisBlock();
  }

  getHookGenesisBlock(version: number): PartialGenesisBlock | undefined {
    return this._hookBlockMap.get(version);
  }

  rollBackHookGenesisBlock(version: number): void {
    if (this._hookBlockMap.delete(version)) this._applyHookGenesisBlock();
  }

  private _applyHookGenesisBlock(): void {
    const hooks = [...this._hookBlockMap].sort(([a], [b]) => a - b);
    const layers = hooks.map(([version, block]) => ({ ...block, version }));
    this.hookedGenesisBlock = deepMerge<GenesisBlock>(null, this.genesisBlock, ...layers);
    this.events.emit('hookGenesisBlockApply', this.toJSON());
  }

  /** The consensus version, which new transactions carry. */
  get version(): number {
    return this.hookedGenesisBlock.version;
  }

  get signature(): string {
    return this.hookedGenesisBlock.signature;
  }

  get generatorPublicKey(): string {
    return this.hookedGenesisBlock.generatorPublicKey;
  }

  get genesisAccountPublicKey(): string {
    return this.generatorPublicKey;
  }

  /** The first character of the chain's addresses. */
  get initials(): string {
    return this.bnid;
  }

  get netType(): NetType {
    return this.initials === 'b' ? NetType.MAINNET : NetType.TESTNET;
  }

  /**
   * The last height with lax rules: answers need not match the gift or offer, and anything may have a tax. Old blocks
   * on main nets of the generation `dunmore` need this. On all other chains, this is -1.
   */
  get lastLaxHeight(): number {
    return this.generation.name === 'dunmore' && this.netType === NetType.MAINNET ? 509_000 : -1;
  }

  get milestones() {
    return this.rewardPerBlock;
  }

  get maxBlobSizePerBlock(): number {
    return this.maxBlobSizePerTransaction * 100;
  }

  get blobFeeMultipleRatio() {
    return { numerator: BigInt(this.genesisAmount), denominator: 3_145_600_000_000_000n };
  }

  /**
   * The first supply and the rewards of all blocks up to the last milestone. Also counts a reward for the first block,
   * which has none. Throws on the home chain, which has no milestones.
   */
  get totalMainAssets(): bigint {
    const { heights, rewards } = this.milestones;
    return heights.reduce(
      (total, height, i) => total + BigInt(height - (heights[i - 1] ?? 0)) * BigInt(rewards[i]),
      BigInt(this.genesisAmount),
    );
  }

  toJSON(): object {
    const keys = ['version', 'miniUnit', ...genesisKeys[this.generation.name]] as const;
    return Object.fromEntries(keys.map((key) => [key, this[key]]));
  }
}

type Reading = {
  readonly [Key in keyof GenesisParameters]?: (genesis: GenesisParameters) => GenesisParameters[Key];
};

const voteMinChainAsset = (genesis: GenesisParameters) => genesis.voteMinChainAsset || '0';

/** Parameters that aren't simply the genesis field of the same name. */
const readings: PerGeneration<Reading> = {
  general: { voteMinChainAsset },
  homeChain: {},
  dunmore: {
    voteMinChainAsset,
    maxVotesPerBlock: (genesis) => genesis.maxVotesPerBlock ?? genesis.maxTPSPerBlock * genesis.forgeInterval,
    maxBlobSizePerTransaction: () => 10 * 1024 * 1024,
    issueEntityFactoryMinChainAsset: (genesis) => genesis.issueEntityFactoryMinChainAsset || '10000000000000',
    maxMultipleOfAssetAndMainAsset: ({ maxMultipleOfAssetAndMainAsset: ratio }) =>
      isFilled(ratio) ? ratio : { numerator: '19999600008175832963412690', denominator: '1' },
    maxMultipleOfEntityAndMainAsset: ({ maxMultipleOfEntityAndMainAsset: ratio }) =>
      isFilled(ratio) ? ratio : { numerator: '100000', denominator: '1' },
  },
};

for (const key of allKeys) {
  Object.defineProperty(GenesisReader.prototype, key, {
    get(this: ChainConfig) {
      const genesis = this.hookedGenesisBlock.asset.genesisAsset;
      return readings[this.generation.name][key]?.(genesis) ?? genesis[key];
    },
    set: key === 'genesisAmount' ? setGenesisAmount : undefined,
  });
}

/** Changes a copy, because others may use the same genesis document. */
function setGenesisAmount(this: ChainConfig, genesisAmount: string): void {
  const change = { asset: { genesisAsset: { genesisAmount } } };
  this.hookedGenesisBlock = deepMerge<GenesisBlock>(null, this.hookedGenesisBlock, change);
}

function isFilled(ratio?: { numerator: unknown; denominator: unknown }): boolean {
  return !!ratio?.numerator && !!ratio.denominator;
}
