import { Directive } from '@angular/core';
import { Subject } from 'rxjs';

/** What a page answers to whoever opened it. It ends at the latest when the page is destroyed. */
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

/** Two fields that a page class declares itself when it answers its opener. */
export interface ReturningPage {
  returnValue$?: ReturnValueSubject;
  /** When not empty, only these pages receive the values. */
  specificReturnPages?: Set<object>;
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
