import { EventEmitter, type Listener } from '#toolkit/emitters';

/** Listeners of one event. When one of them fails, the others still run. */
export class CachedSignal<Args extends unknown[] = []> {
  private readonly emitter = new EventEmitter<{ emit: Args }>();
  /** Events from before the first listener. */
  private kept?: Args[];

  /** @param mostKept how many events to keep for the first listener */
  constructor(private readonly mostKept = 0) {
    this.emitter.onError((error) => console.warn(error));
    if (mostKept) this.kept = [];
  }

  /** Adds a listener. The returned function removes it. */
  readonly listen = (listener: Listener<Args>): (() => void) => {
    this.emitter.on('emit', listener);
    const { kept = [] } = this;
    this.kept = undefined;
    for (const args of kept) this.emit(...args);
    return () => void this.emitter.off('emit', listener);
  };

  /** Calls the listeners, or keeps the event for the first one. Returns false if too many events are kept already. */
  emit(...args: Args): boolean {
    if (!this.kept) this.emitter.emit('emit', ...args);
    else if (this.kept.length < this.mostKept) this.kept.push(args);
    else return false;
    return true;
  }

  clear(): void {
    this.kept = undefined;
    this.emitter.off('emit');
  }
}
