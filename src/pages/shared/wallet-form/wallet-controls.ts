import { FormControl, Validators, type ValidatorFn } from '@angular/forms';
import type { DirectiveBase } from '#shell/framework/bases';
import { FormValidator } from '#shell/framework/form-validators';

const text = (...validators: ValidatorFn[]) => new FormControl('', { nonNullable: true, validators });

/** The controls for forms of wallets. Each form uses those that it needs. */
export function walletControls(page: DirectiveBase) {
  const validator = new FormValidator(page);
  const pwd = text(
    Validators.required,
    Validators.minLength(8),
    Validators.maxLength(30),
    validator.whitespace,
  );
  return {
    name: text(validator.trimRequired, Validators.maxLength(12)),
    pwd,
    /** The password once more. */
    cpwd: text(Validators.required, validator.equals(pwd)),
    /** The password hint. Strangers can read it: the lock page shows that of the identity wallet. */
    tip: text(Validators.maxLength(50), validator.hides(pwd)),
    /** The consent to the user agreement. */
    checked: new FormControl(false, { nonNullable: true, validators: Validators.requiredTrue }),
  };
}

export type WalletControls = ReturnType<typeof walletControls>;
