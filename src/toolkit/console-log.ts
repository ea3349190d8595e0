/*
 * Gives each namespace a cached logger and lets a filter text decide which of them print. A
 * factory loads that text on construction and parses it into patterns; after a change it saves the
 * text and has its cached loggers recompute their flags. A logger hands out printers that check
 * these flags at each call, then pass the arguments through the factory's `formatArgs` and
 * `printArgs`. The browser factory supplies storage, colours and console output, and a shared
 * instance is created when the module loads.
 */
import { EasyMap } from './collections';
import { globalThisProxy } from './platform';

/**
 * A level added here also needs an entry in `CONSOLE_METHODS`, which chooses the console method.
 */
export enum LogLevel {
  log,
  info,
  warn,
  trace,
  success,
  error,
}

/** An entry of the "debug" setting: "chain:*" enables, "-chain:block" disables; the later entry wins. */
interface NamespaceFilter {
  /**
   * The entry as written, including its `-`. Saving, comparing and removing use this text.
   */
  readonly source: string;
  readonly type: 'enable' | 'disable';
  readonly regexp: RegExp;
}

export interface Printer {
  /** Prints like the console: a format text first, then its arguments. */
  (...args: unknown[]): void;
  readonly enabled: boolean;
}

/** A printer's settings. It only prints while its logger is enabled, too. */
interface PrinterScope {
  readonly color: string;
  readonly level: LogLevel;
  enabled: boolean;
}

type Formatter = (value: unknown) => string;

/** The loggers of one output, and the filters that decide what they print. */
export abstract class SdkLoggerFactory {
  abstract readonly colors: readonly string[];
  abstract readonly formatters: Readonly<Record<string, Formatter>>;
  /** Returns the stored filter text. */
  protected abstract load(): string;
  /**
   * Gets the entries joined by commas, or an empty text when no filter is left.
   */
  protected abstract save(filters: string): void;
  abstract canUseColors(): boolean;
  /** Adds the namespace, and if enabled time and duration, to the arguments. The first argument is the format text. */
  abstract formatArgs(logger: SdkLogger, args: unknown[], scope: PrinterScope): void;
  abstract printArgs(logger: SdkLogger, args: unknown[], scope: PrinterScope): void;

  private namespaceFilters: NamespaceFilter[] = [];
  private _levelFilter: (level: LogLevel) => boolean = () => true;
  /**
   * Filter changes reach only the loggers in this map; one that was removed gets no more updates.
   */
  private readonly _createdDebugCache = new EasyMap((namespace: string) => new SdkLogger(namespace, this));

  constructor() {
    // Runs before the fields of a subclass are initialised, so `load` and `save` must not rely on
    // them. The text is also saved back at once, normalised: `a, b a` becomes `a,b`.
    this.setNamespaceFilter(this.load());
  }

  create(namespace: string): SdkLogger {
    return this._createdDebugCache.forceGet(namespace);
  }

  destroy(namespace: string): boolean {
    return this._createdDebugCache.delete(namespace);
  }

  getCreatedDebugs(): SdkLogger[] {
    return [...this._createdDebugCache.values()];
  }

  get levelFilter(): (level: LogLevel) => boolean {
    return this._levelFilter;
  }

  set levelFilter(filter: (level: LogLevel) => boolean) {
    this._levelFilter = filter;
    this.reevaluate();
  }

  isEnabled(namespace: string, level: LogLevel): boolean {
    // Checked before the wildcard rule, so even a namespace ending in `*` is silent at a refused
    // level.
    if (!this.levelFilter(level)) return false;
    if (namespace.endsWith('*')) return true; // such a logger ignores the namespace filters
    // Searching from the end makes the later entry win. Without a match the result is undefined,
    // so the namespace stays disabled.
    return this.namespaceFilters.findLast(({ regexp }) => regexp.test(namespace))?.type === 'enable';
  }

