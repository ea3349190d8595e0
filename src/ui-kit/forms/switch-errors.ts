import {
  computed,
  contentChildren,
  Directive,
  effect,
  inject,
  input,
  TemplateRef,
  ViewContainerRef,
  type EmbeddedViewRef,
} from '@angular/core';
import { toObservable, toSignal } from '@angular/core/rxjs-interop';
import type { AbstractControl, ValidationErrors } from '@angular/forms';
import { combineLatest, of, switchMap, type Observable } from 'rxjs';
import { isControl } from '#shell/framework/form-controls';
import { controlErrors$ } from '#ui-kit/pipes/control-errors';

type Controls = Readonly<Record<string, AbstractControl>>;
type Errors = Readonly<Record<string, ValidationErrors | null>>;

/** The name for the errors of a single control. */
const SINGLE = '';

/**
 * Shows the message that fits the errors of a form control, or of several by their names:
 *
 *     <div [wSwitchErrors]="amount">
 *       <p *wCaseKey="'required'">…</p>
 *       <p *wCaseKey="'min'; let error = $error">At least {{ error.min }}</p>
 *       <p *wCaseDefault>…</p>
 *     </div>
 */
@Directive({ selector: '[wSwitchErrors]' })
export class SwitchErrorsDirective {
  readonly wSwitchErrors = input<AbstractControl | Controls | null>();
  /** Shows every message that fits, not only the first. */
  readonly multiple = input(false);

  readonly errors = toSignal(toObservable(this.wSwitchErrors).pipe(switchMap(errorsOf)), {
    initialValue: {} as Errors,
  });
  private readonly cases = contentChildren(CaseKeyDirective, { descendants: true });
  readonly shown = computed(() => {
    const fitting = this.cases().filter((entry) => entry.error() !== undefined);
    return this.multiple() ? fitting : fitting.slice(0, 1);
  });
}

function errorsOf(target: AbstractControl | Controls | null | undefined): Observable<Errors> {
  if (!target) return of({});
  const controls = isControl(target) ? { [SINGLE]: target } : target;
  return combineLatest(
    Object.fromEntries(Object.entries(controls).map(([name, control]) => [name, controlErrors$(control)])),
  );
}

/** Renders its template while there is an error to pass to it. */
@Directive()
abstract class TemplateSlot<Context extends object> {
  protected readonly switch = inject(SwitchErrorsDirective);
  private readonly template = inject<TemplateRef<Context>>(TemplateRef);
  private readonly container = inject(ViewContainerRef);
  private view?: EmbeddedViewRef<Context>;

  protected abstract context(): Context | undefined;

  constructor() {
    effect(() => {
      const context = this.context();
      if (context && this.view) {
        Object.assign(this.view.context, context);
        this.view.markForCheck();
      } else {
        this.container.clear();
        this.view = context && this.container.createEmbeddedView(this.template, context);
      }
    });
  }
}

@Directive({ selector: '[wCaseKey]' })
export class CaseKeyDirective extends TemplateSlot<{ $error: ValidationErrors[string] }> {
  readonly wCaseKey = input.required<string>();
  /** The name of the control that is meant, if there are several: `*wCaseKey="'equals'; scope: 'password'"`. */
  readonly scope = input(SINGLE, { alias: 'wCaseKeyScope' });

  readonly error = computed<ValidationErrors[string]>(
    () => this.switch.errors()[this.scope()]?.[this.wCaseKey()],
  );

  protected override context() {
    return this.switch.shown().includes(this) ? { $error: this.error() } : undefined;
  }

  static ngTemplateContextGuard(
    _: CaseKeyDirective,
    _context: unknown,
  ): _context is { $error: ValidationErrors[string] } {
    return true;
  }
}

/** Shows its template if there are errors, but no case fits. */
@Directive({ selector: '[wCaseDefault]' })
export class CaseDefaultDirective extends TemplateSlot<{ $errors: Errors | ValidationErrors }> {
  protected override context() {
    const errors = this.switch.errors();
    const isNamed = this.switch.shown().length > 0 || !Object.values(errors).some(Boolean);
    return isNamed ? undefined : { $errors: errors[SINGLE] ?? errors };
  }
}
