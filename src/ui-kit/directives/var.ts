/*
 * Renders the template once, for the first value, and writes later values into the same view's
 * context, so the elements inside and their state survive a change.
 */
import { Directive, inject, Input, TemplateRef, ViewContainerRef, type EmbeddedViewRef } from '@angular/core';

interface VarContext<Value> {
  $implicit: Value;
  wVar: Value;
}

/** `*wVar="costly() as result"` names a value for the template inside. */
@Directive({ selector: '[wVar]' })
export class VarDirective<Value> {
  private readonly template = inject<TemplateRef<VarContext<Value>>>(TemplateRef);
  private readonly container = inject(ViewContainerRef);
  private view?: EmbeddedViewRef<VarContext<Value>>;

  @Input({ required: true }) set wVar(value: Value) {
    const context = { $implicit: value, wVar: value };
    // Tests the view, not the value: null, 0 or false is rendered too.
    if (this.view) Object.assign(this.view.context, context);
    else this.view = this.container.createEmbeddedView(this.template, context);
  }

  static ngTemplateContextGuard<Value>(
    _: VarDirective<Value>,
    _context: unknown,
  ): _context is VarContext<Value> {
    return true;
  }
}
