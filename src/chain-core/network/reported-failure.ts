import { moduleExceptions } from '#chain-core/model/errors/refusals';
import type { ExceptionModel } from '#chain-core/model/peers/exception-model';
import type { Exception as AnyException } from '#toolkit/exceptions';

const { BusyException, ResponseException } = moduleExceptions('CHANNEL');

/** Limits for the errors that a peer sends: long ones would fill the log and take long to read. */
const LONGEST_MESSAGE = 1000;
const LONGEST_DETAIL = 10_000;

/** Makes an exception of a peer's unsuccessful answer. An answer without an error means that the peer is busy. */
export function reportedFailure({ error }: { readonly error?: ExceptionModel }): AnyException {
  if (!error) return new BusyException('The peer is busy');
  const detail = error.detailJSON.length <= LONGEST_DETAIL ? error.detail : {};
  return new ResponseException(error.message.slice(0, LONGEST_MESSAGE), detail, error.CODE);
}
