import { Component, input } from '@angular/core';
import { FormControl, ReactiveFormsModule } from '@angular/forms';
import { ComponentBase } from '#shell/framework/bases';
import { fromBaseUnits, toBaseUnits, trimZeros } from '#toolkit/exact-numbers';
import { RewriteDirective, type Rewrite } from '#ui-kit/forms/rewrite';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { AmountFixedPipe } from '#ui-kit/pipes/pipes';
import { rewriteAmount } from './amount-typing';
import { highFeeQuestion, type InternalFee, type PaymentFee } from './payment-fees';

/** A fee more than this many times the suggested one has to be confirmed. */
const FAR_ABOVE = 10n;

/** Shows a payment's fee. On chains that allow it, the user can choose another one. */
@Component({
  selector: 'w-fee-chooser',
  imports: [AmountFixedPipe, IconComponent, PAGE_KIT, ReactiveFormsModule, RewriteDirective],
  templateUrl: './fee-chooser.html',
  host: { role: 'group', 'aria-label': $localize`:@@payment.fee:Network fee` },
})
export class FeeChooserComponent extends ComponentBase {
  readonly fee = input.required<PaymentFee>();
  /** The chain's main asset, which pays the fee. */
  readonly symbol = input.required<string>();
  readonly decimals = input.required<number>();

  @ComponentBase.State() protected dialogIsOpen = false;
  /** The fee as it is being typed. */
  @ComponentBase.State() protected readonly larkspireChainFee = new FormControl('0', { nonNullable: true });

  protected readonly rowClass =
    'border-line flex min-h-12 w-full items-center justify-between rounded-xl border px-4 text-left';

  protected readonly rewriteFee: Rewrite = (...typed) => rewriteAmount(...typed, this.decimals());

  /** Opens the dialog for another fee, or requests the fee again if it could not be loaded. */
  protected startChangeLarkspireChainFee(fee: InternalFee): void {
    if (!fee.larkspireDefaultFee()) {
      fee.initialize().catch((error: unknown) => this.console.warn(error));
      return;
    }
    this.larkspireChainFee.setValue(trimZeros(fromBaseUnits(fee.larkspireUseFee(), this.decimals())));
    this.dialogIsOpen = true;
  }

  protected get typedFee(): bigint {
    return toBaseUnits(this.larkspireChainFee.value || '0', this.decimals());
  }

  protected async confirmChangeLarkspireChainFee(fee: InternalFee, isConfirmed: unknown): Promise<void> {
    const { typedFee } = this;
    if (isConfirmed !== true) return;
    const isHigh = typedFee > fee.suggestion * FAR_ABOVE;
    if (isHigh && !(await this.confirm(highFeeQuestion(fee.warningOf(typedFee))))) return;
    fee.larkspireUseFee.set(typedFee);
  }
}
