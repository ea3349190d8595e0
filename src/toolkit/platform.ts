/** The global names that tell where the code runs; which of them exist differs from host to host. */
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

/** The global names as data, for code that asks whether one exists. */
export const globalThisProxy = globalThis as Environment & Record<string, unknown>;

/** Node has a navigator, too, but is no web view. */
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

/** Where a global flag may be set, the first that is not empty wins. Reading any of them may be forbidden. */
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

/** Set by "dev-flag", such as "eventemitter, browser"; an entry "- browser" takes an earlier one back. */
const devFlags = new Set<string>();
for (const entry of platformInfo.getGlobalFlag('dev-flag', 'development').split(',')) {
  const name = entry.split('=')[0].trim();
  if (name.startsWith('- ')) devFlags.delete(name.slice(2));
  else devFlags.add(name);
}

export function hasDevFlag(name: string): boolean {
  return devFlags.has(name);
}

/** The base of our error classes. A build shortens class names: a class whose name matters writes it down itself. */
export class CustomError extends Error {
  override get name(): string {
    return this.constructor.name;
  }
}

/** The call stack at this point, from the caller of the given function on; for debugging output only. */
export function captureCallerStack(below: (...args: never[]) => unknown): string {
  const record = { stack: '' };
  // Not every engine has it.
  const { captureStackTrace } = Error as { captureStackTrace?(record: object, below: unknown): void };
  captureStackTrace?.(record, below);
  return record.stack;
}

export function renameFunction(target: (...args: never[]) => unknown, name: string): void {
  Reflect.defineProperty(target, 'name', { value: name, configurable: true });
}
