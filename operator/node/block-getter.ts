import { hexToBytes } from '@noble/hashes/utils.js';
import type { ForgingGeneratorSelector } from '#chain-core/blocks/forging-generator-selector';
import type { BlockGetterHelper, BlockTickGetterHelper } from '#chain-core/host/host-modules';
import { addressOf } from '#chain-core/model/accounts/account-keys';
import type { BlockModel } from '#chain-core/model/blocks/block-models';
import type { BlockStore } from './block-store';
import type { Bookings } from './bookings';
import { assetKey } from './chain-state';
import type { Elections } from './elections';

/** Answers the chain core's questions about blocks. */
export function blockGetter(
  bookings: Bookings,
  blocks: BlockStore,
  selector: ForgingGeneratorSelector,
): BlockGetterHelper {
  const { state } = bookings;
  const byHeight = (height: number) => blocks.byHeight(height);
  /**
   * The last block of a round that this node makes or checks: the choice of the next forgers can depend on its forger,
   * who may not be stored yet.
   */
  let current: { readonly height: number; readonly generator: Uint8Array } | undefined;
  const nextForgers = async ({ height }: BlockModel, generatorPublicKey: string) => {
    current = { height: height + 1, generator: hexToBytes(generatorPublicKey) };
    return selector.getNextRoundDelegates(height + 2);
  };
  const bySignature = (signature: string) => byHeight(blocks.heightOf(signature) ?? 0);
  return {
    getBlockByHeight: byHeight,
    getBlockBySignature: bySignature,
    getLastBlock: () => blocks.last,
    getBlocksByRange(min, max) {
      const last = Math.min(max - 1, blocks.height);
      return Array.from({ length: Math.max(0, last - min + 1) }, (_, i) => byHeight(min + i)!);
    },
    getCountBlock: ({ signature }) => (blocks.heightOf(signature) === undefined ? 0 : 1),
    // Nothing to do: the chain core reports a block that continues another chain, and refuses it.
    chainBlockFork: () => undefined,
    getBlockSignatureByHeight: (height) => blocks.column('signature', height),
    getBlockGeneratorPublicKeyBufferByHeight: (height) =>
      height === current?.height ? current.generator : blocks.column('generator', height),

    getNewForgingDelegates: async (last, generator) =>
      (await nextForgers(last, generator)).map(({ address, vote = 0n }) => ({ address, vote })),
    getNextRoundGenerators: async (last, generator) =>
      (await nextForgers(last, generator)).map(({ address, numberOfForgeEntities = 0 }) => ({
        address,
        numberOfForgeEntities,
      })),
    /** The voters who elected the delegate for the round of that height: they voted in the round before. */
    getVoteForDelegate(delegate, height) {
      const round = bookings.roundOf(height) - 1;
      const votes = state.votes.find({ round, delegate }, 'delegate');
      return votes.map(({ voter: address, equity }) => ({ address, equity }));
    },
    getVoteRecords() {
      const records: Record<string, Record<string, bigint>> = {};
      for (const { delegate, voter, equity } of state.votes.find({ round: bookings.round })) {
        (records[voter] ??= {})[delegate] = equity;
      }
      return records;
    },
  };
}

/** Pays a block's rewards, as the chain core has calculated them. Also counts the blocks of each forger. */
export function blockTicks(bookings: Bookings, elections: Elections): BlockTickGetterHelper {
  const { state, config } = bookings;
  const mainAsset = assetKey(config.magic, config.assetType);
  // Changes the state without `bookings.move`, because nobody needs notes about rewards.
  const reward = (address: string, amount: bigint) => state.move(address, mainAsset, amount);
  return {
    updateForgingAccount(block, amount) {
      const address = addressOf(block.generatorPublicKeyBuffer, config.initials);
      reward(address, amount);
      bookings.change(address, { producedBlocks: state.account(address).producedBlocks + 1 });
      // On the home chain, the chain core does not name the forgers who missed their turns since the last block.
      const missed = config.generation.delegates
        ? block.roundOfflineGeneratersReadonlyMap
        : new Map<number, string[]>();
      for (const address of [...missed.values()].flat()) {
        bookings.change(address, { missedBlocks: state.account(address).missedBlocks + 1 });
      }
    },
    updateVotingAccount(_block, rewards) {
      for (const [address, amount] of Object.entries(rewards)) reward(address, amount);
    },
    updateHoldingAccount(_block, holders) {
      for (const { address, rewards } of holders) reward(address, rewards);
    },
    accumulateCirculations(_block, magic, assetType, amount) {
      const asset = state.assets.get(magic, assetType)!;
      state.assets.put({ ...asset, circulated: asset.circulated + amount });
    },
    // Nothing to store: voting power is calculated from the balances and transactions of the last round.
    saveVotingAccountEquity: () => undefined,
    saveVotingAccountLastInfoAndEquity: () => undefined,
    getMaxBeginBalanceAndMaxTxCountAndRate: (round) => elections.activity(round),
  };
}
