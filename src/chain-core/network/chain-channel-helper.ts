import { BlockHelper } from '#chain-core/blocks/block-helper';
import type { BlobDownload } from '#chain-core/host/host-modules';
import { AccountBaseHelper } from '#chain-core/model/accounts/account-helpers';
import { BaseHelper } from '#chain-core/model/accounts/field-validators';
import type { ChainConfig } from '#chain-core/model/config/chain-config';
import { TimeHelper } from '#chain-core/model/config/time-helper';
import { ErrorCodeTable } from '#chain-core/model/errors/error-codes';
import { ensure, moduleExceptions } from '#chain-core/model/errors/refusals';
import { TransactionHelper } from '#chain-core/transactions/transaction-helper';
import { encodeBinaryToHex } from '#toolkit/bytes';
import { isPromiseLike } from '#toolkit/deferred';
import { Exception } from '#toolkit/exceptions';
import { Injectable } from '#toolkit/module-store';
import { RequestAborter } from './aborter-options';
import { ensureField, isSuccess, messageChecks, type Checkers } from './message-checks';
import { channelMessages, type ChannelMessage, type MessageName } from './messages';

const { ArgumentFormatException } = moduleExceptions('CHANNEL', 'ChainChannelHelper');

/** Messages whose `box…` method returns the message itself. The methods of all other messages return a promise. */
const atOnce = [
  'NewTransactionReturn',
  'QueryBlockArg',
  'NewBlockArg',
  'NewBlockReturn',
  'GetPeerInfoArg',
  'GetPeerInfoReturn',
] as const satisfies MessageName[];
type AtOnce = (typeof atOnce)[number];

/** The function name in the errors of messages that can't be decoded. */
const places: Partial<Record<MessageName, string>> = {
  QueryTindexArg: 'boxQueryTindexArg',
  QueryTindexReturn: 'boxQueryTindexesReturn',
  GetTransactionInBlockArg: 'boxGetTransactionInBlockArg',
  GetTransactionInBlockReturn: 'boxGetTransactionInBlockReturn',
};

/** Messages for which the decoder's refusals are passed on. All other errors of the decoder become `INVALID_PARAMS`. */
const passingOn: readonly MessageName[] = [
  'DownloadTransactionArg',
  'NewTransactionArg',
  'OpenBlobArg',
  'ReadBlobArg',
  'CloseBlobArg',
];

export type Box<Name extends MessageName> = (
  bytes: Uint8Array,
  /** The most transactions that the message may have. */
  most?: number,
) => Name extends AtOnce ? ChannelMessage<Name> : Promise<ChannelMessage<Name>>;

/** One method for each message: `boxQueryBlockArg` reads and checks a request for a block. */
type Boxes = { readonly [Name in MessageName as `box${Name}`]: Box<Name> };

const AborterWithBoxes = RequestAborter as new (timeHelper: TimeHelper) => RequestAborter & Boxes;

/** Reads and checks the messages of peers. All channels of a chain core share it. */
@Injectable('chainChannelHelper', {
  dependencies: ['config', BaseHelper, TransactionHelper, BlockHelper, TimeHelper, AccountBaseHelper],
})
export class ChainChannelHelper extends AborterWithBoxes implements Checkers {
  private readonly messages = channelMessages(this.config.generation.name);

  constructor(
    readonly config: ChainConfig,
    readonly baseHelper: BaseHelper,
    readonly transctionHelper: TransactionHelper,
    readonly blockHelper: BlockHelper,
    timeHelper: TimeHelper,
    readonly accountBaseHelper: AccountBaseHelper,
  ) {
    super(timeHelper);
    for (const name of Object.keys(this.messages) as MessageName[]) {
      const box = (bytes: Uint8Array, most?: number) => this.open(name, bytes, most);
      Object.assign(this, {
        [`box${name}`]: (atOnce as readonly MessageName[]).includes(name)
          ? box
          : async (bytes: Uint8Array, most?: number) => box(bytes, most),
      });
    }
  }

  verifyDownloadBlobArgs({ downloadSize }: Pick<BlobDownload, 'downloadSize'>): void {
    const label = 'openArg.downloadSize';
    const isSize = this.baseHelper.isPositiveInteger(downloadSize);
    ensureField(isSize, label, downloadSize, { function: label });
  }

  private open(name: MessageName, bytes: Uint8Array, most?: number): unknown {
    const message = this.decode(name, bytes);
    const check = messageChecks[name] as
      ((message: object, checkers: Checkers, most?: number) => unknown) | undefined;
    if (!check || (name.endsWith('Return') && !isSuccess(message))) return message;
    const checked = check(message, this, most);
    return isPromiseLike(checked) ? checked.then(() => message) : message;
  }

  private decode(name: MessageName, bytes: Uint8Array): object {
    const where = places[name] && { function: places[name] };
    const body = (bytes as unknown) instanceof ArrayBuffer ? new Uint8Array(bytes) : bytes;
    ensure((body as unknown) instanceof Uint8Array, 'INVALID_PARAMS', { params: typeof body, ...where });
    try {
      return this.messages[name].decode(body);
    } catch (error) {
      if (passingOn.includes(name) && error instanceof Exception) throw error;
      const params = beginningOf(body);
      throw new ArgumentFormatException(ErrorCodeTable.INVALID_PARAMS, {
        params,
        error: String(error),
        ...where,
      });
    }
  }
}

/** Shortens bytes for an error text, so that the answer to a large invalid message stays small. */
function beginningOf(bytes: Uint8Array): string {
  const text = encodeBinaryToHex(bytes.slice(0, 32));
  return bytes.length > 32 ? `${text}… (${bytes.length} bytes)` : text;
}
