import { BehaviorSubject, filter, firstValueFrom } from 'rxjs';

/** The states that a component passes through, in order of their values. Only a `PageBase` reaches `on_ready`. */
export const LIFECYCLE = {
  on_constructor: -Infinity,
  on_init: 0,
  after_content_init: 100,
  after_view_init: 200,
  on_ready: 300,
  on_destroy: Infinity,
} as const;
export type LifecycleState = keyof typeof LIFECYCLE;

export class LifecycleSubject extends BehaviorSubject<number> {
  constructor() {
    super(LIFECYCLE.on_constructor);
  }

  nextByName(state: LifecycleState): void {
    if (this.value !== LIFECYCLE[state]) this.next(LIFECYCLE[state]);
  }

  /**
   * Waits until the owner has reached this state or a later one, and returns the number of the state that was reached:
   * `Infinity` if the owner was destroyed first.
   */
  async afterByName(state: LifecycleState): Promise<number> {
    if (this.value >= LIFECYCLE[state]) return this.value;
    return firstValueFrom(this.pipe(filter((value) => value >= LIFECYCLE[state])));
  }
}

export type LifecycleHook =
  | 'ngOnConstructor'
  | 'ngOnChanges'
  | 'ngOnInit'
  | 'ngAfterContentInit'
  | 'ngAfterViewInit'
  | 'ngOnReady'
  | 'ngOnPause'
  | 'ngOnResume'
  | 'ngOnDestroy';

/** A function, or the name of a method. The name is looked up at every run, so that overrides count. */
export type HookMethod<Owner> = string | ((this: Owner, ...args: never[]) => unknown);

interface HookEntry {
  readonly method: HookMethod<never>;
  readonly order: number;
}

const registry = new WeakMap<object, Map<LifecycleHook, HookEntry[]>>();

/** The order for clean-up, which runs after all other hooks. */
export const LAST = Number.MAX_SAFE_INTEGER;

/**
 * Adds a method to a hook of one object, or of a class through its prototype. Lower orders run earlier; at equal order
 * the object's own hooks run first, then its class's, then those of each base. Returns a function that removes the
 * method.
 */
export function addLifecycleHooks<Owner extends object>(
  owner: Owner,
  hook: LifecycleHook,
  method: HookMethod<Owner>,
  order = 1,
): () => void {
  if (!(hook in owner)) throw new Error(`fail to as lifecycleTarget, miss '${hook}'`);
  let hooks = registry.get(owner);
  if (!hooks) registry.set(owner, (hooks = new Map()));
  const entry = { method, order };
  hooks.set(hook, [...(hooks.get(hook) ?? []), entry]);
  return () =>
    hooks.set(
      hook,
      hooks.get(hook)!.filter((other) => other !== entry),
    );
}

export function runLifecycleHooks(target: object, hook: LifecycleHook, ...args: unknown[]): void {
  const entries: HookEntry[] = [];
  for (let level: object | null = target; level; level = Object.getPrototypeOf(level) as object | null) {
    entries.push(...(registry.get(level)?.get(hook) ?? []));
  }
  for (const { method } of entries.sort((a, b) => a.order - b.order)) {
    const run = typeof method === 'string' ? (target as Record<string, unknown>)[method] : method;
    (run as (...args: unknown[]) => unknown).apply(target, args);
  }
}

/** Makes the decorator that adds a method to a hook of its class: `@PageBase.OnInit()`. */
export const hookDecorator =
  (hook: LifecycleHook) =>
  (order = 1) =>
  (prototype: object, method: string): void => {
    addLifecycleHooks(prototype, hook, method, order);
  };
