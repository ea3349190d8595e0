/*
 * Shows one wallet of a chain and lets the user rename it, export its secrets, set a transaction
 * password or delete it. The query parameters select the wallet: with a notMainWalletKey it is an
 * imported one, otherwise the identity's wallet for the chain. The page first shows stored data,
 * then adds what the chain and the address check report. Actions read the wallet from the store
 * again instead of using the displayed excerpt, and those that reveal a secret or delete the
 * wallet ask for the password first. Renaming and deleting also keep the record of the active
 * wallet in step.
 */
import { Component, computed, inject } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { isInternalChain, LEADING_CHAIN, type CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { ActionButtonComponent } from '#pages/shared/action-button';
import { openBackup } from '#pages/shared/backup-request';
import { showFailure } from '#pages/shared/failures';
import { ForeignAddressComponent } from '#pages/shared/foreign-address';
import { isImported, SelectWalletService } from '#pages/shared/wallet-directory';
import { DevicePlugin } from '#shell/device/app';
import { ToastPlugin } from '#shell/device/feedback';
import { singleFlight } from '#shell/framework/pacing';
import { IconComponent } from '#ui-kit/icons/icons';
import { PAGE_KIT } from '#ui-kit/page/page-kit';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import { AddressCheck } from '#wallet/services/address-check';
import { WalletService, type ActiveWallet } from '#wallet/services/wallet-service';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import type { AddressKey, NotMainWallet } from '#wallet/stores/wallet-records';
import { ManagementPage, ManagementRowsComponent, type ManagementRow } from './management-page';

declare module '#shell/framework/navigation' {
  interface PageQueries {
    'wallet/mnemonic/manage': {
      chain: string;
      walletAddress: string;
      addressKey: AddressKey;
      notMainWalletKey?: string;
    };
  }
}

/** The stored data that the page shows, without secrets. */
interface ManagedWallet extends Pick<NotMainWallet, 'name' | 'prohibitChangeName' | 'passwordTips'> {
  /** Missing for wallets of the identity, which have no password of their own. */
  readonly importType?: NotMainWallet['importType'];
  /**
   * Taken from the identity's record, not from the wallet's; empty if there is no such record.
   */
  readonly identityName: string;
}

/** Manages one wallet of a chain: the identity's or an imported one. */
@Component({
  selector: 'w-manage-page',
  imports: [ActionButtonComponent, ForeignAddressComponent, IconComponent, ManagementRowsComponent, PAGE_KIT],
  template: `
    <common-page contentBackground="env-2" contentSafeArea>
      @if (wallet) {
        @if (!wallet.importType) {
          <w-management-rows class="mt-3" [rows]="identityRows()" />
        }
        @if (check.isForeign({ chain, address: walletAddress })) {
          <w-foreign-address class="mt-3" />
        } @else if (check.isOwn({ chain, address: walletAddress })) {
          <section class="mt-3 flex items-center gap-3 rounded-2xl bg-white p-4">
            <ky-icon class="text-[2.75rem]" [name]="'wallet-' + chain + '-s'" />
            <p class="min-w-0 flex-1 text-sm">
              <span class="text-text block" i18n="@@manage.address">Wallet Address</span>
              <span class="text-title mt-0.5 block" [voBreakEvenly]="walletAddress"></span>
            </p>
            <button
              voRippleButton
              mode="icon"
              class="text-text -mr-2 size-11 text-xl"
              aria-label="Copy address"
              i18n-aria-label="@@home.copy"
              [wClickToCopy]="walletAddress"
            >
              <ky-icon name="copy" />
            </button>
          </section>
        }
        <w-management-rows class="mt-3" [rows]="rows()" />
      }
      @if (wallet?.importType) {
        <button
          footer
          wAction="text"
          class="text-error!"
          [waitFor]="deleteWallet.running"
          i18n="@@manage.deleteWallet"
          (click)="deleteWallet()"
        >
          Delete Wallet
        </button>
      }
    </common-page>
  `,
})
export class ManagePage extends ManagementPage {
  @ManagementPage.QueryParam('chain') protected chain!: CHAIN_NAME;
  @ManagementPage.QueryParam('walletAddress') protected walletAddress!: string;
  @ManagementPage.QueryParam('addressKey') protected addressKey!: string;
  /** Empty for a wallet of the identity. */
  @ManagementPage.QueryParam('notMainWalletKey') protected notMainWalletKey = '';

  @ManagementPage.State() protected wallet?: ManagedWallet;
  /** The public key of the address's transaction password, if one is known. */
  @ManagementPage.State() protected larkspirePasswordPublicKey = '';
  /**
   * Stays false until askChain has an answer, and also when its request fails.
   */
  private isFreezed = false;

  private readonly chains = inject(ChainService);
  protected readonly check = inject(AddressCheck);
  private readonly directory = inject(SelectWalletService);
  private readonly wallets = inject(WalletService);
  private readonly authorisations = inject(KyvoDataStorageService);

  protected async initWalletInfo(): Promise<void> {
    const [walleter, wallet] = await Promise.all([this.walletStore.getPublicWalleter(), this.readWallet()]);
    const { name, prohibitChangeName } = wallet;
    // For a wallet of the identity this is false, and spreading false adds no fields. The
    // importType is then missing, which the template and the rows take as the sign of an identity
    // wallet.
    const own = isImported(wallet) && { importType: wallet.importType, passwordTips: wallet.passwordTips };
    this.wallet = { name, prohibitChangeName, ...own, identityName: walleter?.name ?? '' };
    // Not awaited, so that a slow chain holds up neither the page nor the address check. The
    // promise can be left alone because askChain catches the errors of its request itself.
    void this.askChain();
    const { chain, walletAddress: address, addressKey } = this;
    // Runs after the wallet is set, so names and rows are already visible. The address section
    // appears only once the check calls the address foreign or own; before that, neither block is
    // shown.
    await this.check.confirm({ chain, address, addressKey });
  }

  private async askChain(): Promise<void> {
    const { chain } = this;
    if (!isInternalChain(chain)) return;
    try {
      const info = await this.chains.getChainService(chain).getAddressInfo(this.walletAddress);
      // An empty string means that no password is known. It is falsy, so the row for the
      // transaction password then shows no "Already set".
      this.larkspirePasswordPublicKey = info.secondPublicKey ?? '';
      this.isFreezed = info.isFreezed;
    } catch (error) {
      // The page remains usable without the chain's answer, so a failure is logged and not shown
      // to the user.
      this.console.warn(error);
    }
  }

  protected readonly identityRows = computed((): ManagementRow[] => [
    {
      isIdentity: true,
      title: this.wallet!.identityName,
      value: $localize`:@@manage.identityWallet:Identity Wallet`,
      open: () => this.nav.routeTo('wallet/mnemonic/manage-identity-wallet'),
    },
  ]);

  /**
   * The chain and the kind of import decide which rows appear. A wallet imported by mnemonic on an
   * internal chain gets name, phrase export, transaction password and the password rows. One
   * imported by private key on another chain gets name, private key export and the password rows.
   * A wallet of the identity has no importType, so its phrase export is hidden: the phrase is
   * exported on the identity's own page.
   */
  protected readonly rows = computed((): ManagementRow[] => {
    const { name, prohibitChangeName, importType, passwordTips = '' } = this.wallet!;
    const { chain, walletAddress: address, notMainWalletKey } = this;
    const isInternal = isInternalChain(chain);
    return [
      {
        title: $localize`:@@manage.walletName:Wallet Name`,
        value: name,
        open: prohibitChangeName || chain === LEADING_CHAIN ? undefined : () => this.renameWallet(),
      },
      {
        title: isInternal
          ? $localize`:@@manage.exportSecret:Export Mnemonic / Address Password`
          : $localize`:@@manage.exportMnemonic:Export Mnemonic`,
        hide: importType !== 'mnemonic',
        open: () => this.exportMnemonic(),
      },
      {
        title: $localize`:@@manage.exportPrivateKey:Export Private Key`,
        hide: isInternal,
        open: () => this.exportPrivateKey(),
      },
      {
        title: $localize`:@@payment.setPassword:Set Transaction Password`,
        value: this.larkspirePasswordPublicKey && $localize`:@@manage.passwordIsSet:Already set`,
        hide: !isInternal,
        open: () => this.setTransactionPassword(),
      },
      ...(importType
        ? this.passwordRows(passwordTips, { importType, chain, address, notMainWalletKey })
        : []),
    ];
  });

  private async readWallet(): Promise<ActiveWallet> {
    const { chain, walletAddress, notMainWalletKey } = this;
    // An empty key selects the identity's wallet, which is found by chain alone; an imported one
    // needs both key and address. A missing record is an error, so callers never receive
    // undefined.
    const wallet = notMainWalletKey
      ? await this.walletStore.getNotMainWallet(notMainWalletKey, walletAddress)
      : await this.walletStore.getChainWallet(chain);
    if (!wallet) throw new Error(`not find wallet:${walletAddress}-${notMainWalletKey}`);
    return wallet;
  }

  private async isPermitted(): Promise<boolean> {
    const { chain, walletAddress: address } = this;
    // Any falsy answer counts as a refusal, and the callers then stop without a message.
    return Boolean(await this.permissions.requestPassword({ chain, address }));
  }

  private renameWallet(): Promise<void> {
    const title = $localize`:@@manage.walletNameTitle:Modify Wallet Name`;
    return this.rename(title, this.wallet!.name, async (name) => {
      const { notMainWalletKey: key, walletAddress } = this;
      // Read again at the time of saving, because saveChainWallet is given the whole record: the
      // spread should carry over its current fields and replace just the name. An imported wallet
      // is changed by the name field alone.
      const wallet = await this.readWallet();
      if (isImported(wallet)) await this.walletStore.changeNotMainWallet(key, walletAddress, { name });
      else await this.walletStore.saveChainWallet(this.chain, { ...wallet, name });
      // The active wallet is kept as a record of its own and would go on showing the old name. It
      // is therefore replaced with the wallet as read after the change.
      await this.replaceActive(await this.readWallet());
    });
  }

  /**
   * If this page's wallet is the active one, activates the given one instead. If only the identity's record names it as
   * the active one, replaces it there.
   */
  private async replaceActive(wallet: ActiveWallet): Promise<void> {
    const shown = this.wallets.lastWalletActivate_subject.value;
    if (shown?.addressKey === this.addressKey) return this.wallets.activate(wallet);
    // The stored wallet may be another window's choice, which must not become this window's.
    const stored = (await this.walletStore.getPublicWalleter())?.lastWalletActivate;
    // If neither the shown nor the stored active wallet is this page's, nothing happens. For
    // example, with this page on A, B shown and A stored, only the stored entry changes and the
    // window stays on B.
    if (stored?.addressKey === this.addressKey)
      await this.walletStore.updateWalleterInfo({ lastWalletActivate: wallet });
  }

  private async exportMnemonic(): Promise<void> {
    // The password comes before the secret is read, so a refusal leaves the phrase in the store.
    if (!(await this.isPermitted())) return;
    // The cast holds because the row for this action is hidden unless importType is 'mnemonic',
    // which a wallet of the identity does not have.
    const { importPhrase: mnemonicString, name, chain } = (await this.readWallet()) as NotMainWallet;
    if (await this.isMnemonic(mnemonicString)) {
      await openBackup(this.nav, { mnemonicString, name, chain, backUrl: 'wallet/mnemonic/manage' });
    } else {
      await this.nav.routeTo('wallet/mnemonic/address-password-tips', { mnemonicString });
    }
  }

  /** On internal chains, any text makes a key. If it is no mnemonic, users read "address password". */
  private async isMnemonic(phrase: string): Promise<boolean> {
    // On other chains, the phrase counts as a mnemonic without being checked.
    if (!isInternalChain(this.chain)) return true;
    try {
      // The check reports a bad phrase by throwing. The catch below therefore gives an ordinary
      // answer, "no mnemonic", and does not hide a failure of the export.
      await this.injectorForceGet(MnemonicService).checkMnemonic(phrase);
      return true;
    } catch {
      return false;
    }
  }

  private async exportPrivateKey(): Promise<void> {
    if (!(await this.isPermitted())) return;
    // The private key is kept with the address, not in the wallet record, hence the lookup by
    // addressKey. The next page takes its secret as importPhrase, so the key travels under that
    // name.
    const { privateKey } = await this.walletStore.getChainAddressInfo(this.addressKey);
    await this.nav.routeTo('wallet/mnemonic/export-private-key-tips', { importPhrase: privateKey });
  }

  private async setTransactionPassword(): Promise<void> {
    // Refuses before the next page opens, so the user does not enter a password for an address
    // that cannot take one.
    if (this.isFreezed) {
      return ToastPlugin.show($localize`:@@manage.frozen:Frozen addresses cannot be set`);
    }
    const { chain, walletAddress: address, addressKey } = this;
    await this.nav.routeTo('wallet/mnemonic/set-transaction-password', { chain, address, addressKey });
  }

  /** Deletes the wallet. Each step can be repeated, so the user can try again after a failure. */
  protected readonly deleteWallet = singleFlight(async () => {
    try {
      // The order of the steps matters: check the backup, get consent and password, move the
      // active wallet away, withdraw the authorisation, and delete the record last. A failure
      // before the last step leaves the wallet in place, so this read finds it again on the next
      // attempt.
      const wallet = await this.readWallet();
      if (isImported(wallet) && wallet.skipBackup) {
        return await this.offerBackup('wallet/mnemonic/manage', wallet);
      }
      const { name, importType } = wallet as NotMainWallet;
      const isSure = await this.confirm({
        headerTitle: $localize`:@@manage.hint:Hint`,
        bodyMessage: [
          $localize`:@@manage.walletDeletion:Confirm to delete ?`,
          importType === 'privateKey'
            ? $localize`:@@manage.keyRestores:You can restore ${name}:name: only with its private key.`
            : $localize`:@@manage.mnemonicRestores:You can restore ${name}:name: only with its own mnemonic.`,
        ].join('\n'),
        footerTheme: 'warn',
      });
      // The password is requested only after the user has agreed to the deletion; declining the
      // question skips it.
      if (!isSure || !(await this.isPermitted())) return;
      const mainWallet = await this.walletStore.getChainWallet(this.chain);
      // Done before the deletion, so that the identity's wallet for this chain has taken over by
      // the time the active wallet's record disappears.
      if (mainWallet) await this.replaceActive(mainWallet);
      // Delete the wallet even if its key is unusable. Don't log the error, which might quote the key.
      await this.withdrawAuthorisation().catch(() =>
        this.console.warn('authorisation stays', this.addressKey),
      );
      // Has to follow withdrawAuthorisation, which reads the private key from the store to find
      // the entry to remove.
      await this.wallets.deleteNotMainWallet(this.notMainWalletKey, this.walletAddress);
      // The user may have left the page during the steps above. Going back then would close
      // whichever page is open now.
      if (!this.isDestroyed) this.nav.back();
      void ToastPlugin.show($localize`:@@manage.success:success`);
    } catch (error) {
      showFailure(error);
    }
  });

  /**
   * Removes the address from the device's authorisations, unless another wallet needs it. The operator learns of it
   * with the next token request.
   */
  private async withdrawAuthorisation(): Promise<void> {
    if (await this.isSharedAddress()) return;
    const deviceId = await DevicePlugin.uuid();
    const { privateKey } = await this.walletStore.getChainAddressInfo(this.addressKey);
    const service = this.chains.getChainService(this.chain as string);
    // The entry to remove is recognised by its signature, which is made again here from the
    // private key and the device's id. This works only as long as the same key and id give the
    // same signature as when the entry was saved.
    const { signature } = await service.getChainAuthInfo(privateKey, deviceId);
    const { authInfos = [] } = (await this.authorisations.getAuthorized(deviceId)) ?? {};
    const others = authInfos.filter((info) => info.signature !== signature);
    // Equal lengths mean that no entry matched, and nothing is written. With three entries and one
    // match, two remain and are saved; with no match, or no stored record at all (0 and 0), the
    // record stays as it is.
    if (others.length === authInfos.length) return;
    await this.authorisations.saveAuthorized(deviceId, { authInfos: others, deviceId, dirty: true });
  }

  /**
   * Whether a wallet on another internal chain has the same address: on all internal chains, a phrase has one address
   * and one authorisation.
   */
  private async isSharedAddress(): Promise<boolean> {
    const { mainWalletList, notMainWalletList } = await this.directory.getWalletListData();
    // The wallet's own record is in these lists too, so records with this page's addressKey are
    // left out; otherwise the wallet would count as sharing with itself. If the same phrase is in
    // use on a second internal chain, that record has the same address under another addressKey,
    // and the authorisation stays.
    return [...mainWalletList, ...notMainWalletList].some(
      ({ address, addressKey, chain }) =>
        address === this.walletAddress && addressKey !== this.addressKey && isInternalChain(chain),
    );
  }
}
