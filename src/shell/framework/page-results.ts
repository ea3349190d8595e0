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

/** The fields that a page class declares itself when it answers its opener. */
export interface ReturningPage<Value = unknown> {
  returnValue$?: ReturnValueSubject<Value>;
  /** When not empty, these pages alone receive the values. */
  specificReturnPages?: Set<object>;
}

/** Passes a page the values of all pages of one class that are opened while it exists. */
export class PageReturnController<Value> {
  readonly pageReturn$ = new Subject<Value>();

  /** An opener that wants to be the only receiver adds itself to the opened page's list. */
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
    // Pages below the one that opens it may wait for such a page as well. They are paused.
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
