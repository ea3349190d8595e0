import { EventEmitter, type Listener } from '#toolkit/emitters';

/** Listeners of one thing that happens. One that fails does not disturb the others. */
export class CachedSignal<Args extends unknown[] = []> {
  private readonly emitter = new EventEmitter<{ emit: Args }>();
  /** What happened before the first listener came. */
  private kept?: Args[];

  /** @param mostKept for the first listener: of what happens before it comes, so much */
  constructor(private readonly mostKept = 0) {
    this.emitter.onError((error) => console.warn(error));
    if (mostKept) this.kept = [];
  }

  /** Answers how to stop listening. */
  readonly listen = (listener: Listener<Args>): (() => void) => {
    this.emitter.on('emit', listener);
    const { kept = [] } = this;
    this.kept = undefined;
    for (const args of kept) this.emit(...args);
    return () => void this.emitter.off('emit', listener);
  };

  /** False for what nobody will hear, since too much waits already. */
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
