import { createExceptionGenerator, Exception, type ExceptionDetail } from '#toolkit/exceptions';
import { ErrorCodeTable, type ErrorKey } from './error-codes';

/** Gives a module of the chain core its kinds of exceptions and the printers of its log. */
export const moduleExceptions = createExceptionGenerator({ channel: 'ORVANE', business: 'CORE' });

const refusalOf = (module: string) => moduleExceptions(module).ArgumentIllegalException;

/** By the group of the error's code. An exception tells its module, also to peers that it is passed on to. */
const refusals: Readonly<Record<string, typeof Exception>> = {
  '00': refusalOf('MODEL'),
  '11': refusalOf('TRANSACTION'),
  '12': refusalOf('BLOCK'),
  '22': refusalOf('CHANNEL'),
  '23': refusalOf('BLOB'),
};

/** The exception of an error key, with the values that its message names. */
export function refusal(key: ErrorKey, detail?: ExceptionDetail): Exception {
  const code = ErrorCodeTable[key];
  return new refusals[code.code.slice(4, 6)](code, detail);
}

const { ArgumentFormatException } = moduleExceptions('MODEL');

/** A failure to read a value from outside, as a refusal like any other. */
export function asRefusal(error: unknown): Exception {
  if (error instanceof Exception) return error;
  return new ArgumentFormatException((error as Error).message, null, ErrorCodeTable.PROP_IS_INVALID.code);
}

/** The first condition that does not hold ends the whole check, with its code and the values named. */
export function ensure(condition: unknown, key: ErrorKey, detail?: ExceptionDetail): asserts condition {
  if (!condition) throw refusal(key, detail);
}
