import { inject, Injectable } from '@angular/core';
import type { BackupQuery } from '#pages/shared/backup-request';
import { MnemonicService } from '#wallet/keys/mnemonic-service';

type Choice = Pick<BackupQuery, 'length' | 'language'>;

/**
 * The phrase for the next wallet. The user may have written it down as soon as it was shown. So while the app runs, the
 * phrase stays the same until it may belong to a wallet, all wallets are deleted, or the user chooses another length or
 * language.
 */
@Injectable({ providedIn: 'root' })
export class NewPhrase {
  private readonly mnemonics = inject(MnemonicService);
  private made?: { readonly choice: string; readonly phrase: string };

  async get(choice: Choice): Promise<string> {
    if (!this.wasShown(choice)) {
      const { length = 12, language } = choice;
      const { mnemonic: phrase } = await this.mnemonics.createMnemonic(Number(length), language);
      this.made = { choice: textOf(choice), phrase };
    }
    return this.made!.phrase;
  }

  wasShown(choice: Choice): boolean {
    return this.made?.choice === textOf(choice);
  }

  /** To be called when the phrase may belong to a wallet, and when all wallets have been deleted. */
  forget(): void {
    this.made = undefined;
  }
}

const textOf = ({ length, language }: Choice) => `${length} ${language}`;
