import { EventEmitter, type Listener } from '#toolkit/emitters';

/** Listeners of one thing that happens. One that fails does not disturb the others. */
export class CachedSignal<Args extends unknown[] = []> {
  private readonly emitter = new EventEmitter<{ emit: Args }>();
  /** What happened before the first listener came. */
  private kept?: Args[];

  /** @param keepsFirst for the first listener, what happens before it comes */
  constructor(keepsFirst = false) {
    this.emitter.onError((error) => console.warn(error));
    if (keepsFirst) this.kept = [];
  }

  /** Answers how to stop listening. */
  readonly listen = (listener: Listener<Args>): (() => void) => {
    this.emitter.on('emit', listener);
    const { kept = [] } = this;
    this.kept = undefined;
    for (const args of kept) this.emit(...args);
    return () => void this.emitter.off('emit', listener);
  };

  emit(...args: Args): void {
    if (this.kept) this.kept.push(args);
    else this.emitter.emit('emit', ...args);
  }

  clear(): void {
    this.kept = undefined;
    this.emitter.off('emit');
  }
}
