import { LogLevel, sdkLoggers, type Printer } from './console-log';
import { Injectable, ModuleStroge } from './module-store';
import { CustomError, platformInfo } from './platform';

/** The values for the placeholders of a message. */
export type ExceptionDetail = Readonly<Record<string, unknown>>;

/** A coded message with placeholders: "params {param} lost". */
export class ExceptionCode {
  constructor(
    readonly code: string,
    public message: string,
  ) {}

  build(detail?: ExceptionDetail | null): string {
    return fill(this.message, detail);
  }
}

/** Placeholders without a value stay, and placeholders inside a value aren't filled. */
function fill(template: string, detail?: ExceptionDetail | null): string {
  if (!detail) return template;
  return template.replace(/\{([^\\]+?)\}/g, (run, name: string) => String(detail[name] ?? run));
}

/** A failure with a code, the values in its message, and the module that raised it. */
export class Exception extends CustomError {
  static readonly TYPE: string = '';
  static readonly PLATFORM: string = '';
  static readonly CHANNEL: string = '';
  static readonly BUSINESS: string = '';
  static readonly MODULE?: string;
  static readonly FILE?: string;
  static readonly ERROR_CODE_MAP?: ReadonlyMap<string, string>;

  /** Compares the names of the types: each module has its own classes, so `instanceof` fails across modules. */
  static is(value: unknown): boolean {
    return (value as Partial<Exception> | null | undefined)?.type === this.TYPE;
  }

  readonly type: string;
  readonly PLATFORM: string;
  readonly CHANNEL: string;
  readonly BUSINESS: string;
  readonly MODULE?: string;
  readonly FILE?: string;
  readonly CODE: string;
  readonly SEVERIFY: string;

  constructor(
    readonly sourceMessage: ExceptionCode | string = '',
    readonly detail?: ExceptionDetail | null,
    code?: string | null,
    severity?: string | null,
  ) {
    super(typeof sourceMessage === 'string' ? fill(sourceMessage, detail) : sourceMessage.build(detail));
    const kind = new.target;
    const codes = kind.ERROR_CODE_MAP;
    this.type = kind.TYPE;
    this.PLATFORM = kind.PLATFORM;
    this.CHANNEL = kind.CHANNEL;
    this.BUSINESS = kind.BUSINESS;
    this.MODULE = kind.MODULE;
    this.FILE = kind.FILE;
    this.CODE =
      code ??
      (typeof sourceMessage === 'string'
        ? codes?.get(sourceMessage) || codes?.get('unknown error') || ''
        : sourceMessage.code);
    this.SEVERIFY = severity || 'major';
  }

  override get name(): string {
    return (this.constructor as typeof Exception).TYPE;
  }
}

/** No kind extends another: a `NetworkIOException` is no `IOException`. */
const KIND_NAMES = [
  'OutOfRangeException',
  'ArgumentException',
  'ArgumentIllegalException',
  'ArgumentFormatException',
  'NoFoundException',
  'ResponseException',
  'IOException',
  'NetworkIOException',
  'BusyIOException',
  'DatebaseIOException',
  'InterruptedException',
  'IllegalStateException',
  'TimeOutException',
  'BusyException',
  'ConsensusException',
  'AbortException',
  'RefuseException',
] as const;

type KindName = 'Exception' | (typeof KIND_NAMES)[number];

export type ExceptionKinds = Readonly<Record<KindName, typeof Exception>> & {
  /**
   * Adds the module's names to an exception class that the module has defined, and freezes the class. A second call for
   * the same class throws.
   */
  getException<Kind extends typeof Exception>(kind: Kind): Kind;
};

/** Makes the exception classes of one module. */
export function exceptionFactory(
  PLATFORM: string,
  CHANNEL: string,
  BUSINESS: string,
  MODULE?: string,
  FILE?: string,
  ERROR_CODE_MAP?: ReadonlyMap<string, string>,
): ExceptionKinds {
  const context = { PLATFORM, CHANNEL, BUSINESS, MODULE, FILE, ERROR_CODE_MAP };
  const getException = <Kind extends typeof Exception>(kind: Kind) =>
    // Defines the members instead of assigning them: a class can't assign members that its frozen parent has.
    Object.freeze(Object.defineProperties(kind, Object.getOwnPropertyDescriptors(context)));
  const kinds = {} as Record<KindName, typeof Exception>;
  kinds.Exception = getException(class extends Exception {});
  for (const name of KIND_NAMES) {
    kinds[name] = getException(
      class extends Exception {
        static override readonly TYPE = name;
      },
    );
  }
  return Object.assign(kinds, { getException });
}

export type ModuleExceptions = ExceptionKinds & Readonly<Record<keyof typeof LogLevel, Printer>>;

export interface ExceptionGeneratorOptions {
  readonly platformName?: string;
  readonly channelName?: string;
  readonly businessName?: string;
  readonly errorCodeMap?: ReadonlyMap<string, string>;
}

export type ExceptionGenerator = (
  moduleKind?: string,
  fileName?: string,
  options?: ExceptionGeneratorOptions,
) => ModuleExceptions;

/** Returns a function that gives each module its exception classes and its log printers. */
export function createExceptionGenerator(
  options: { readonly platform?: string; readonly channel?: string; readonly business?: string } = {},
): ExceptionGenerator {
  const platform = options.platform ?? platformInfo.getGlobalFlag('PLATFORM', platformInfo.platformName());
  const channel = options.channel ?? platformInfo.getGlobalFlag('CHANNEL', platformInfo.getChannel());
  const business = options.business ?? platformInfo.getGlobalFlag('BUSINESS', platformInfo.getBusiness());

  return (moduleKind = '', fileName = '', { platformName, channelName, businessName, errorCodeMap } = {}) => {
    const context = [platformName || platform, channelName || channel, businessName || business] as const;
    const place = (moduleKind && `:${moduleKind}`) + (fileName && `/${fileName}`);
    const namespace = `${context[1]}-${context[2]}`.toLowerCase() + place;
    const logger = sdkLoggers.create(namespace);
    const printer = (level: LogLevel) => logger.createPrinter(logger.color, level);
    return {
      log: printer(LogLevel.log),
      info: printer(LogLevel.info),
      warn: printer(LogLevel.warn),
      trace: printer(LogLevel.trace),
      success: printer(LogLevel.success),
      error: printer(LogLevel.error),
      ...exceptionFactory(...context, moduleKind, fileName, errorCodeMap),
    };
  };
}

/** Offers an exception generator in a module store, with names from global flags or the platform. */
@Injectable('ExceptionGeneratorModule', { dependencies: [ModuleStroge] })
export class ExceptionGeneratorModule {
  readonly exceptionGeneratorDefiner = createExceptionGenerator();

  constructor(readonly moduleMap: ModuleStroge) {}
}
