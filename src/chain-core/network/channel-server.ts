import { BlobHelper } from '#chain-core/host/blob-helper';
import { DunmoreBlobHelper } from '#chain-core/host/dunmore-blob-helper';
import { blockModels, type BlockModel, type BlockModelClass } from '#chain-core/model/blocks/block-models';
import { ChannelCommand } from '#chain-core/model/peers/channel-command';
import type { MessageModel } from '#chain-core/model/wire/message-model';
import type { QueneEventEmitter } from '#toolkit/emitters';
import { Inject, ModuleStroge, Resolve } from '#toolkit/module-store';
import { ChannelEngine, type ChainChannelEndpoint } from './channel-engine';
import { commandRow, type ArgumentOf } from './commands';
import { channelMessages, ChannelResponseStatus, type MessageName } from './messages';
import { ServedBlobs, type BlobServer } from './served-blobs';

type Result = Readonly<Record<string, unknown>>;

/** Lets the host answer a peer's requests. */
export abstract class ChannelServer extends ChannelEngine {
  @Inject(ModuleStroge) protected readonly modules!: ModuleStroge;
  private readonly messages = channelMessages(this.config.generation.name);
  /** The host's blob store, for serving blobs and for downloading them. */
  protected readonly blobHelper = Resolve<BlobHelper | DunmoreBlobHelper>(
    this.config.generation.blobHash === 'bytes' ? DunmoreBlobHelper : BlobHelper,
    this.modules.parent ?? this.modules,
  );
  private readonly servedBlobs = new ServedBlobs(this.blobServer());
  /** When the peer last answered "busy" to `fastBroadcastTransaction`. */
  protected _busyNewTransaction = 0;

  constructor(endpoint: ChainChannelEndpoint) {
    super(endpoint);
    endpoint.onClose(() => void this.servedBlobs.closeAll().catch((error) => this.report(error)));
  }

  protected message(name: MessageName, fields: object): MessageModel {
    return new this.messages[name](fields);
  }

  protected override async serve(
    cmd: ChannelCommand,
    binary: Uint8Array,
    served: boolean,
  ): Promise<MessageModel | Uint8Array | undefined> {
    const { argument, answer, event, binaryEvent, gives, readAlways } = commandRow(cmd)!;
    const read = async () => this.chainChannelHelper[`box${argument}`](binary) as Promise<MessageModel>;
    const request = readAlways ? await read() : undefined;
    if (cmd === ChannelCommand.NEW_BLOCK) this._maybeHeight = (request as ArgumentOf<'NEW_BLOCK'>).height;

    let result: unknown;
    const blobOperation = blobOperations[cmd];
    if (blobOperation) {
      result = await this.servedBlobs[blobOperation](request as never);
    } else if (!binaryEvent || served) {
      const emitter = this as QueneEventEmitter;
      if (binaryEvent && emitter.has(binaryEvent)) {
        return (await emitter.emit(binaryEvent, await read())) as Uint8Array | undefined;
      }
      // New blocks are emitted even without a listener for them, because wildcard listeners want to see them.
      if (request ?? emitter.has(event)) {
        result = await emitter.emit(event, request ?? (await read()));
      }
    }
    if (!result || (gives.length && (result as Result)[gives[0]] === undefined)) {
      return this.message(answer, { status: ChannelResponseStatus.busy });
    }
    const given = Object.fromEntries(gives.map((name) => [name, (result as Result)[name]]));
    if (given['block']) given['someBlock'] = this.withoutTransactions(given['block'] as BlockModel);
    return this.message(answer, { ...given, status: ChannelResponseStatus.success });
  }

  private withoutTransactions(block: BlockModel): object {
    const { TypedBlockHolder, MK } = blockModels(this.config.generation.name);
    const type = MK.get(block.constructor as BlockModelClass);
    return new TypedBlockHolder({ type, bytes: block.getBytes(false, false, true) });
  }

  protected override takeUnawaitedAnswer(cmd: ChannelCommand, binary: Uint8Array): void {
    if (cmd !== ChannelCommand.NEW_TRANSACTION_RETURN) return;
    const { status } = this.chainChannelHelper.boxNewTransactionReturn(binary);
    if (status === ChannelResponseStatus.busy) this._busyNewTransaction = this.timeHelper.now();
  }

  /**
   * Blobs come from the host's listeners if it has any, else from its blob store. Dunmore's store needs to know the
   * peer.
   */
  private blobServer(): BlobServer {
    const { blobHelper } = this;
    const store: BlobServer =
      blobHelper instanceof DunmoreBlobHelper
        ? {
            open: (blob) => blobHelper.open(this, blob),
            read: (range) => blobHelper.read(this, range),
            close: (blob) => blobHelper.close(this, blob),
            forget: () => blobHelper.destroyTarget(this),
          }
        : blobHelper;
    return {
      open: (blob) => (this.has('onOpenBlob') ? this.emit('onOpenBlob', blob) : store.open(blob)),
      read: (range) => (this.has('onReadBlob') ? this.emit('onReadBlob', range) : store.read(range)),
      close: (blob) =>
        this.has('onCloseBlob')
          ? this.emit('onCloseBlob', blob as ArgumentOf<'CLOSE_BLOB'>)
          : store.close(blob),
      forget: () => store.forget?.(),
    };
  }
}

const blobOperations: Partial<Record<ChannelCommand, 'open' | 'read' | 'close'>> = {
  [ChannelCommand.OPEN_BLOB]: 'open',
  [ChannelCommand.READ_BLOB]: 'read',
  [ChannelCommand.CLOSE_BLOB]: 'close',
};
