import type { StateView } from './state-observer';

/** The class of page elements. A worker has none, but must be able to load the kit all the same. */
export const ElementBase = globalThis.HTMLElement ?? (class {} as typeof HTMLElement);

/** Copies a plugin's operations to an element. */
function equip(element: HTMLElement, members: object): void {
  for (const [name, value] of Object.entries(members)) {
    if (typeof value === 'function') Object.defineProperty(element, name, { value, enumerable: true });
  }
}

/** Registers a page element that has a plugin's operations, or some of them. */
export function defineElement(tag: string, members: (element: HTMLElement) => object): void {
  class PluginElement extends ElementBase {
    constructor() {
      super();
      equip(this, members(this));
    }
  }
  register(tag, PluginElement);
}

/** Registers a page element that also dispatches "statechange" while it is in a page. */
export function defineStateElement<State>(tag: string, members: object, state: StateView<State>): void {
  class StateElement extends ElementBase {
    private stop?: () => void;

    constructor() {
      super();
      equip(this, members);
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
