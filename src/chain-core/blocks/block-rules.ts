import type { AccountInfo } from '#chain-core/host/host-modules';
import type { PerGeneration } from '#chain-core/model/generation';

/** How the generations differ in making blocks. */
export interface BlockRules {
  /** The field that lists the next round's forgers, in a round's last block and in the genesis block. */
  readonly nextRound: 'nextRoundDelegates' | 'nextRoundGenerators';
  /** The field for the hash over all blocks before a round's last one. */
  readonly roundHash: 'hash' | 'chainOnChainHash';
  readonly roundHashBuffer: 'hashBuffer' | 'chainOnChainBuffer';
  /** The fields by which candidates are ranked. The public key decides between equals. */
  readonly ranking: readonly ('vote' | 'productivity' | 'numberOfForgeEntities' | 'producedblocks')[];
  /** The last block's field whose bytes decide the order of the next forgers. */
  readonly seedBuffer: 'generatorPublicKeyBuffer' | 'signatureBuffer';
}

const withDelegates: BlockRules = {
  nextRound: 'nextRoundDelegates',
  roundHash: 'hash',
  roundHashBuffer: 'hashBuffer',
  ranking: ['vote', 'productivity'],
  seedBuffer: 'generatorPublicKeyBuffer',
};

export const blockRules: PerGeneration<BlockRules> = {
  general: withDelegates,
  homeChain: {
    nextRound: 'nextRoundGenerators',
    roundHash: 'chainOnChainHash',
    roundHashBuffer: 'chainOnChainBuffer',
    ranking: ['numberOfForgeEntities', 'producedblocks'],
    seedBuffer: 'signatureBuffer',
  },
  dunmore: withDelegates,
};

export type Ranked = Pick<AccountInfo, BlockRules['ranking'][number] | 'publicKey'>;

/** Sorts the candidates in place, the best first. */
export function rankCandidates<T extends Ranked>(candidates: T[], { ranking }: BlockRules): T[] {
  return candidates.sort((a, b) => {
    for (const key of ranking) {
      const [first, second] = [a[key] ?? 0, b[key] ?? 0];
      if (first !== second) return first > second ? -1 : 1;
    }
    const [first, second] = [a.publicKey ?? '', b.publicKey ?? ''];
    return first < second ? -1 : first > second ? 1 : 0;
  });
}
