import { animationFrames, map, Subject, takeUntil, type Observable } from 'rxjs';
import { EasyMap } from '#toolkit/collections';

/** The time of each display frame, while somebody listens. */
export const animationFrame$: Observable<number> = animationFrames().pipe(map(({ timestamp }) => timestamp));

/**
 * Lends a source by key. Despite the class's name, nothing is counted: the first `unref` ends the stream for everybody
 * who has it by that key.
 */
export class RefCountedSource<Key, T> {
  private readonly streams = new EasyMap((_key: Key) => {
    const end$ = new Subject<void>();
    return { end$, stream: this.source.pipe(takeUntil(end$)) };
  });

  constructor(private readonly source: Observable<T>) {}

  ref(key: Key): Observable<T> {
    return this.streams.forceGet(key).stream;
  }

  unref(key: Key): boolean {
    const lent = this.streams.get(key);
    this.streams.delete(key);
    lent?.end$.next();
    return !!lent;
  }
}