  /**
   * Multiplies the hash by 31 and adds the next character code; `| 0` wraps it to 32 bits, so it
   * can turn negative and needs `Math.abs`. For `abc` the hash is 96354, and 96354 % 74 colours
   * gives index 6, `#006080`.
   */
  selectColor(namespace: string): string {
    let hash = 0;
    for (let i = 0; i < namespace.length; i++) hash = ((hash << 5) - hash + namespace.charCodeAt(i)) | 0;
    return this.colors[Math.abs(hash) % this.colors.length];
  }

  getNamespaceFilter(): string[] {
    return this.namespaceFilters.map(({ source }) => source);
  }

  setNamespaceFilter(filters: string | readonly string[]): void {
    // `String` joins an array with commas, so lists and texts take the same path. A duplicate
    // keeps its first place.
    const entries = String(filters)
      .split(/[\s,]+/)
      .filter(Boolean);
    this.applyFilters([...new Set(entries)].map(parseFilter));
  }

  /** Adds a filter, by default at the end, where it wins over all others. */
  addNamespaceFilter(filter: string, position = Infinity): void {
    // An equal entry is taken out first, so adding it again moves it, and `position` counts in the
    // list without it.
    const filters = this.namespaceFilters.filter(({ source }) => source !== filter);
    // A negative position means the end; `toSpliced` also clamps one beyond the list, such as
    // `Infinity`, to the end.
    const index = position >= 0 ? position : filters.length;
    this.applyFilters(filters.toSpliced(index, 0, parseFilter(filter)));
  }

  removeNamespaceFilter(filter: string | number): boolean {
    const index = typeof filter === 'number' ? filter : this.getNamespaceFilter().indexOf(filter);
    // Stops at an index of -1 for an unlisted text, with which `toSpliced` would remove the last
    // entry.
    if (!this.namespaceFilters[index]) return false;
    this.applyFilters(this.namespaceFilters.toSpliced(index, 1));
    return true;
  }

  private applyFilters(filters: NamespaceFilter[]): void {
    // The list must be in place first: saving reads it, and the loggers' `reevaluate` tests their
    // namespaces against it.
    this.namespaceFilters = filters;
    this.save(this.getNamespaceFilter().join());
    this.reevaluate();
  }

  private reevaluate(): void {
    for (const logger of this.getCreatedDebugs()) logger.reevaluate();
  }
}

/**
 * Turns `*` into `.*` and escapes the other special characters, so `a.b` doesn't match `axb`. The
 * anchors make an entry cover the whole namespace: `chain` doesn't enable `chain:tx`.
 */
function parseFilter(source: string): NamespaceFilter {
  const disables = source.startsWith('-');
  const parts = source.slice(disables ? 1 : 0).split('*');
  const pattern = parts.map((part) => part.replace(/[.+?^${}()|[\]\\]/g, '\\$&')).join('.*');
  return { source, type: disables ? 'disable' : 'enable', regexp: new RegExp(`^${pattern}$`, 's') };
}

export interface SdkLoggerOptions {
  readonly enableTime?: boolean;
  readonly enableDuration?: boolean;
  readonly level?: LogLevel;
}

/** The printers of one namespace. */
export class SdkLogger {
  /** Lets the factory's formatters replace directives such as "%j". Otherwise the console gets them all. */
  $enableDefaultFormatter = false;
  readonly enableTime: boolean;
  readonly enableDuration: boolean;
  readonly level: LogLevel;
  readonly color: string;
  /** Prints in the logger's own colour and level. */
  readonly print: Printer;

  private _useColors: boolean;
  private _enabled: boolean;
  private readonly printers = new EasyMap<string, { scope: PrinterScope; printer: Printer }>();
  private previousPrint = Date.now();
  private lastPrint = Date.now();

  constructor(
    readonly namespace: string,
    private readonly _creater: SdkLoggerFactory,
    { enableTime = false, enableDuration = false, level = LogLevel.log }: SdkLoggerOptions = {},
  ) {
    this.enableTime = enableTime;
    this.enableDuration = enableDuration;
    this.level = level;
    this.color = _creater.selectColor(namespace);
    this._useColors = _creater.canUseColors();
    this._enabled = _creater.isEnabled(namespace, level);
    // This scope isn't in `printers`, so `reevaluate` leaves its flag true; `_enabled` already
    // takes the logger's own level into account.
    this.print = this.makePrinter({ color: this.color, level, enabled: true });
  }

