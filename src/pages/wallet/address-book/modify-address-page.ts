/*
 * Edits one address book entry in a reactive form and stores it under its old id or a new one. The
 * route's resolver supplies the starting entry, and the chain is kept beside the form in
 * `addressType`, which the address validator reads on each run. Results from the chain page and
 * the scanner both end in `fillIn`, so an address from there passes the same checks as a typed
 * one. Saving stores the entry, hands a value to the opener and then leaves the page.
 */
import { Component, inject, Output } from '@angular/core';
import {
  FormControl,
  FormGroup,
  ReactiveFormsModule,
  Validators,
  type AsyncValidatorFn,
} from '@angular/forms';
import { ChainService } from '#chains/chain-service';
import { failureText, showFailure } from '#pages/shared/failures';
import { readScannedAddress } from '#pages/shared/scanned-text';
import { AddressInputComponent } from '#pages/shared/wallet-form/address-input';
import { FormFieldComponent } from '#pages/shared/wallet-form/form-field';
import { ToastPlugin } from '#shell/device/feedback';
import { PageBase } from '#shell/framework/bases';
import { FormValidator } from '#shell/framework/form-validators';
import { singleFlight } from '#shell/framework/pacing';
import { PageReturnController, ReturnValueSubject } from '#shell/framework/page-results';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { WalletDataStorageService } from '#wallet/stores/store-services';
import type { ChainAddressBook } from '#wallet/stores/wallet-records';
import { ScannerPage } from '../scanner/scanner-page';
import { findContact, type AddressType } from './address-types';
import { SelectAddressTypePage } from './select-address-type-page';

/**
 * The query decides what the page does: with an `addressBookId` the resolver passes the whole
 * query on as the entry to edit, otherwise it uses at most the chain and symbol.
 */
declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mime/modify-address': Partial<ChainAddressBook>;
  }
}

/**
 * Limits the name and the remarks. `maxLength` counts UTF-16 units, so 12 emoji of two units each
 * fit (24), but 13 do not (26).
 */
const LONGEST = 25;

/** Adds an address to the book, or changes an entry. Returns a value when it is saved. */
@Component({
  selector: 'w-modify-address-page',
  imports: [AddressInputComponent, FormFieldComponent, IconComponent, PAGE_KIT, ReactiveFormsModule],
  templateUrl: './modify-address-page.html',
})
export class ModifyAddressPage extends PageBase {
  @Output() readonly returnValue$ = new ReturnValueSubject<{ readonly isChange: true }>();

  private readonly chains = inject(ChainService);
  private readonly walletStore = inject(WalletDataStorageService);
  /** The entry as it was when the page opened. Only saved entries have an id. */
  private readonly entry = this.resolveData['address'] as AddressType & Partial<ChainAddressBook>;
  /**
   * Starts as the entry itself and is replaced as a whole when the user picks another chain.
   * `entry` keeps the original chain, so current code must read the chain from here.
   */
  @PageBase.State() protected addressType: AddressType = this.entry;

  /**
   * Must stand above `form`, whose initializer reads it. With a stored address, Angular runs it
   * while the control is being built, so the services, `entry` and `addressType` have to be set by
   * then too.
   */
  private readonly checkAddress: AsyncValidatorFn = async ({ value }) => {
    try {
      const message = await this.addressError(value);
      return message ? { address: message } : null;
    } catch (error) {
      // A failed lookup counts as an invalid address and shows its reason at the field. A rejected
      // promise would give the control no result at all.
      return { address: failureText(error) };
    }
  };

  @PageBase.State() protected readonly form = new FormGroup({
    address: new FormControl(this.entry.address ?? '', {
      nonNullable: true,
      validators: [Validators.required, new FormValidator(this).whitespace],
      asyncValidators: this.checkAddress,
    }),
    name: new FormControl(this.entry.name ?? '', {
      nonNullable: true,
      validators: [Validators.required, Validators.maxLength(LONGEST), new FormValidator(this).whitespace],
    }),
    remarks: new FormControl(this.entry.remarks ?? '', {
      nonNullable: true,
      validators: [Validators.maxLength(LONGEST), new FormValidator(this).whitespace],
    }),
  });

