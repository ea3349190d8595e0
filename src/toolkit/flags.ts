import { Injectable, ModuleStroge, Resolve, type Class } from './module-store';

export type FlagValue = boolean | number | string | undefined;
export type FlagMap = Map<string, FlagValue>;

type FlagType = 'boolean' | 'string' | 'number';
type Callbacks = [onEnable?: (value: FlagValue) => void, onDisable?: () => void];

/** Receives the instances that flags of `registerInjectionFlag` build. */
export interface FlagParamStack {
  setParam(instance: unknown, value: FlagValue): void;
}

/** The key under which classes that were passed to `registerInjectionFlag` can inject the flag's value. */
export const FLAG_VALUE = Symbol('flag-value');

const QUOTED = `"[^"]*"|'[^']*'`;
const FLAG = new RegExp(`(?:${QUOTED}|\\S)+`, 'g');
const NAME_AND_VALUE = new RegExp(`^((?:${QUOTED}|[^=])*)=?(.*)$`, 's');

/** Parses flags such as "a b=2 c='x y'", and calls back each time a registered flag is set. */
@Injectable('flagsHelper', { dependencies: [ModuleStroge, 'flagParamStack'] })
export class flagsHelper {
  private _applyedFlagMap: FlagMap = new Map();
  private readonly _flagInfomationMap = new Map<
    string,
    { readonly type: FlagType; readonly callbacks: Callbacks }
  >();

  constructor(
    readonly moduleMap: ModuleStroge,
    readonly flagParamStack: FlagParamStack,
  ) {}

  parse(text: string): FlagMap {
    const flags: FlagMap = new Map();
    for (const flag of text.match(FLAG) ?? []) {
      const [, name, value] = NAME_AND_VALUE.exec(flag)!;
      if (new RegExp(QUOTED).test(name)) throw new Error(`Flags format error: ${name} is invilde.`);
      flags.delete(name); // the last duplicate wins, and keeps its place
      flags.set(name, this.readValue(value, this._flagInfomationMap.get(name)?.type));
    }
    return flags;
  }

  /**
   * Without a registered type, a value is true, false, a number in its shortest form ("1.5", not "1.50"), or a text.
   */
  private readValue(text: string, type?: FlagType): FlagValue {
    const value = this.strToBool_(text);
    const number = parseFloat(text);
    switch (type) {
      case 'boolean':
        return value !== false;
      case 'string':
        return this._formatString(text);
      case 'number':
        return Number.isNaN(number) ? undefined : number;
    }
    if (typeof value === 'boolean') return value;
    return String(number) === text && text !== 'NaN' ? number : this._formatString(text);
  }

  strToBool_(text: string): boolean | string {
    if (/^(disabled?|false)$/i.test(text)) return false;
    return /^(enabled?|true|)$/i.test(text) || text;
  }

  /** Removes the quotes around a text. */
  _formatString(text: string): string {
    return /^(["']).*\1$/s.test(text) && text.length > 1 ? text.slice(1, -1) : text;
  }

  quote(flags: FlagMap): string {
    const texts = Array.from(flags, ([name, value]) => {
      if (value === undefined) return name;
      return `${name}=${typeof value === 'string' ? JSON.stringify(value) : value}`;
    });
    return texts.join(' ');
  }

  /** Replaces all flags. Flags that are no longer set get no `onDisable` call. */
  applyFlags(flags: string | FlagMap): FlagMap {
    const applied = typeof flags === 'string' ? this.parse(flags) : flags;
    for (const [name, value] of applied) this.setFlagValue(name, value);
    return (this._applyedFlagMap = new Map(applied));
  }

  getApplyedFlags(): string {
    return this.quote(this._applyedFlagMap);
  }

  getFlagValue(name: string): FlagValue {
    return this._applyedFlagMap.get(name);
  }

  hasFlag(name: string): boolean {
    return this._applyedFlagMap.has(name);
  }

  /** Returns false, and does nothing, if nobody registered the flag. */
  setFlagValue(name: string, value: FlagValue): boolean {
    const information = this._flagInfomationMap.get(name);
    if (!information) return false;
    const [onEnable, onDisable] = information.callbacks;
    if (value === false) {
      onDisable?.();
      this._applyedFlagMap.delete(name);
    } else {
      onEnable?.(value);
      this._applyedFlagMap.set(name, value);
    }
    return true;
  }

  registerBooleanFlag(name: string, ...callbacks: Callbacks): void {
    this.register('boolean', name, 'boolean', ...callbacks);
  }

  registerStringFlag(name: string, ...callbacks: Callbacks): void {
    this.register('string', name, 'string', ...callbacks);
  }

  registerNumberFlag(name: string, ...callbacks: Callbacks): void {
    this.register('number', name, 'number', ...callbacks);
  }

  /**
   * Builds the class each time the flag is set to anything but false, even if it was on before. The class can inject
   * the flag's value by the key `FLAG_VALUE`.
   */
  registerInjectionFlag(name: string, target: Class, type: FlagType = 'boolean'): void {
    this.register('injection', name, type, (value) => {
      // The mask also hides the instance built for an earlier value, so that a new one is built.
      const mask = new ModuleStroge([[FLAG_VALUE, value]]).set(target, undefined);
      this.flagParamStack.setParam(Resolve(target, this.moduleMap.installMask(mask)), value);
    });
  }

  private register(kind: string, name: string, type: FlagType, ...callbacks: Callbacks): void {
    if (this._flagInfomationMap.has(name)) throw new Error(`Duplicate registration ${kind} flag: ${name}.`);
    this._flagInfomationMap.set(name, { type, callbacks });
  }
}
