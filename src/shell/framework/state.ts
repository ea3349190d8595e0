import { signal, untracked } from '@angular/core';
import { Subject, type Subscription } from 'rxjs';
import { isControl } from './form-controls';
import { addLifecycleHooks, LAST } from './lifecycle';

export interface StateOptions {
  /**
   * How many levels inside the member's value are watched for writes. With 0, writes inside the value don't redraw the
   * view.
   */
  depth?: number;
}

/**
 * Member decorator for values that a template shows: a new value redraws every view that has read the member, once
 * per task. If the value is a subject or a form control, its changes redraw the views, too.
 */
export function State({ depth = 0 }: StateOptions = {}): MemberDecorator {
  return (_prototype, _member, declared) => {
    const slots = new WeakMap<StateOwner, StateSlot>();
    const slotOf = (owner: StateOwner): StateSlot => {
      let slot = slots.get(owner);
      if (!slot) slots.set(owner, (slot = new StateSlot(owner, depth, declared?.value)));
      return slot;
    };
    return {
      configurable: true,
      get(this: StateOwner): unknown {
        const slot = slotOf(this);
        return slot.read(declared?.get ? declared.get.call(this) : slot.source);
      },
      set(this: StateOwner, value: unknown) {
        const slot = slotOf(this);
        if (!declared?.set) return slot.write(value);
        declared.set.call(this, value);
        slot.changed();
      },
    };
  };
}

/**
 * `State` that also sees writes inside plain records, lists, maps and sets, but not inside the elements of a list, map
 * or set. Reading returns proxies; `valueOf()` gives the value itself, which a database or a worker needs.
 */
export const States = (depth = Infinity): MemberDecorator => State({ depth });

/** Returns the member's new descriptor. The type says `void`, as the compiler demands of a field's decorator. */
type MemberDecorator = (prototype: object, member: string, declared?: PropertyDescriptor) => void;

interface StateOwner {
  readonly isDestroyed: boolean;
}

class StateSlot {
  private readonly changes = signal(0);
  private readonly followed = new Map<object, Subscription>();
  private endsWithOwner?: () => void;
  private shown?: { readonly source: unknown; readonly view: unknown };

  constructor(
    private readonly owner: StateOwner,
    private readonly depth: number,
    /** The member's value; for a decorated method, the method. */
    public source: unknown,
  ) {}

  read(source: unknown): unknown {
    this.changes();
    if (!this.shown || this.shown.source !== source) {
      this.unfollow();
      this.shown = { source, view: this.view(source, this.depth) };
    }
    return this.shown.view;
  }

  write(value: unknown): void {
    const source = sourceOf(value);
    if (Object.is(source, this.source)) return;
    this.source = source;
    this.changed();
  }

  readonly changed = (): void => untracked(() => this.changes.update((count) => count + 1));

  private readonly view = (value: unknown, depth: number): unknown => {
    if (value instanceof Subject) this.follow(value, value);
    else if (isControl(value)) this.follow(value, value.events);
    else if (depth > 0 && isWatchable(value)) return watch(value, depth, this.view, this.changed);
    return value;
  };

  private follow(value: object, events: { subscribe(next: () => void): Subscription }): void {
    if (this.followed.has(value) || this.owner.isDestroyed) return;
    this.endsWithOwner ??= addLifecycleHooks(this.owner, 'ngOnDestroy', () => this.unfollow(), LAST);
    let isSubscribed = false; // a BehaviorSubject first repeats its value, which is shown already
    this.followed.set(
      value,
      events.subscribe(() => isSubscribed && this.changed()),
    );
    isSubscribed = true;
  }

  private unfollow(): void {
    for (const subscription of this.followed.values()) subscription.unsubscribe();
    this.followed.clear();
  }
}

type Watchable = Record<PropertyKey, unknown> | unknown[] | Map<unknown, unknown> | Set<unknown>;

/** Objects of other classes may hold private fields, which a proxy cannot reach. */
const watchable: unknown[] = [Object.prototype, Array.prototype, Map.prototype, Set.prototype, null];

function isWatchable(value: unknown): value is Watchable {
  if (typeof value !== 'object' || value === null || Object.isFrozen(value)) return false;
  return watchable.includes(Object.getPrototypeOf(value));
}

const sources = new WeakMap<object, object>();
const sourceOf = (value: unknown): unknown => sources.get(value as object) ?? value;

const collectionWrites: PropertyKey[] = ['set', 'add', 'delete', 'clear'];

function watch(
  target: Watchable,
  depth: number,
  viewOf: (value: unknown, depth: number) => unknown,
  changed: () => void,
): unknown {
  const members = new WeakMap<object, unknown>();
  const isCollection = target instanceof Map || target instanceof Set;
  const view = new Proxy(target, {
    get(_, key) {
      if (key === 'valueOf') return () => target;
      const value: unknown = Reflect.get(target, key);
      if (isCollection && typeof value === 'function') {
        return (...args: unknown[]): unknown => {
          const result: unknown = value.apply(target, args.map(sourceOf));
          if (collectionWrites.includes(key)) changed();
          return result;
        };
      }
      // A list returns its elements without proxies, so that `indexOf` finds them.
      if (typeof value !== 'object' || value === null || Array.isArray(target)) return value;
      if (!members.has(value)) members.set(value, viewOf(value, depth - 1));
      return members.get(value);
    },
    set(_, key, value) {
      changed();
      return Reflect.set(target, key, sourceOf(value));
    },
    deleteProperty(_, key) {
      changed();
      return Reflect.deleteProperty(target, key);
    },
  });
  sources.set(view, target);
  return view;
}
