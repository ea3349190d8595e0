import { inject, Injectable } from '@angular/core';
import { Environment } from './environment';

const LogLevel = { success: 1, error: 2, warn: 4, info: 8, log: 16, verbose: 32 };
/** The name of a level stands for that level and all those before it. */
const LogLevelPreset = {
  disable: 0,
  success: 1,
  error: 3,
  warn: 7,
  info: 15,
  log: 31,
  verbose: 63,
  enable: -1,
};
type Level = keyof typeof LogLevel;

/** The settings with which a logger is created. Its owner's member `__console_internal_config__` replaces them. */
export interface LoggerInternalConfig {
  /** A strict logger only follows rules with its exact name. */
  matchMode?: 'strict' | 'loose';
  /** Levels that are on before the rules are read. */
  default?: string;
  /** Levels applied after the rules. */
  extends?: string;
}

interface ConfiguredOwner {
  __console_internal_config__?: LoggerInternalConfig;
}

/** Decides which logger writes which levels, by the rules of the local setting "logger", read once at the start. */
@Injectable({ providedIn: 'root' })
export class LoggerConfig {
  readonly enable: boolean;
  readonly rules: readonly LoggerRule[];

  constructor() {
    const { development } = inject(Environment);
    const setting = globalThis.localStorage?.getItem('logger') ?? null;
    if (development && setting === null) globalThis.localStorage?.setItem('logger', 'enable');
    this.enable = development || setting !== null;
    this.rules = parseLoggerRules(setting ?? '');
  }

  isEnable(name: string, level: Level, config?: LoggerInternalConfig): boolean {
    if (!this.enable) return false;
    let mask = applyLevels(0, config?.default);
    for (const rule of this.rules) {
      const applies = config?.matchMode === 'strict' ? rule.pattern === name : rule.matcher.test(name);
      if (applies) mask = applyLevels(mask, rule.levels);
    }
    return (applyLevels(mask, config?.extends) & LogLevel[level]) !== 0;
  }
}

interface LoggerRule {
  readonly pattern: string;
  readonly matcher: RegExp;
  readonly levels: string;
}

/** "service/*=warn, pipe=+log": patterns with levels. Levels without a pattern apply to all loggers but strict ones. */
function parseLoggerRules(setting: string): LoggerRule[] {
  const pieces = setting.split(',').map((piece) => piece.trim());
  return pieces.filter(Boolean).map((piece) => {
    const [, before, after] = /^([^=]*)=(.*)$/s.exec(piece) ?? [piece, '*', piece];
    const pattern = before!.trim() || '*';
    return { pattern, matcher: toMatcher(pattern), levels: after!.trim() || 'enable' };
  });
}

function toMatcher(pattern: string): RegExp {
  try {
    return new RegExp(pattern.replace(/\*+/g, '.*'));
  } catch {
    return new RegExp(pattern.replace(/[^\w/]/g, '\\$&'));
  }
}

/** "warn" adds a preset, "+log" adds one level, "-log" switches off all other levels. Unknown words change nothing. */
export function applyLevels(mask: number, levels = ''): number {
  for (const [, sign, word] of levels.matchAll(/([+-]?)([^\s,]+)/g)) {
    const bits = lookUp(sign ? LogLevel : LogLevelPreset, word!);
    if (bits === undefined) continue;
    mask = sign === '-' ? mask & bits : mask | bits;
  }
  return mask;
}

function lookUp(table: Record<string, number>, word: string): number | undefined {
  return Object.hasOwn(table, word) ? table[word] : undefined;
}

type Arguments = () => unknown[];
const GREY = 'color:#9e9e9e';

/** Writes messages whose level is on. The lazy methods compute their arguments only if it is. */
export class Logger {
  /** Names and settings are functions, so that they follow later changes of the owner. */
  constructor(
    private readonly config: LoggerConfig,
    private readonly prefix: () => string,
    readonly getName: () => string = prefix,
    private readonly internalConfig: () => LoggerInternalConfig | undefined = () => undefined,
  ) {}

  isEnable(level: Level): boolean {
    return this.config.isEnable(this.getName(), level, this.internalConfig());
  }

