import { Directive, viewChild } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { OrderFormComponent } from './order-form';

/** The page for one kind of order. Pages around it can refresh it and open its history. */
@Directive()
export abstract class OrderPage extends PageBase {
  private readonly form = viewChild.required(OrderFormComponent);

  updatePageInfo(): Promise<void> {
    return this.form().updatePageInfo();
  }

  gotoHistory(): void {
    this.form().gotoHistory();
  }
}
