import { walletControls } from '#pages/shared/wallet-form/wallet-controls';
import type { DirectiveBase } from '#shell/framework/bases';
import type { PageAddress } from '#shell/framework/navigation';
import type { WalletImportType } from '#wallet/stores/wallet-records';

/** The chosen chain and way of adding a wallet, for the next page. */
export interface NewWallet {
  readonly chain: string;
  readonly symbol: string;
  readonly notMainWalletKey: string;
  /** The proposed name, which no imported wallet has yet. */
  readonly walletName: string;
  /** How the wallet is imported; missing for a new one. */
  readonly type?: WalletImportType;
  /** The page to which an import or a backup returns. */
  readonly backUrl: PageAddress;
}

/** The controls for a further wallet: all except the user agreement, which was accepted with the identity wallet. */
export function newWalletControls(page: DirectiveBase) {
  const { checked: _agreement, ...controls } = walletControls(page);
  return controls;
}

/** The name for the secret from which a wallet is imported. On internal chains, any text can be a mnemonic. */
export function importTypeLabel(type: WalletImportType, isLarkspireChain: boolean): string {
  if (type === 'privateKey') return $localize`:@@addWallet.privateKey:Private Key`;
  return isLarkspireChain
    ? $localize`:@@addWallet.normalMnemonic:Mnemonic(Normal)`
    : $localize`:@@walletForm.mnemonic:Mnemonic`;
}
