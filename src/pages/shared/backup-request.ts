import type { NavController, PageAddress } from '#shell/framework/navigation';
import type { MnemonicLanguage } from '#wallet/keys/mnemonic-service';
import type { WalletImportType } from '#wallet/stores/wallet-records';

/** The phrase that is to be created. */
export interface MnemonicInfo {
  /** The number of words. */
  readonly length: number;
  readonly language: MnemonicLanguage;
  /** The language's own name. */
  readonly text: string;
}

/** The request to create the identity wallet, which happens when the backup is finished or skipped. */
interface FirstWallet extends MnemonicInfo {
  readonly name: string;
  readonly pwd: string;
  readonly cpwd: string;
  readonly tip: string;
  readonly checked: true;
  readonly skipBackup: true;
}

interface FromWallet {
  /** The page to which the backup returns. */
  readonly backUrl: PageAddress;
}

/** The request to create a further wallet on one chain, which happens when the backup is finished. */
interface FurtherWallet extends FromWallet, MnemonicInfo {
  readonly name: string;
  readonly pwd: string;
  readonly tip: string;
  readonly importType: WalletImportType & 'mnemonic';
  readonly chain: string;
  readonly notMainWalletKey: string;
}

/** The request to show the phrase of an existing wallet. */
interface Export extends FromWallet {
  readonly mnemonicString: string;
  readonly name: string;
  /** Missing for the identity wallet. */
  readonly chain?: string;
}

/** The request to back up a stored phrase. Confirming it removes the wallet's reminder, if there is one. */
interface LateBackup extends Export {
  readonly backup: true;
  /** Whether the phrase is that of the identity wallet. If not, the next two members identify the wallet. */
  readonly backupMain: boolean;
  readonly notMainWalletKey?: string;
  readonly backupAddress?: string;
}

export type BackupRequest = FirstWallet | FurtherWallet | Export | LateBackup;

type KeyOf<Request> = Request extends Request ? keyof Request : never;
/** The request as the backup pages receive it and pass it on: as texts. */
export type BackupQuery = Partial<Record<Exclude<KeyOf<BackupRequest>, 'backUrl'> | 'export', string>> & {
  readonly backUrl?: PageAddress;
  /** The words, which the page that shows them passes to the quiz. */
  readonly mnemonicArr?: readonly string[];
};

type Purpose = 'firstWallet' | 'furtherWallet' | 'identityBackup' | 'walletBackup' | 'export';

/** The purpose of a backup. It decides what happens once the user has confirmed the phrase. */
export function purposeOf(query: BackupQuery): Purpose {
  const { backUrl, backup, backupMain = 'true', notMainWalletKey, importType, chain } = query;
  if (!backUrl) return 'firstWallet';
  if (backup === 'true' && backupMain === 'true') return 'identityBackup';
  if (backup === 'true' && notMainWalletKey) return 'walletBackup';
  return backup !== 'true' && importType && chain && notMainWalletKey ? 'furtherWallet' : 'export';
}

/**
 * Opens the backup: a warning, the phrase, then the quiz. With `replacesPage`, it replaces the current page in the
 * history.
 */
export function openBackup(
  nav: NavController,
  request: BackupRequest,
  replacesPage = false,
): Promise<boolean> {
  const query = 'backUrl' in request ? { ...request, export: true } : request;
  return nav.routeTo('wallet/mnemonic/mnemonic-backup-tips', query, replacesPage);
}
