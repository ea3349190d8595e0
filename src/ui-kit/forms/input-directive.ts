import { Directive } from '@angular/core';
import { DirectiveBase } from '#shell/framework/bases';

/** Keeps a developer's browser from filling in fields automatically: each is read-only until it gets the focus. */
@Directive({ selector: 'input' })
export class InputDirective extends DirectiveBase {
  @DirectiveBase.OnInit()
  protected waitForFocus(): void {
    if (!this.environment.development) return;
    this.hostElement.setAttribute('readonly', 'true');
    this.hostElement.addEventListener('focus', () => this.hostElement.removeAttribute('readonly'), {
      once: true,
    });
  }
}