  get useColors(): boolean {
    return this._useColors;
  }

  forceSetUseColors(useColors: boolean): void {
    this._useColors = useColors;
  }

  get enabled(): boolean {
    return this._enabled;
  }

  /**
   * Holds until the next filter change, when `reevaluate` computes the flag anew.
   */
  forceSetEnabled(enabled: boolean): void {
    this._enabled = enabled;
  }

  /** Returns the same printer for the same colour and level. */
  createPrinter(color: string, level: LogLevel): Printer {
    return this.printers.forceGet(`${color} ${level}`, () => {
      // The printer's closure and `printers` share this object, so an update by `reevaluate` takes
      // effect in printers already handed out.
      const scope = { color, level, enabled: this._creater.levelFilter(level) };
      return { scope, printer: this.makePrinter(scope) };
    }).printer;
  }

  deletePrinter(color: string, level: LogLevel): boolean {
    // A printer that a caller still holds keeps working, but its level flag is no longer updated.
    return this.printers.delete(`${color} ${level}`);
  }

  /** Milliseconds between the last two prints. The logger's creation counts as a print. */
  getDiff(): number {
    return this.lastPrint - this.previousPrint;
  }

  getDuration(): string {
    return shortDuration(this.getDiff());
  }

  getTime(): string {
    return new Date().toLocaleTimeString();
  }

  /** Called by the factory after a change of its filters. */
  reevaluate(): void {
    this._enabled = this._creater.isEnabled(this.namespace, this.level);
    for (const { scope } of this.printers.values()) scope.enabled = this._creater.levelFilter(scope.level);
  }

  destroy(): void {
    this._enabled = false;
    this._creater.destroy(this.namespace);
  }

  private makePrinter(scope: PrinterScope): Printer {
    const isEnabled = () => scope.enabled && this._enabled;
    const print = (...args: unknown[]) => {
      // Returns before the times are touched, so suppressed calls don't count for `getDiff`.
      if (!isEnabled()) return;
      this.previousPrint = this.lastPrint;
      this.lastPrint = Date.now();
      // The later steps need a format text in front: `{ a: 1 }` becomes `'%O', { a: 1 }`.
      if (typeof args[0] !== 'string') args.unshift('%O');
      // Must precede `formatArgs`, which can insert `%c` directives and arguments of its own and
      // so shift the positions.
      if (this.$enableDefaultFormatter) this.applyFormatters(args);
      this._creater.formatArgs(this, args, scope);
      this._creater.printArgs(this, args, scope);
    };
    // A getter, so that the flag follows later changes of the filters.
    return Object.defineProperty(print, 'enabled', { get: isEnabled }) as Printer;
  }

  /** Replaces the directives that have a formatter; the console replaces the others. */
  private applyFormatters(args: unknown[]): void {
    // Index of the next unused argument. A formatted argument is removed, so the index stays; a
    // directive left to the console moves it on. `'%o %j'` with 1 and 2 becomes `'%o 2'` with 1.
    let position = 1;
    args[0] = (args[0] as string).replace(/%([a-zA-Z%])/g, (directive, letter: string) => {
      if (letter === '%') return directive;
      const format = this._creater.formatters[letter];
      if (format) return format(args.splice(position, 1)[0]);
      position++;
      return directive;
    });
  }
}

const DURATION_UNITS = [
  [86_400_000, 'd'],
  [3_600_000, 'h'],
  [60_000, 'm'],
  [1_000, 's'],
  [1, 'ms'],
] as const;

