import { Directive, type Type } from '@angular/core';
import { Subject } from 'rxjs';
import type { ComponentBase, PageBase } from './bases';

/** The values that a page returns to its opener. The stream ends at the latest when the page is destroyed. */
export class ReturnValueSubject<Value = unknown> extends Subject<Value> {
  return(value: Value): void {
    this.next(value);
    this.complete();
  }

  finally(value?: Value): void {
    if (value !== undefined) this.next(value);
    this.complete();
  }
}

/** The fields that a page class declares if it returns values to its opener. */
export interface ReturningPage<Value = unknown> {
  returnValue$?: ReturnValueSubject<Value>;
  /** If not empty, only these pages receive the values. */
  specificReturnPages?: Set<object>;
}

/**
 * Passes the values that pages of one class return to a page that waits for them, until the waiting page is destroyed.
 */
export class PageReturnController<Value> {
  readonly pageReturn$ = new Subject<Value>();

  /**
   * @param specific whether only this opener receives the values, even if other pages wait for the same class. The
   * class must declare `specificReturnPages`.
   */
  constructor(
    private readonly opener: ComponentBase,
    pageClass: Type<ReturningPage<Value>>,
    private readonly specific = false,
  ) {
    opener.takeUntilDestroy(opener.nav.pageActiveState$).subscribe(({ type, target }) => {
      if (type === 'activate' && target instanceof pageClass) this.watch(target);
    });
  }

  private watch({ returnValue$, specificReturnPages: receivers }: ReturningPage<Value>): void {
    if (!returnValue$) return;
    // Pages below the opener may wait for the same class. They are paused, and must not receive the values.
    if (this.specific && !(this.opener as PageBase).isPaused) receivers?.add(this.opener);
    this.opener.takeUntilDestroy(returnValue$).subscribe({
      next: (value) => {
        if (!receivers?.size || receivers.has(this.opener)) this.pageReturn$.next(value);
      },
      complete: () => receivers?.delete(this.opener),
    });
  }
}

/** Tells a sheet or a dialog which pages were created inside it. */
@Directive()
export class PageBridgeDirective {
  readonly instance$ = new Subject<object>();

  notify(page: object): this {
    this.instance$.next(page);
    return this;
  }
}
