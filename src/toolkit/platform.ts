/** Globals that not every host has. */
interface Environment {
  readonly navigator?: { readonly userAgent: string };
  readonly document?: object;
  readonly location?: { readonly search: string };
  readonly localStorage?: {
    getItem(key: string): string | null;
    setItem(key: string, value: string): void;
    removeItem(key: string): void;
  };
  readonly process?: { readonly env?: Readonly<Record<string, string | undefined>> };
  readonly Capacitor?: { isNativePlatform?(): boolean };
}

/** `globalThis`, typed so that any global may be missing. */
export const globalThisProxy = globalThis as Environment & Record<string, unknown>;

/** Node has a navigator, too, but isn't a web view. */
const userAgent = globalThisProxy.navigator?.userAgent ?? '';
const inWebView = !!globalThisProxy.navigator && !userAgent.startsWith('Node.js');

const system = /Android/i.test(userAgent)
  ? 'Android'
  : /iPhone|iPod|iPad/i.test(userAgent)
    ? 'IOS'
    : 'unknown';

const host = globalThisProxy.Capacitor?.isNativePlatform?.()
  ? 'Capacitor'
  : inWebView && (globalThisProxy.document ? 'WebMaster' : 'WebWorker');

/** Where a global flag may be set; the first non-empty value wins. A browser may forbid some of these reads. */
const flagSources: ((name: string) => unknown)[] = [
  (name) => globalThisProxy[name],
  (name) => globalThisProxy.process?.env?.[name],
  (name) => new URLSearchParams(globalThisProxy.location?.search).get(name),
  (name) => globalThisProxy.localStorage?.getItem(name),
];

export const platformInfo = {
  global: globalThisProxy,

  getGlobalFlag(name: string, fallback = ''): string {
    for (const read of flagSources) {
      try {
        const value = read(name) ?? '';
        if (value !== '') return String(value);
      } catch {
        continue;
      }
    }
    return fallback;
  },

  platformName: () => (host ? `${host}-${system}` : 'UNKNOWN'),
  getChannel: () => 'UNKNOWN',
  getBusiness: () => 'UNKNOWN',
};

/** From the flag "dev-flag", such as "eventemitter, browser". An entry "- browser" removes an earlier one. */
const devFlags = new Set<string>();
for (const entry of platformInfo.getGlobalFlag('dev-flag', 'development').split(',')) {
  const name = entry.split('=')[0].trim();
  if (name.startsWith('- ')) devFlags.delete(name.slice(2));
  else devFlags.add(name);
}

export function hasDevFlag(name: string): boolean {
  return devFlags.has(name);
}

/** An error with the name of its class. Builds shorten class names, so a class whose name matters overrides `name`. */
export class CustomError extends Error {
  override get name(): string {
    return this.constructor.name;
  }
}

/** The call stack without `below` and what it called. For debugging output only. */
export function captureCallerStack(below: (...args: never[]) => unknown): string {
  const record = { stack: '' };
  // Not every engine has `captureStackTrace`.
  const { captureStackTrace } = Error as { captureStackTrace?(record: object, below: unknown): void };
  captureStackTrace?.(record, below);
  return record.stack;
}

export function renameFunction(target: (...args: never[]) => unknown, name: string): void {
  Reflect.defineProperty(target, 'name', { value: name, configurable: true });
}
