import type { BlockGetterHelper } from '#chain-core/host/host-modules';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import { blockModels, BlockType, type BlockModel } from '#chain-core/model/blocks/block-models';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { ChannelCommand } from '#chain-core/model/peers/channel-command';
import { WildcardQueneEventEmitter } from '#toolkit/emitters';
import { Inject } from '#toolkit/module-store';
import { ChainChannelHelper } from './chain-channel-helper';
import type { ServingEvents } from './commands';
import type { RequestLimitInfo, RequestLimitStrategy } from './request-limits';

const { NoFoundException } = moduleExceptions('CHANNEL', 'ChainChannelBase');

/** The events of a channel, for its host. */
export interface ChannelEvents extends ServingEvents {
  /** Handlers return a `ResponseLimitConfig` or undefined. */
  onGetResponseLimitConfig: { readonly cmd: ChannelCommand; readonly requestLimitInfo?: RequestLimitInfo };
  /** Handlers return an object with another `requestLimitStrategy`, or undefined. */
  onBreakRequestLimit: {
    readonly cmd: ChannelCommand;
    readonly requestLimitStrategy: RequestLimitStrategy;
    readonly requestLimitInfo?: RequestLimitInfo;
  };
  afterRequestWithBinaryData: {
    readonly cmd: ChannelCommand;
    readonly query: Uint8Array;
    readonly res: unknown;
  };
  /** A peer sent an invalid message, or the host failed to answer. */
  handleMessageError: { readonly handleName: string; readonly error: unknown };
}

export interface BlockQuery {
  readonly height?: number;
  readonly signature?: string;
}

/** The end of a peer's chain, as far as it is known here. */
export interface KnownEnd {
  readonly maxHeight?: number;
  readonly lastBlock?: BlockModel;
}

export type PeerBlockGetter = BlockGetterHelper & { maxHeight: number; lastBlock: BlockModel };

/** One peer, or a group of peers that is used like one. */
export abstract class ChainChannelBase extends WildcardQueneEventEmitter<ChannelEvents> {
  @Inject('config') readonly config!: ChainConfig;
  @Inject(TimeHelper) readonly timeHelper!: TimeHelper;
  @Inject(BaseHelper) readonly baseHelper!: BaseHelper;
  @Inject(ChainChannelHelper) readonly chainChannelHelper!: ChainChannelHelper;
  private blockGetter?: PeerBlockGetter;

  abstract findBlock(query: BlockQuery): Promise<BlockModel | undefined>;

  /** Returns a getter that finds the peer's blocks. All calls return the same getter. */
  toBlockGetterHelper({ maxHeight, lastBlock }: KnownEnd = {}): PeerBlockGetter {
    const getter = (this.blockGetter ??= this.makeBlockGetter());
    if (this.baseHelper.isPositiveFloatNotContainZero(maxHeight)) getter.maxHeight = maxHeight!;
    if (lastBlock) getter.lastBlock = lastBlock;
    return getter;
  }

  private makeBlockGetter(): PeerBlockGetter {
    const Genesis = blockModels(this.config.generation.name).KM.get(BlockType.GENESIS)!;
    const getter: Pick<PeerBlockGetter, 'getBlockByHeight' | 'getBlockBySignature' | 'getLastBlock'> & {
      maxHeight: number;
      lastBlock: BlockModel;
    } = {
      maxHeight: 1,
      lastBlock: Genesis.fromObject(this.config.genesisBlock) as BlockModel,
      getBlockByHeight: (height) => this.findBlock({ height }),
      getBlockBySignature: (signature) => this.findBlock({ signature }),
      getLastBlock: async () => {
        const { maxHeight } = getter;
        if (getter.lastBlock.height !== maxHeight) {
          const last = await this.findBlock({ height: maxHeight });
          if (!last) throw new NoFoundException(`The peer has no block at its height ${maxHeight}`);
          getter.lastBlock = last;
        }
        return getter.lastBlock;
      },
    };
    return getter as PeerBlockGetter;
  }
}