  private readonly typeReturn = new PageReturnController(this, SelectAddressTypePage);
  private readonly scannerReturn = new PageReturnController(this, ScannerPage, true);

  protected get title(): string {
    return this.entry.addressBookId
      ? $localize`:@@addressBook.editTitle:Edit Address`
      : $localize`:@@addressBook.title:Address Book`;
  }

  /** Only new entries are checked for duplicates: an existing entry may get the address of another one. */
  private async addressError(address: string): Promise<string | undefined> {
    const { chain } = this.addressType;
    if (!(await this.chains.getChainService(chain).isAddress(address))) {
      return $localize`:@@transfer.wrongAddress:Incorrect Wallet Address`;
    }
    if (this.entry.addressBookId) return undefined;
    // Compares within one chain only, so the same address may be saved once for each of two
    // chains. It runs after the format check, which spares reading the book for a malformed
    // address.
    const known = await findContact(this.chains, this.walletStore, chain, address);
    return known ? $localize`:@@addressBook.known:The Address already exists` : undefined;
  }

  @PageBase.OnInit()
  protected watchPageReturn(): void {
    this.typeReturn.pageReturn$.subscribe((type) => {
      // The new chain must be set before the address is filled in again, because that second step
      // reruns the validator, which reads the chain. Otherwise the verdict for the old chain would
      // remain. An empty field is left alone and does not become dirty.
      this.addressType = type;
      const { address } = this.form.controls;
      if (address.value) this.fillIn(address.value);
    });
    this.scannerReturn.pageReturn$.subscribe((scanned) => void this.takeScanned(scanned));
  }

  private async takeScanned(scanned: unknown): Promise<void> {
    const { chain, service } = this.chains.getChainInfo(this.addressType.chain);
    // A scan that names no chain is taken to be for the current one. If it names another chain, or
    // holds no readable address, the field keeps its value and a toast tells the user.
    const { address, chainName = chain } = readScannedAddress(scanned) ?? {};
    if (address && chainName === chain && (await service.isAddress(address))) return this.fillIn(address);
    return ToastPlugin.show($localize`:@@transfer.noAddressScanned:Scan results do not match address rules`);
  }

  /** Fills in an address, which is then checked at once. */
  private fillIn(address: string): void {
    const control = this.form.controls.address;
    control.markAsDirty();
    // Setting the value reruns the validators even if the text is the same as before, which the
    // change of chain relies on.
    control.setValue(address);
  }

  protected routeToScanner(): void {
    const { chain } = this.addressType;
    const text = $localize`:@@addressBook.scanTip:Scan ${chain}:chain: address QR code`;
    void this.nav.routeTo('wallet/scanner', { scanType: 'QR_CODE', cameraDirection: 'BACK', text });
  }

  protected readonly saveAddress = singleFlight(async () => {
    const { chain, symbol, iconName } = this.addressType;
    const addressBookId = this.entry.addressBookId ?? newId();
    try {
      // Takes just three fields from `addressType`, which may still be the complete old entry.
      // Address, name and remarks come from the form.
      const entry = { addressBookId, chain, symbol, iconName, ...this.form.getRawValue() };
      await this.walletStore.updateChainAddressBook(entry);
      // Reached only once the store has accepted the entry, so the address book reloads a list
      // that contains it. After a failure the page stays open with the user's input.
      this.returnValue$.return({ isChange: true });
      this.nav.back();
    } catch (error) {
      showFailure(error);
    }
  });
}

/**
 * Gives up to 14 hexadecimal digits, as the upper bound is 2^53 - 1. Even a zero becomes the
 * non-empty string "0", so the id still marks an entry as saved.
 */
const newId = () => Math.floor(Math.random() * Number.MAX_SAFE_INTEGER).toString(16);
