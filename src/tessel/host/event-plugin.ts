/**
 * An event that a plugin receives and converts into one of its own. The plugin listens for it only while somebody
 * listens to the plugin.
 */
export interface WindowListener {
  readonly windowEventName: string;
  readonly handler: EventListener;
  registered: boolean;
}

type DataListener<Data> = (data: Data) => void;

/** EventTarget without its methods for listeners: listeners of a plugin receive data, not events. */
const Dispatcher: new () => Pick<EventTarget, 'dispatchEvent'> = EventTarget;

/**
 * A plugin whose listeners receive only an event's data. Events dispatched on the plugin itself reach them only through
 * a `WindowListener`.
 */
export abstract class EventPluginBase<Events extends object> extends Dispatcher {
  /** The listeners. Each plugin has a set of its own, because names like "change" are common. */
  protected readonly app_kit = {
    _listeners: new Map<string, readonly DataListener<never>[]>(),
    _windowListeners: new Map<string, WindowListener>(),
  };

  /** Adds a listener. `remove` of the result removes it again. */
  addEventListener<Name extends keyof Events & string>(
    event: Name,
    listener: DataListener<Events[Name]>,
    options?: AddEventListenerOptions,
  ) {
    const { _listeners, _windowListeners } = this.app_kit;
    _listeners.set(event, [...(_listeners.get(event) ?? []), listener]);
    const source = _windowListeners.get(event);
    if (source && !source.registered) this.addWindowListener(source, options);
    const remove = () => this.removeEventListener(event, listener, options);
    const removeAtOnce = () => {
      console.warn("Using addListener() without 'await' is deprecated.");
      remove();
    };
    return Object.assign(Promise.resolve({ remove }), { remove: removeAtOnce });
  }

  removeEventListener<Name extends keyof Events & string>(
    event: Name,
    listener: DataListener<Events[Name]>,
    options?: EventListenerOptions,
  ): void {
    const { _listeners, _windowListeners } = this.app_kit;
    const known = _listeners.get(event);
    if (!known) return;
    const place = known.indexOf(listener);
    _listeners.set(
      event,
      known.filter((_, index) => index !== place),
    );
    if (!this.hasListeners(event)) this.removeWindowListener(_windowListeners.get(event), options);
  }

  addWindowListener(source: WindowListener, options?: AddEventListenerOptions): void {
    EventTarget.prototype.addEventListener.call(this, source.windowEventName, source.handler, options);
    source.registered = true;
  }

  removeWindowListener(source?: WindowListener, options?: EventListenerOptions): void {
    if (!source) return;
    EventTarget.prototype.removeEventListener.call(this, source.windowEventName, source.handler, options);
    source.registered = false;
  }

  hasListeners(event: keyof Events & string): boolean {
    return !!this.app_kit._listeners.get(event)?.length;
  }

  notifyListeners<Name extends keyof Events & string>(event: Name, data: Events[Name]): void {
    for (const listener of this.app_kit._listeners.get(event) ?? []) listener(data as never);
  }
}
