import type { NavController, PageAddress } from '#shell/framework/navigation';
import type { MnemonicLanguage } from '#wallet/keys/mnemonic-service';
import type { WalletImportType } from '#wallet/stores/wallet-records';

/** Which phrase to make. */
export interface MnemonicInfo {
  /** The number of words. */
  readonly length: number;
  readonly language: MnemonicLanguage;
  /** The language's own name. */
  readonly text: string;
}

/** Makes the identity wallet, at the end or where the user skips the backup. */
interface FirstWallet extends MnemonicInfo {
  readonly name: string;
  readonly pwd: string;
  readonly cpwd: string;
  readonly tip: string;
  readonly checked: true;
  readonly skipBackup: true;
}

interface FromWallet {
  /** The page to which the backup leads back. */
  readonly backUrl: PageAddress;
}

/** Makes a further wallet on one chain. */
interface FurtherWallet extends FromWallet, MnemonicInfo {
  readonly name: string;
  readonly pwd: string;
  readonly tip: string;
  readonly importType: WalletImportType & 'mnemonic';
  readonly chain: string;
  readonly notMainWalletKey: string;
}

/** Shows the phrase of a wallet that exists. */
interface Export extends FromWallet {
  readonly mnemonicString: string;
  readonly name: string;
  /** None for the identity wallet. */
  readonly chain?: string;
}

/** Takes away the mark of a wallet whose phrase was never confirmed. */
interface LateBackup extends Export {
  readonly backup: true;
  /** The identity wallet; else the next three name the wallet. */
  readonly backupMain: boolean;
  readonly notMainWalletKey?: string;
  readonly backupAddress?: string;
}

export type BackupRequest = FirstWallet | FurtherWallet | Export | LateBackup;

type KeyOf<Request> = Request extends Request ? keyof Request : never;
/** What the backup pages receive and hand on: everything is a text by then. */
export type BackupQuery = Partial<Record<Exclude<KeyOf<BackupRequest>, 'backUrl'> | 'export', string>> & {
  readonly backUrl?: PageAddress;
  /** The words, from the page that showed them to the quiz. */
  readonly mnemonicArr?: readonly string[];
};

type Purpose = 'firstWallet' | 'furtherWallet' | 'identityBackup' | 'walletBackup' | 'export';

/** What follows once the phrase is confirmed. */
export function purposeOf(query: BackupQuery): Purpose {
  const { backUrl, backup, backupMain = 'true', notMainWalletKey, importType, chain } = query;
  if (!backUrl) return 'firstWallet';
  if (backup === 'true' && backupMain === 'true') return 'identityBackup';
  if (backup === 'true' && notMainWalletKey) return 'walletBackup';
  return backup !== 'true' && importType && chain && notMainWalletKey ? 'furtherWallet' : 'export';
}

/** The warning, the phrase, then the quiz. The page that opens them may give its own place in the history away. */
export function openBackup(
  nav: NavController,
  request: BackupRequest,
  replacesPage = false,
): Promise<boolean> {
  const query = 'backUrl' in request ? { ...request, export: true } : request;
  return nav.routeTo('wallet/mnemonic/mnemonic-backup-tips', query, replacesPage);
}