  verbose(...args: unknown[]): void {
    this.lazyVerbose(() => args);
  }
  log(...args: unknown[]): void {
    this.lazyLog(() => args);
  }
  debugger(...args: unknown[]): void {
    this.lazyDebugger(() => args);
  }
  info(...args: unknown[]): void {
    this.lazyInfo(() => args);
  }
  warn(...args: unknown[]): void {
    this.lazyWarn(() => args);
  }
  error(...args: unknown[]): void {
    this.lazyError(() => args);
  }
  success(...args: unknown[]): void {
    this.lazySuccess(() => args);
  }

  lazyVerbose(args: Arguments): void {
    if (!this.isEnable('verbose')) return;
    console.debug(`%c ${this.prefix()} ${args().join(' ')}`, `${GREY};font-size:0.8em;`);
  }
  lazyLog(args: Arguments): void {
    if (this.isEnable('log')) console.debug(`%c${this.prefix()}`, GREY, ...args());
  }
  lazyDebugger(args: Arguments): void {
    if (this.isEnable('log')) console.trace(`%c${this.prefix()}`, GREY, ...args());
  }
  lazyInfo(args: Arguments): void {
    if (this.isEnable('info')) console.info(`%c${this.prefix()}`, 'color:#00bcd4', ...args());
  }
  lazyWarn(args: Arguments): void {
    if (this.isEnable('warn')) console.warn(this.prefix(), ...args());
  }
  lazyError(args: Arguments): void {
    if (this.isEnable('error')) console.error(this.prefix(), ...args());
  }
  lazySuccess(args: Arguments): void {
    if (this.isEnable('success')) console.log(`%c${this.prefix()}✔`, 'color:#4caf50', ...args());
  }
}

/** Makes the named loggers. The rules of the setting "logger" refer to these names. */
@Injectable({ providedIn: 'root' })
export class LoggerService {
  /** The app's own instance, for functions without injection. */
  static current?: LoggerService;

  private readonly config = inject(LoggerConfig);

  constructor() {
    LoggerService.current = this;
  }

  createLogger(name: string, owner?: object, config?: LoggerInternalConfig, kind = ''): Logger {
    return new Logger(
      this.config,
      () => name,
      () => kind + name,
      () => (owner as ConfiguredOwner | undefined)?.__console_internal_config__ ?? config,
    );
  }

  createLoggerForService(owner: object, name: string, config?: LoggerInternalConfig): Logger {
    return this.createLogger(name, owner, config, 'service/');
  }

  createLoggerForGuard(owner: object, name: string, config?: LoggerInternalConfig): Logger {
    return this.createLogger(name, owner, config, 'guard/');
  }

  createLoggerForResolver(name: string, config?: LoggerInternalConfig): Logger {
    return this.createLogger(name, undefined, config, 'resolver/');
  }

  createLoggerFromPipe(pipe: object, config?: LoggerInternalConfig): Logger {
    return this.createLogger(declarationOf(pipe).ɵpipe?.name ?? '', pipe, config, 'pipe/');
  }

  createLoggerFromDirective(directive: object, config?: LoggerInternalConfig): Logger {
    const selectors = declarationOf(directive).ɵdir?.selectors ?? [];
    return this.createLogger(selectors.flat().filter(Boolean).join(';'), directive, config, 'dire/');
  }

  /**
   * A logger that is named after the component's element. Only the element's attribute data-logger can set `extends`.
   */
  createLoggerFromComp(component: ComponentOwner, config?: LoggerInternalConfig): Logger {
    return this.createLoggerFromElement(component.hostElement, config, declarationOf(component).ɵcmp?.id);
  }

  createLoggerFromElement(element: HTMLElement, config?: LoggerInternalConfig, typeId?: string): Logger {
    const name = element.tagName.toLowerCase();
    return new Logger(
      this.config,
      () => `<${name}>` + (element.id ? `#${element.id}:` : typeId ? `~${typeId}:` : ''),
      () => name,
      () => ({ ...config, extends: element.dataset['logger'] }),
    );
  }
}

interface ComponentOwner {
  readonly hostElement: HTMLElement;
}

interface Declaration {
  readonly ɵcmp?: { readonly id: string };
  readonly ɵdir?: { readonly selectors?: readonly (readonly (string | number)[])[] };
  readonly ɵpipe?: { readonly name: string };
}

/** Angular's compiled form of the class's decorator: its names survive a build, class names do not. */
function declarationOf(instance: object): Declaration {
  return instance.constructor as Declaration;
}
