import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { ExceptionModel } from '#chain-core/model/peers/exception-model';
import type { Exception as AnyException } from '#toolkit/exceptions';

const { BusyException, ResponseException } = moduleExceptions('CHANNEL');

/** A peer decides what its errors say, but not how much of a log they fill, nor how long this node reads them. */
const LONGEST_MESSAGE = 1000;
const LONGEST_DETAIL = 10_000;

/** What a peer answered in place of its data, to be thrown. An answer without an error says that the peer is busy. */
export function reportedFailure({ error }: { readonly error?: ExceptionModel }): AnyException {
  if (!error) return new BusyException('The peer is busy');
  const detail = error.detailJSON.length <= LONGEST_DETAIL ? error.detail : {};
  return new ResponseException(error.message.slice(0, LONGEST_MESSAGE), detail, error.CODE);
}
