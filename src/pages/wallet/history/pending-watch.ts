import { distinctUntilChanged, EMPTY, exhaustMap, map, switchMap, timer } from 'rxjs';
import type { PageBase } from '#shell/framework/bases';

/** Milliseconds between two requests. */
const BLOCK_MS = 10_000;

/**
 * While something is pending and the page is visible, asks again about every ten seconds, and when the user returns:
 * users who believe that a payment was never made may pay it again.
 */
export function watchPending(page: PageBase, isPending: () => boolean, ask: () => Promise<unknown>): void {
  const isInView$ = page.pauseReasons$.pipe(
    map((reasons) => reasons.size === 0),
    distinctUntilChanged(),
  );
  const moments$ = isInView$.pipe(switchMap((isInView) => (isInView ? timer(0, BLOCK_MS) : EMPTY)));
  const answers$ = moments$.pipe(
    exhaustMap(async () => {
      if (isPending()) await ask().catch((error: unknown) => page.console.warn(error));
    }),
  );
  page.takeUntilDestroy(answers$).subscribe();
}
