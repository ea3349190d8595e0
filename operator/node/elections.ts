import type { BlockHelper } from '#chain-core/blocks/block-helper';
import type { AccountInfo } from '#chain-core/host/host-modules';
import { once } from '#toolkit/call-once';
import type { BlockStore } from './block-store';
import type { Bookings } from './bookings';
import { assetKey, type Account } from './chain-state';

/**
 * Elects the forgers of the next round. Delegates are ranked by their votes in the round. A voter's votes depend on his
 * balance at the end of the last round, and on the number of transactions that he sent in it. On the home chain,
 * accounts are ranked by their "forge" entities.
 */
export class Elections {
  constructor(
    private readonly bookings: Bookings,
    private readonly blocks: BlockStore,
    private readonly blockHelper: BlockHelper,
  ) {}

  /**
   * Votes, voting power and entities are getters: most callers never read them, and they are slow to calculate.
   * @param owners the result of `entitiesOf('forge')`, if the caller has it
   */
  infoOf(address: string, round = this.bookings.round, owners?: ReadonlyMap<string, number>): AccountInfo {
    const account = this.bookings.state.account(address);
    const { producedBlocks } = account;
    const turns = producedBlocks + account.missedBlocks;
    const { delegates } = this.bookings.config.generation;
    // Calculates the votes only once, because a sort reads the rank of each account again and again.
    const vote = once(() => this.votesFor(address, round));
    const equityInfo = () => ({ round: this.bookings.round - 1, equity: String(this.equityLeft(address)) });
    const forgeEntities = once(() => (owners ?? this.entitiesOf('forge')).get(address) ?? 0);
    return {
      address,
      publicKey: account.publicKey,
      accountStatus: account.accountStatus,
      secondPublicKey: account.secondPublicKey,
      username: account.username,
      isDelegate: account.delegateSince !== undefined,
      isAcceptVote: account.acceptsVotes === 1,
      producedblocks: producedBlocks,
      productivity: turns && producedBlocks / turns,
      get vote() {
        return delegates ? vote() : undefined;
      },
      get equityInfo() {
        return delegates ? equityInfo() : undefined;
      },
      get numberOfForgeEntities() {
        return delegates ? undefined : forgeEntities();
      },
    };
  }

  // Delegates

  private votesFor(delegate: string, round: number): bigint {
    const votes = this.bookings.state.votes.find({ delegate, round }, 'delegate');
    return votes.reduce((sum, { equity }) => sum + equity, 0n);
  }

  private equityLeft(voter: string): bigint {
    const { round } = this.bookings;
    if (round === 1) return 0n;
    const spent = this.bookings.state.votes.find({ voter, round });
    return spent.reduce((left, { equity }) => left - equity, this.equityAfter(round - 1, voter));
  }

  private equityAfter(round: number, address: string): bigint {
    const { blocks, blockHelper } = this;
    const end = blockHelper.calcRoundEndHeight(round);
    const sent = blocks.countSent(address, { start: blockHelper.calcRoundStartHeight(round), end });
    return BigInt(
      blockHelper.calcAccountRoundEquity(sent, this.balanceAfter(end, address), blocks.byHeight(end)),
    );
  }

  private balanceAfter(height: number, address: string): bigint {
    const { state, config } = this.bookings;
    return state.accounts.at(height, address)?.assets.get(assetKey(config.magic, config.assetType)) ?? 0n;
  }

  delegates(): Account[] {
    return this.bookings.state.accounts.findBetween('delegateSince', 1, Number.MAX_SAFE_INTEGER);
  }

  /** Accounts that became delegates in the round of that height, sorted by the height and then by address. */
  newDelegates(height: number): Account[] {
    const { blockHelper, bookings } = this;
    const start = blockHelper.calcRoundStartHeightByHeight(height);
    const end = blockHelper.calcRoundEndHeightByHeight(height);
    return bookings.state.accounts
      .findBetween('delegateSince', start, end)
      .sort((a, b) => a.delegateSince! - b.delegateSince! || (a.address < b.address ? -1 : 1));
  }

  /**
   * Figures about the accounts that sent transactions in the stored blocks of the round: the highest balance at its
   * beginning, the most transactions of one account, and the ratio of the two.
   */
  activity(round: number) {
    const { blockHelper } = this;
    const [start, end] = [blockHelper.calcRoundStartHeight(round), blockHelper.calcRoundEndHeight(round)];
    let [balance, maxTxCount] = [0n, 0];
    for (const { sender, count } of this.blocks.senders({ start, end })) {
      const begun = this.balanceAfter(start - 1, sender);
      if (begun > balance) balance = begun;
      maxTxCount = Math.max(maxTxCount, count);
    }
    return { maxBeginBalance: String(balance), maxTxCount, rate: String(balance / BigInt(maxTxCount || 1)) };
  }

  // The home chain

  /** How many entities of the factory each account has, without frozen and destroyed ones. */
  entitiesOf(parent: string): Map<string, number> {
    const { state, config } = this.bookings;
    return state.possessions.count('possessor', { kind: 'Entity', magic: config.magic, parent, status: 0 });
  }

  // Rounds

  /** The candidates with the highest rank, without this round's forgers where nobody may forge two rounds in a row. */
  elected(): AccountInfo[] {
    const { generation, blockPerRound, ...rules } = this.bookings.config;
    const { ranking } = this.blockHelper.rules;
    const mayGoOn = generation.delegates
      ? rules.whetherToAllowDelegateContinusElections
      : rules.whetherToAllowGeneratorContinusElections;
    const barred = mayGoOn ? [] : this.present();
    const owners = generation.delegates ? undefined : this.entitiesOf('forge');
    const standing = owners
      ? [...owners.keys()]
      : this.delegates()
          .filter(({ acceptsVotes }) => acceptsVotes)
          .map(({ address }) => address);
    const candidates = standing
      .filter((address) => !barred.includes(address))
      .map((address) => this.infoOf(address, undefined, owners))
      .filter((candidate) => candidate[ranking[0]]);
    return this.blockHelper.sortInRankAccountInfoList(candidates).slice(0, blockPerRound);
  }

  /** The forgers who were chosen for this round. Others can replace them in a round that takes too long. */
  private present(): string[] {
    const { blocks, blockHelper } = this;
    const { roundLastAsset, genesisAsset } = blocks.byHeight(
      blockHelper.calcRoundEndHeight(this.bookings.round - 1) || 1,
    )!.asset;
    return (roundLastAsset ?? genesisAsset!)[blockHelper.rules.nextRound].map(({ address }) => address);
  }
}
