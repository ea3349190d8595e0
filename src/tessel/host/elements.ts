import type { StateObserver } from './state-observer';

/** A worker has no elements; the kit loads there all the same. */
export const ElementBase = globalThis.HTMLElement ?? (class {} as typeof HTMLElement);

type Members = Readonly<Record<string, unknown>>;

/** Registers a page element that has some of a plugin's operations. */
export function defineElement(tag: string, members: (element: HTMLElement) => Members): void {
  class PluginElement extends ElementBase {
    constructor() {
      super();
      for (const [name, value] of Object.entries(members(this))) {
        Object.defineProperty(this, name, { value, enumerable: true });
      }
    }
  }
  register(tag, PluginElement);
}

/** One that also dispatches "statechange" while it stands in a page. */
export function defineStateElement<State>(tag: string, members: Members, state: StateObserver<State>): void {
  class StateElement extends ElementBase {
    private stop?: () => void;

    constructor() {
      super();
      Object.assign(this, members);
    }

    connectedCallback(): void {
      const report = (detail: State) => this.dispatchEvent(new CustomEvent('statechange', { detail }));
      const stopListening = state.onChange(report);
      this.stop = () => {
        stopListening();
        state.stopObserve();
      };
      const observe = async () => {
        await state.getState(true);
        await state.observe();
      };
      observe().catch((error: unknown) => console.warn(error));
    }

    disconnectedCallback(): void {
      this.stop?.();
    }
  }
  register(tag, StateElement);
}

export function register(tag: string, element: CustomElementConstructor | (new () => object)): void {
  const registry = globalThis.customElements;
  if (registry && !registry.get(tag)) registry.define(tag, element as CustomElementConstructor);
}