/** 1500 gives "2s", 60000 gives "1m". */
export function shortDuration(ms: number): string {
  // Chooses the largest unit that fits, before rounding. Nothing fits 0, so the fallback gives
  // `0ms`.
  const [size, unit] = DURATION_UNITS.find(([size]) => Math.abs(ms) >= size) ?? [1, 'ms'];
  return `${Math.round(ms / size)}${unit}`;
}

/** Prints to the console. Browsers keep the filters in `localStorage.debug`. */
export class BrowserSdkLoggerFactory extends SdkLoggerFactory {
  /**
   * These constants are declared further down and read when an instance is created, so
   * `sdkLoggers` has to stay below them.
   */
  override readonly colors = BROWSER_COLORS;
  override readonly formatters = BROWSER_FORMATTERS;

  override canUseColors(): boolean {
    return true;
  }

  protected override load(): string {
    try {
      return globalThisProxy.localStorage?.getItem('debug') ?? '';
    } catch {
      return ''; // a browser may forbid local storage
    }
  }

  protected override save(filters: string): void {
    try {
      if (filters) globalThisProxy.localStorage?.setItem('debug', filters);
      else globalThisProxy.localStorage?.removeItem('debug');
    } catch {
      // A failure to store is ignored; the filters still apply in memory.
      return;
    }
  }

  override formatArgs(logger: SdkLogger, args: unknown[], { color }: PrinterScope): void {
    const label = (logger.enableTime ? `[${logger.getTime()}] ` : '') + logger.namespace;
    // The first `%c` colours the label and the second, with an empty style, resets it for the
    // message: `'%c%s%c hi', 'color: red', 'ns', ''`.
    if (logger.useColors) args.splice(0, 1, `%c%s%c ${args[0]}`, `color: ${color}`, label, '');
    else args[0] = `${label} ${args[0]}`;
    if (logger.enableDuration) args.push(`+${logger.getDuration()}`);
  }

  override printArgs(_logger: SdkLogger, args: unknown[], { level }: PrinterScope): void {
    // Looks the method up at each print, so one that was replaced in the meantime, such as by a
    // spy, is used.
    console[CONSOLE_METHODS[level]](...args);
  }
}

const CONSOLE_METHODS = {
  [LogLevel.log]: 'log',
  [LogLevel.info]: 'info',
  [LogLevel.warn]: 'warn',
  [LogLevel.trace]: 'trace',
  [LogLevel.success]: 'info',
  [LogLevel.error]: 'error',
} as const;

const BROWSER_FORMATTERS: Readonly<Record<string, Formatter>> = {
  j: (value) => {
    // `JSON.stringify` throws on circular values and on a bigint; the message is printed instead,
    // so that logging doesn't break its caller.
    try {
      return JSON.stringify(value);
    } catch (error) {
      return `[UnexpectedJSONParseError]: ${(error as Error).message}`;
    }
  },
  t: (value) =>
    new Date(value instanceof Date || typeof value === 'number' ? value : String(value)).toLocaleString(),
  s: String,
  d: (value) => String(Number(value)),
};

const BROWSER_COLORS = (
  '0000CC 0000FF 0033CC 0033FF 0066CC 0050c8 006080 005c99 006800 00681a 006733 00654c 006363 006179 3300CC ' +
  '3300FF 3333CC 3232fb 2b55aa 274ec4 205f7e 1e5b97 1a6700 1a671a 196633 19644b 196262 186078 6600CC 6500fd ' +
  '6633CC 5c2ee6 326500 326419 9100c2 8300da 842cb1 7928ca 496100 486018 b60000 b4002d b00058 a9007e 9f009f ' +
  '9500ba a72a00 a62a2a a32951 9d2776 952595 8c23af 8c4600 8b4523 715400 70541c 5c5c00 5b5b17 b50024 b20047 ' +
  'ad0068 a70086 ac2200 ab2222 a82243 a42163 9f207f 981e98 973d00 973c1e 804d00 804d1a 6c5600 6c5616'
)
  .split(' ')
  .map((color) => `#${color}`);

/** The loggers of the whole process. */
export const sdkLoggers = new BrowserSdkLoggerFactory();
