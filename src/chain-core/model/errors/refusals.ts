import { createExceptionGenerator, Exception, type ExceptionDetail } from '#toolkit/exceptions';
import { ErrorCodeTable, type ErrorKey } from './error-codes';

/** Returns the exception classes and the log printers for a module of the chain core. */
export const moduleExceptions = createExceptionGenerator({ channel: 'ORVANE', business: 'CORE' });

const refusalOf = (module: string) => moduleExceptions(module).ArgumentIllegalException;

/** The exception class for each group of error codes. Each class names its module, and peers receive that name, too. */
const refusals: Readonly<Record<string, typeof Exception>> = {
  '00': refusalOf('MODEL'),
  '11': refusalOf('TRANSACTION'),
  '12': refusalOf('BLOCK'),
  '22': refusalOf('CHANNEL'),
  '23': refusalOf('BLOB'),
};

/** Makes the exception of an error key, with the values for its message. */
export function refusal(key: ErrorKey, detail?: ExceptionDetail): Exception {
  const code = ErrorCodeTable[key];
  return new refusals[code.code.slice(4, 6)](code, detail);
}

const { ArgumentFormatException } = moduleExceptions('MODEL');

/** Turns a failure to read a value from outside into a coded exception. */
export function asRefusal(error: unknown): Exception {
  if (error instanceof Exception) return error;
  return new ArgumentFormatException((error as Error).message, null, ErrorCodeTable.PROP_IS_INVALID.code);
}

/** Throws the error of the key if the condition is false. */
export function ensure(condition: unknown, key: ErrorKey, detail?: ExceptionDetail): asserts condition {
  if (!condition) throw refusal(key, detail);
}
