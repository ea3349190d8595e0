import { inject, Injectable } from '@angular/core';
import type { BackupQuery } from '#pages/shared/backup-request';
import { MnemonicService } from '#wallet/keys/mnemonic-service';

type Choice = Pick<BackupQuery, 'length' | 'language'>;

/**
 * The phrase for the next wallet. Once it was shown, it may stand on paper: it stays the same, whichever way the user takes,
 * until it has made a wallet or another length or language is chosen.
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

  /** It belongs to a wallet now, or to an owner who has left. */
  forget(): void {
    this.made = undefined;
  }
}

const textOf = ({ length, language }: Choice) => `${length} ${language}`;
