import { environment } from './environment';

/** Named objects that developers can inspect from the console of development builds. */
export const DevRegistry: Record<string, unknown> = Object.create(null);
const enabled = environment.development || environment.storybook;

/** In development builds, makes the registry available in the console: `d.nav.routeTo('wallet/tabs')`. */
export function setupDevRegistry(): void {
  if (enabled) {
    const globals = { d: DevRegistry, dd: DevRegistry };
    Object.assign(globalThis, globals);
    if (environment.storybook && globalThis.parent) Object.assign(globalThis.parent, globals);
  }
  registerDevHandle('env', environment);
}

export function registerDevHandle(name: string, value: unknown, force = false): string {
  if (enabled || force) DevRegistry[name] = value;
  return name;
}

/** Calls the producer only in builds whose registry developers can inspect. */
export function registerDevHandleLazy(produce: () => [name: string, value: unknown, force?: boolean]): void {
  if (enabled) registerDevHandle(...produce());
}
