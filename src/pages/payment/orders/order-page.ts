import { Directive, viewChild } from '@angular/core';
import { PageBase } from '#shell/framework/bases';
import { OrderFormComponent } from './order-form';

/** The page of one kind of order. Pages around it bring it up to date and open its history. */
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
