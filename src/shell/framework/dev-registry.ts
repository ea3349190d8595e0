import { environment } from './environment';

/** Named objects that a developer can inspect from the console. Empty in release builds. */
export const DevRegistry: Record<string, unknown> = Object.create(null);
const enabled = environment.development || environment.storybook;

/** Makes the registry reachable: `d.nav.routeTo('wallet/tabs')`. */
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

/** The producer only runs where somebody can look at what it makes. */
export function registerDevHandleLazy(produce: () => [name: string, value: unknown, force?: boolean]): void {
  if (enabled) registerDevHandle(...produce());
}
