import { Injectable, ModuleStroge, Resolve, type Class } from './module-store';

export type FlagValue = boolean | number | string | undefined;
export type FlagMap = Map<string, FlagValue>;

type FlagType = 'boolean' | 'string' | 'number';
type Callbacks = [onEnable?: (value: FlagValue) => void, onDisable?: () => void];

/** Receives what the injection flags build. */
export interface FlagParamStack {
  setParam(instance: unknown, value: FlagValue): void;
}

/** Under this key the class of an injection flag finds the flag's value. */
export const FLAG_VALUE = Symbol('flag-value');

const QUOTED = `"[^"]*"|'[^']*'`;
const FLAG = new RegExp(`(?:${QUOTED}|\\S)+`, 'g');
const NAME_AND_VALUE = new RegExp(`^((?:${QUOTED}|[^=])*)=?(.*)$`, 's');

/** Reads lines of flags such as "a b=2 c='x y'", and tells those who registered a flag when it goes on or off. */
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
      flags.delete(name); // of two the last counts, at its own place
      flags.set(name, this.readValue(value, this._flagInfomationMap.get(name)?.type));
    }
    return flags;
  }

  /** An unregistered flag is what its text looks like: true, false, a number written in its shortest form, or text. */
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

  /** Takes the quotes off a quoted text. */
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

  /** Afterwards exactly these flags are in force; what is missing now goes without its `onDisable`. */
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

  /** False for a flag that nobody registered. */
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

  /** Builds the class each time the flag goes on, with the flag's value in sight. */
  registerInjectionFlag(name: string, target: Class, type: FlagType = 'boolean'): void {
    this.register('injection', name, type, (value) => {
      // The mask hides the instance of an earlier value, too.
      const mask = new ModuleStroge([[FLAG_VALUE, value]]).set(target, undefined);
      this.flagParamStack.setParam(Resolve(target, this.moduleMap.installMask(mask)), value);
    });
  }

  private register(kind: string, name: string, type: FlagType, ...callbacks: Callbacks): void {
    if (this._flagInfomationMap.has(name)) throw new Error(`Duplicate registration ${kind} flag: ${name}.`);
    this._flagInfomationMap.set(name, { type, callbacks });
  }
}
