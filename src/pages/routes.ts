import type { Routes } from '@angular/router';
import { walletListResolveMap } from '#pages/shared/wallet-directory';
import {
  beginAtSignIn,
  IsLarkspireChainResolver,
  MnemonicResolver,
  openedByApp,
  ScannerGuard,
  TabsGuard,
  tabsRouteResolve,
  WalletSignInGuard,
} from './onboarding/entry-guards';
import { ModifyAddressResolver } from './wallet/address-book/address-types';

/** Every page under its whole address: the first segments group pages of one subject, and mean nothing else. */
const pages: Routes = [
  // Signing in, and adding wallets
  {
    path: 'wallet/wallet-sign-in',
    title: $localize`:@@onboarding.title.signIn:Sign in`,
    canActivate: [WalletSignInGuard],
    loadComponent: async () => (await import('./onboarding/wallet-sign-in-page')).WalletSignInPage,
  },
  {
    path: 'wallet/home-add-wallets',
    title: $localize`:@@wallets.add:Add Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-add-wallets-page')).HomeAddWalletsPage,
  },
  {
    path: 'wallet/home-import-wallet',
    title: $localize`:@@addWallet.importRoute:Import Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-import-wallet-page')).HomeImportWalletPage,
  },
  {
    path: 'wallet/home-create-wallet',
    title: $localize`:@@onboarding.create:Create Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-create-wallet-page')).HomeCreateWalletPage,
  },
  {
    path: 'wallet/home-one-step-create-wallet',
    title: $localize`:@@onboarding.create:Create Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-one-step-create-wallet-page')).HomeOneStepCreateWalletPage,
  },
  // First run, passwords, and the management of a wallet
  {
    path: 'wallet/mnemonic',
    loadComponent: async () => (await import('./onboarding/mnemonic-page')).MnemonicPage,
  },
  {
    path: 'wallet/mnemonic/unreadable-wallet',
    loadComponent: async () => (await import('./onboarding/unreadable-wallet-page')).UnreadableWalletPage,
  },
  {
    path: 'wallet/mnemonic/mnemonic-create-wallet',
    title: $localize`:@@onboarding.title.create:Mnemonic create wallet`,
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-create-wallet-page')).MnemonicCreateWalletPage,
  },
  {
    path: 'wallet/mnemonic/mnemonic-recover-wallet',
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-recover-wallet-page')).MnemonicRecoverWalletPage,
  },
  {
    path: 'wallet/mnemonic/user-agreement',
    title: $localize`:@@onboarding.title.agreement:User agreement`,
    loadComponent: async () => (await import('./onboarding/user-agreement-page')).UserAgreementPage,
  },
  {
    path: 'wallet/mnemonic/manage',
    title: $localize`:@@manage.title:Manage`,
    loadComponent: async () => (await import('./onboarding/management/manage-page')).ManagePage,
  },
  {
    path: 'wallet/mnemonic/manage-identity-wallet',
    title: $localize`:@@manage.identityTitle:Manage Identity Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/management/manage-identity-wallet-page')).ManageIdentityWalletPage,
  },
  {
    path: 'wallet/mnemonic/change-password',
    title: $localize`:@@manage.changePassword:Change Password`,
    loadComponent: async () => (await import('./onboarding/management/password-pages')).ChangePasswordPage,
  },
  {
    path: 'wallet/mnemonic/reset-password',
    title: $localize`:@@manage.resetPassword:Reset Password`,
    loadComponent: async () => (await import('./onboarding/management/password-pages')).ResetPasswordPage,
  },
  {
    path: 'wallet/mnemonic/set-transaction-password',
    title: $localize`:@@payment.setPassword:Set Transaction Password`,
    loadComponent: async () =>
      (await import('./onboarding/transaction-password-page')).SetTransactionPasswordPage,
  },
  // Pages that show a phrase or a key, or lead to it
  {
    path: 'wallet/mnemonic/mnemonic-backup-tips',
    canActivate: [openedByApp],
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-backup-tips-page')).MnemonicBackupTipsPage,
  },
  {
    path: 'wallet/mnemonic/mnemonics-backup',
    canActivate: [openedByApp],
    resolve: { mnemonic: MnemonicResolver },
    loadComponent: async () => (await import('./onboarding/mnemonics-backup-page')).MnemonicsBackupPage,
  },
  {
    path: 'wallet/mnemonic/mnemonic-confirm-backup',
    canActivate: [openedByApp],
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-confirm-backup-page')).MnemonicConfirmBackupPage,
  },
  {
    path: 'wallet/mnemonic/export-private-key-tips',
    canActivate: [openedByApp],
    title: $localize`:@@manage.exportPrivateKey:Export Private Key`,
    loadComponent: async () =>
      (await import('./onboarding/management/secret-pages')).ExportPrivateKeyTipsPage,
  },
  {
    path: 'wallet/mnemonic/export-private-key',
    canActivate: [openedByApp],
    title: $localize`:@@manage.exportPrivateKey:Export Private Key`,
    loadComponent: async () => (await import('./onboarding/management/secret-pages')).ExportPrivateKeyPage,
  },
  {
    path: 'wallet/mnemonic/address-password-tips',
    canActivate: [openedByApp],
    title: $localize`:@@addressPassword.export:Export Address Password`,
    loadComponent: async () => (await import('./onboarding/management/secret-pages')).AddressPasswordTipsPage,
  },
  {
    path: 'wallet/mnemonic/address-password-backup',
    canActivate: [openedByApp],
    title: $localize`:@@addressPassword.export:Export Address Password`,
    loadComponent: async () =>
      (await import('./onboarding/management/secret-pages')).AddressPasswordBackupPage,
  },
  // The application lock
  {
    path: 'wallet/mime/verify-fingerprint',
    title: $localize`:@@fingerprint.title:Verify Fingerprint`,
    loadComponent: async () => (await import('./onboarding/verify-fingerprint-page')).VerifyFingerprintPage,
  },
  {
    path: 'wallet/mime/application-lock',
    title: $localize`:@@onboarding.title.lock:Application lock`,
    loadComponent: async () => (await import('./onboarding/application-lock-page')).ApplicationLockPage,
  },
  // The tabs, and the pages that they lead to
  {
    path: 'wallet/tabs',
    title: $localize`:@@tabs.title:Tabs`,
    canActivate: [TabsGuard],
    resolve: tabsRouteResolve,
    loadComponent: async () => (await import('./wallet/tabs/tabs')).TabsComponent,
  },
  {
    path: 'wallet/home',
    title: $localize`:@@home.title:Home`,
    loadComponent: async () => (await import('./wallet/home/home-page')).HomePage,
  },
  {
    path: 'wallet/trade',
    title: $localize`:@@tabs.trade:Trade`,
    loadComponent: async () => (await import('./wallet/tabs/placeholder-pages')).TradePage,
  },
  {
    path: 'wallet/settings',
    title: $localize`:@@tabs.settings:Settings`,
    loadComponent: async () => (await import('./wallet/tabs/placeholder-pages')).SettingsPage,
  },
  {
    path: 'wallet/home-manage-wallets',
    title: $localize`:@@wallets.manageTitle:Manage Wallet`,
    resolve: walletListResolveMap,
    loadComponent: async () => (await import('./wallet/wallets/wallet-pages')).HomeManageWalletsPage,
  },
  {
    path: 'wallet/home-receive',
    title: $localize`:@@receive.title:Receive`,
    loadComponent: async () => (await import('./wallet/receive/home-receive-page')).HomeReceivePage,
  },
  {
    path: 'wallet/scanner',
    title: $localize`:@@scanner.routeTitle:Scanner`,
    canActivate: [ScannerGuard],
    loadComponent: async () => (await import('./wallet/scanner/scanner-page')).ScannerPage,
  },
  {
    path: 'wallet/home-add-token',
    title: $localize`:@@tokens.addTitle:Add Token`,
    loadComponent: async () => (await import('./wallet/tokens/home-add-token-page')).HomeAddTokenPage,
  },
  {
    path: 'wallet/home-token-info',
    title: $localize`:@@tokens.infoTitle:Token Detail`,
    loadComponent: async () => (await import('./wallet/tokens/home-token-info-page')).HomeTokenInfoPage,
  },
  // Digital property
  {
    path: 'wallet/mnemonic/home-entity-list',
    title: $localize`:@@property.editionTitle:Limited edition Dp`,
    loadComponent: async () => (await import('./wallet/entities/home-entity-list-page')).HomeEntityListPage,
  },
  {
    path: 'wallet/mnemonic/home-entity-details',
    title: $localize`:@@property.detailsTitle:DP Details`,
    loadComponent: async () =>
      (await import('./wallet/entities/home-entity-details-page')).HomeEntityDetailsPage,
  },
  // Transfers and histories
  {
    path: 'wallet/mnemonic/home-transfer',
    title: $localize`:@@transfer.title:Transfer`,
    loadComponent: async () => (await import('./wallet/transfer/home-transfer-page')).HomeTransferPage,
  },
  {
    path: 'wallet/mnemonic/home-select-token',
    title: $localize`:@@transfer.selectAsset:Select Asset`,
    loadComponent: async () => (await import('./wallet/transfer/home-select-token-page')).HomeSelectTokenPage,
  },
  {
    path: 'wallet/mnemonic/home-token-details',
    resolve: { isLarkspireChain: IsLarkspireChainResolver },
    loadComponent: async () =>
      (await import('./wallet/history/home-token-details-page')).HomeTokenDetailsPage,
  },
  {
    path: 'wallet/mnemonic/home-token-transaction-details',
    loadComponent: async () =>
      (await import('./wallet/history/home-token-transaction-details-page')).HomeTokenTransactionDetailsPage,
  },
  // What other apps on the Tessel platform ask for
  {
    path: 'wallet/authorize/address/:id',
    canActivate: [openedByApp],
    loadComponent: async () =>
      (await import('./wallet/dapp-requests/authorize-address-page')).WalletAuthorizeAddressPage,
  },
  {
    path: 'wallet/authorize/signature/:id',
    canActivate: [openedByApp],
    loadComponent: async () =>
      (await import('./wallet/dapp-requests/authorize-signature-page')).WalletAuthorizeSignaturePage,
  },
  // The Me tab
  {
    path: 'wallet/mime',
    title: $localize`:@@tabs.me:Me`,
    loadComponent: async () => (await import('./wallet/me/mime-page')).MimePage,
  },
  {
    path: 'wallet/mime/mime-language',
    title: $localize`:@@me.languageTitle:language`,
    loadComponent: async () => (await import('./wallet/me/mime-language-page')).MimeLanguagePage,
  },
  {
    path: 'wallet/mime/address-book',
    title: $localize`:@@addressBook.title:Address Book`,
    loadComponent: async () => (await import('./wallet/address-book/address-book-page')).AddressBookPage,
  },
  {
    path: 'wallet/mime/modify-address',
    title: $localize`:@@addressBook.modifyTitle:Modify Address`,
    resolve: { address: ModifyAddressResolver },
    loadComponent: async () => (await import('./wallet/address-book/modify-address-page')).ModifyAddressPage,
  },
  {
    path: 'wallet/mime/select-address-type',
    title: $localize`:@@addressBook.typeTitle:Select Address Type`,
    loadComponent: async () =>
      (await import('./wallet/address-book/select-address-type-page')).SelectAddressTypePage,
  },
  // Minting and redeeming
  {
    path: 'staking',
    loadComponent: async () => (await import('./payment/staking/staking-page')).StakingPage,
  },
  {
    path: 'staking/overview',
    title: $localize`:@@orders.overview:Overview`,
    loadComponent: async () => (await import('./payment/staking/staking-overview-page')).StakingOverviewPage,
  },
  {
    path: 'staking/history',
    title: $localize`:@@orders.history:History`,
    loadComponent: async () => (await import('./payment/history/staking-history-page')).StakingHistoryPage,
  },
  {
    path: 'mint',
    loadComponent: async () => (await import('./payment/staking/mint-page')).MintPage,
  },
  {
    path: 'mint/transaction-detail',
    title: $localize`:@@orders.detailTitle:Transaction Detail`,
    loadComponent: async () =>
      (await import('./payment/details/transaction-detail-page')).TransactionDetailPage,
  },
  {
    path: 'mint/history',
    title: $localize`:@@orders.mintHistory:Mint History`,
    loadComponent: async () => (await import('./payment/history/staking-history-page')).StakingHistoryPage,
  },
  {
    path: 'redemption',
    loadComponent: async () => (await import('./payment/staking/redemption-page')).RedemptionPage,
  },
  {
    path: 'redemption/history',
    title: $localize`:@@orders.redemptionRoute:Redemption history`,
    data: { tabIndex: 1 },
    loadComponent: async () => (await import('./payment/history/staking-history-page')).StakingHistoryPage,
  },
  // The market, and swaps
  {
    path: 'swap',
    loadComponent: async () => (await import('./payment/swap/swap-page')).SwapPage,
  },
  {
    path: 'swap/initiate-swap',
    title: $localize`:@@swap.limitedTitle:Swap RVLN`,
    loadComponent: async () => (await import('./payment/swap/swap-form-pages')).InitiateSwapPage,
  },
  {
    path: 'swap/internal-swap',
    title: $localize`:@@swap.internalTitle:Internal Swap`,
    loadComponent: async () => (await import('./payment/swap/swap-form-pages')).InternalSwapPage,
  },
  {
    path: 'swap/rvln-swap',
    title: $localize`:@@swap.marketTitle:RVLN Swap`,
    loadComponent: async () => (await import('./payment/swap/swap-page')).SwapPage,
  },
  {
    path: 'swap/history',
    title: $localize`:@@swap.history:Swap History`,
    loadComponent: async () => (await import('./payment/history/swap-history-page')).SwapHistoryPage,
  },
  // The referral programme
  {
    path: 'invite/my-invite-code',
    title: $localize`:@@invite.myCode:My Invite Code`,
    loadComponent: async () => (await import('./payment/invite/my-invite-code-page')).MyInviteCodePage,
  },
  {
    path: 'invite',
    title: $localize`:@@invite.title:Invite`,
    loadComponent: async () => (await import('./payment/invite/invite-page')).InvitePage,
  },
  {
    path: 'invite/invite-rule',
    title: $localize`:@@invite.ruleRoute:Invite Rule`,
    loadComponent: async () => (await import('./payment/invite/invite-rule-page')).InviteRuleCodePage,
  },
  {
    path: 'invite/end-note',
    title: $localize`:@@invite.endNote:End Note`,
    loadComponent: async () => (await import('./payment/invite/end-note-page')).EndNotePage,
  },
  {
    path: 'history',
    loadComponent: async () => (await import('./payment/rewards/history-page')).HistoryPage,
  },
  {
    path: 'history/invite',
    title: $localize`:@@invite.title:Invite`,
    loadComponent: async () => (await import('./payment/rewards/invite-reward-page')).InviteRewardPage,
  },
  {
    path: 'history/withdraw',
    title: $localize`:@@invite.withdraw:Withdraw`,
    loadComponent: async () => (await import('./payment/rewards/withdraw-history-page')).WithdrawHistoryPage,
  },
  {
    path: 'history/submitted',
    title: $localize`:@@invite.submittedRoute:Submitted`,
    loadComponent: async () => (await import('./payment/rewards/submitted-page')).SubmittedPage,
  },
  {
    path: 'history/detail',
    title: $localize`:@@invite.detailRoute:Detail`,
    loadComponent: async () => (await import('./payment/rewards/history-detail-page')).HistoryDetailPage,
  },
  // The mint promotion
  {
    path: 'recharge',
    title: $localize`:@@recharge.title:Recharge`,
    loadComponent: async () => (await import('./payment/recharge/recharge-page')).RechargePage,
  },
  {
    path: 'recharge/recharge-rule',
    title: $localize`:@@recharge.ruleRoute:Recharge Rule`,
    loadComponent: async () => (await import('./payment/recharge/recharge-rule-page')).RechargRulePage,
  },
];

export const routes: Routes = [
  {
    path: '',
    canActivateChild: [beginAtSignIn],
    // An unknown address ends at the sign-in page, whose guard sends the user on.
    children: [...pages, { path: '**', redirectTo: 'wallet/wallet-sign-in' }],
  },
];
