/*
 * Builds the router's configuration from a table that maps full page addresses to their routes.
 * The table's type demands an entry for each fixed page address and refuses unknown keys, so an
 * address without a page does not compile. The entries become the children of one route with an
 * empty path. On a navigation, the shared guard runs first, then the entry's own guards, then its
 * resolvers, and the page is created with their results. The entries are siblings: a guard,
 * resolver or title counts for its own address alone, even where another address extends it.
 */
import type { Route, Routes } from '@angular/router';
import { walletListResolveMap } from '#pages/shared/wallet-directory';
import type { PageAddress } from '#shell/framework/navigation';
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

/** The address of a request's page ends in a number, so each request has its own. */
type RequestRoute = `wallet/authorize/${'address' | 'signature'}/:id`;

/** All pages with their full addresses. The first segments have no meaning for the app. */
const pages: Record<Exclude<PageAddress, `${string}/${number}`> | RequestRoute, Route> = {
  // Signing in, and adding wallets
  'wallet/wallet-sign-in': {
    title: $localize`:@@onboarding.title.signIn:Sign in`,
    canActivate: [WalletSignInGuard],
    // The router calls this function when it needs the page, and only then does the import fetch
    // the module. Page classes must not be imported at the top of this module, or they would all
    // join the bundle that holds the routes. If the import fails, for instance without a
    // connection, the promise rejects and the navigation ends with an error.
    loadComponent: async () => (await import('./onboarding/wallet-sign-in-page')).WalletSignInPage,
  },
  'wallet/home-add-wallets': {
    title: $localize`:@@wallets.add:Add Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-add-wallets-page')).HomeAddWalletsPage,
  },
  'wallet/home-import-wallet': {
    title: $localize`:@@addWallet.importRoute:Import Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-import-wallet-page')).HomeImportWalletPage,
  },
  'wallet/home-create-wallet': {
    title: $localize`:@@onboarding.create:Create Wallet`,
    // This title and the next route's share one message ID, so one translation serves both. Their
    // source texts must stay the same: a different text needs an ID of its own.
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-create-wallet-page')).HomeCreateWalletPage,
  },
  'wallet/home-one-step-create-wallet': {
    title: $localize`:@@onboarding.create:Create Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/add-wallet/home-one-step-create-wallet-page')).HomeOneStepCreateWalletPage,
  },
  // First run, passwords, and the management of a wallet
  'wallet/mnemonic': {
    // Without a title here, Angular's default title strategy leaves the document's title as it
    // was, so the title of the page before can remain unless this page sets one.
    loadComponent: async () => (await import('./onboarding/mnemonic-page')).MnemonicPage,
  },
  'wallet/mnemonic/unreadable-wallet': {
    // The route above is a prefix of this address but does not catch it. It has no children to
    // take the remaining segment, so the router gives it up and tries the next entries. Long and
    // short addresses can therefore stand in either order.
    loadComponent: async () => (await import('./onboarding/unreadable-wallet-page')).UnreadableWalletPage,
  },
  'wallet/mnemonic/mnemonic-create-wallet': {
    title: $localize`:@@onboarding.title.create:Mnemonic create wallet`,
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-create-wallet-page')).MnemonicCreateWalletPage,
  },
  'wallet/mnemonic/mnemonic-recover-wallet': {
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-recover-wallet-page')).MnemonicRecoverWalletPage,
  },
  'wallet/mnemonic/user-agreement': {
    title: $localize`:@@onboarding.title.agreement:User agreement`,
    loadComponent: async () => (await import('./onboarding/user-agreement-page')).UserAgreementPage,
  },
  'wallet/mnemonic/manage': {
    title: $localize`:@@manage.title:Manage`,
    loadComponent: async () => (await import('./onboarding/management/manage-page')).ManagePage,
  },
  'wallet/mnemonic/manage-identity-wallet': {
    title: $localize`:@@manage.identityTitle:Manage Identity Wallet`,
    loadComponent: async () =>
      (await import('./onboarding/management/manage-identity-wallet-page')).ManageIdentityWalletPage,
  },
  'wallet/mnemonic/change-password': {
    title: $localize`:@@manage.changePassword:Change Password`,
    // This page and the next come from one module. Whichever is opened first fetches the code for
    // both, and the second import gets the module that is already there.
    loadComponent: async () => (await import('./onboarding/management/password-pages')).ChangePasswordPage,
  },
  'wallet/mnemonic/reset-password': {
    title: $localize`:@@manage.resetPassword:Reset Password`,
    loadComponent: async () => (await import('./onboarding/management/password-pages')).ResetPasswordPage,
  },
  'wallet/mnemonic/set-transaction-password': {
    title: $localize`:@@payment.setPassword:Set Transaction Password`,
    loadComponent: async () =>
      (await import('./onboarding/transaction-password-page')).SetTransactionPasswordPage,
  },
  // Pages that show a secret, and the warnings before them
  'wallet/mnemonic/mnemonic-backup-tips': {
    canActivate: [openedByApp],
    // This is the address that `openBackup` opens, with the request as the query. For a request
    // with a `backUrl`, the query also holds `export`. A change of this address must be made there
    // too.
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-backup-tips-page')).MnemonicBackupTipsPage,
  },
  'wallet/mnemonic/mnemonics-backup': {
    canActivate: [openedByApp],
    resolve: { mnemonic: MnemonicResolver },
    // The resolver's result is in the route's data under the key `mnemonic` before the page is
    // created, so the page needs no state for a phrase that is still loading. The key is a plain
    // name that the page has to use as well; the table's type does not compare the two.
    loadComponent: async () => (await import('./onboarding/mnemonics-backup-page')).MnemonicsBackupPage,
  },
  'wallet/mnemonic/mnemonic-confirm-backup': {
    canActivate: [openedByApp],
    // The quiz has no resolver. Its words come from the page before it, as `mnemonicArr` in
    // `BackupQuery`, and `purposeOf` tells from the same query what a confirmed phrase leads to. A
    // query without `backUrl`, for example, counts as `firstWallet`, whatever else it holds.
    loadComponent: async () =>
      (await import('./onboarding/mnemonic-confirm-backup-page')).MnemonicConfirmBackupPage,
  },
  'wallet/mnemonic/export-private-key-tips': {
    canActivate: [openedByApp],
    title: $localize`:@@manage.exportPrivateKey:Export Private Key`,
    loadComponent: async () =>
      (await import('./onboarding/management/secret-pages')).ExportPrivateKeyTipsPage,
  },
  'wallet/mnemonic/export-private-key': {
    canActivate: [openedByApp],
    title: $localize`:@@manage.exportPrivateKey:Export Private Key`,
    // The guard is repeated here although the page with the warning has it too. This address can
    // be entered without passing the warning, and the guard of a sibling route would not run then.
    loadComponent: async () => (await import('./onboarding/management/secret-pages')).ExportPrivateKeyPage,
  },
  'wallet/mnemonic/address-password-tips': {
    canActivate: [openedByApp],
    title: $localize`:@@addressPassword.export:Export Address Password`,
    loadComponent: async () => (await import('./onboarding/management/secret-pages')).AddressPasswordTipsPage,
  },
  'wallet/mnemonic/address-password-backup': {
    canActivate: [openedByApp],
    title: $localize`:@@addressPassword.export:Export Address Password`,
    loadComponent: async () =>
      (await import('./onboarding/management/secret-pages')).AddressPasswordBackupPage,
  },
  // The application lock
  'wallet/mime/verify-fingerprint': {
    title: $localize`:@@fingerprint.title:Verify Fingerprint`,
    loadComponent: async () => (await import('./onboarding/verify-fingerprint-page')).VerifyFingerprintPage,
  },
  'wallet/mime/application-lock': {
    title: $localize`:@@onboarding.title.lock:Application lock`,
    loadComponent: async () => (await import('./onboarding/application-lock-page')).ApplicationLockPage,
  },
  // The tabs, and the pages that they lead to
  'wallet/tabs': {
    title: $localize`:@@tabs.title:Tabs`,
    canActivate: [TabsGuard],
    resolve: tabsRouteResolve,
    // `TabsGuard` decides before any of the resolvers start, so a refused visit costs no loading.
    // The pages below are not children of this route: opening `wallet/home` by its address runs
    // neither this guard nor these resolvers.
    loadComponent: async () => (await import('./wallet/tabs/tabs')).TabsComponent,
  },
  'wallet/home': {
    title: $localize`:@@home.title:Home`,
    loadComponent: async () => (await import('./wallet/home/home-page')).HomePage,
  },
  'wallet/trade': {
    title: $localize`:@@tabs.trade:Trade`,
    loadComponent: async () => (await import('./wallet/tabs/placeholder-pages')).TradePage,
  },
  'wallet/settings': {
    title: $localize`:@@tabs.settings:Settings`,
    loadComponent: async () => (await import('./wallet/tabs/placeholder-pages')).SettingsPage,
  },
  'wallet/home-manage-wallets': {
    title: $localize`:@@wallets.manageTitle:Manage Wallet`,
    resolve: walletListResolveMap,
    // The map comes from a shared module. Each of its keys becomes a key of the route's data, so
    // renaming one there changes what this page receives.
    loadComponent: async () => (await import('./wallet/wallets/wallet-pages')).HomeManageWalletsPage,
  },
  'wallet/home-receive': {
    title: $localize`:@@receive.title:Receive`,
    loadComponent: async () => (await import('./wallet/receive/home-receive-page')).HomeReceivePage,
  },
  'wallet/scanner': {
    title: $localize`:@@scanner.routeTitle:Scanner`,
    canActivate: [ScannerGuard],
    // The guard has its answer before the page exists, so the page's constructor can rely on the
    // guard having let the visit through.
    loadComponent: async () => (await import('./wallet/scanner/scanner-page')).ScannerPage,
  },
  'wallet/home-add-token': {
    title: $localize`:@@tokens.addTitle:Add Token`,
    loadComponent: async () => (await import('./wallet/tokens/home-add-token-page')).HomeAddTokenPage,
  },
  'wallet/home-token-info': {
    title: $localize`:@@tokens.infoTitle:Token Detail`,
    loadComponent: async () => (await import('./wallet/tokens/home-token-info-page')).HomeTokenInfoPage,
  },
  // Digital property
  'wallet/mnemonic/home-entity-list': {
    title: $localize`:@@property.editionTitle:Limited edition Dp`,
    loadComponent: async () => (await import('./wallet/entities/home-entity-list-page')).HomeEntityListPage,
  },
  'wallet/mnemonic/home-entity-details': {
    title: $localize`:@@property.detailsTitle:DP Details`,
    loadComponent: async () =>
      (await import('./wallet/entities/home-entity-details-page')).HomeEntityDetailsPage,
  },
  // Transfers and histories
  'wallet/mnemonic/home-transfer': {
    title: $localize`:@@transfer.title:Transfer`,
    loadComponent: async () => (await import('./wallet/transfer/home-transfer-page')).HomeTransferPage,
  },
  'wallet/mnemonic/home-select-token': {
    title: $localize`:@@transfer.selectAsset:Select Asset`,
    loadComponent: async () => (await import('./wallet/transfer/home-select-token-page')).HomeSelectTokenPage,
  },
  'wallet/mnemonic/home-token-details': {
    resolve: { isLarkspireChain: IsLarkspireChainResolver },
    // The page finds the answer as `isLarkspireChain` in the route's data from its first rendering
    // on. If the resolver fails, the navigation fails with it and the page does not open.
    loadComponent: async () =>
      (await import('./wallet/history/home-token-details-page')).HomeTokenDetailsPage,
  },
  'wallet/mnemonic/home-token-transaction-details': {
    loadComponent: async () =>
      (await import('./wallet/history/home-token-transaction-details-page')).HomeTokenTransactionDetailsPage,
  },
  // Requests of other apps on the Tessel platform.
  'wallet/authorize/address/:id': {
    canActivate: [openedByApp],
    // For `wallet/authorize/address/7`, the parameter `id` is the text `7`, not a number. The
    // table's type leaves out addresses that end in a number and adds this pattern instead,
    // because one entry has to serve all requests.
    loadComponent: async () =>
      (await import('./wallet/dapp-requests/authorize-address-page')).WalletAuthorizeAddressPage,
  },
  'wallet/authorize/signature/:id': {
    canActivate: [openedByApp],
    // Going from one request to another changes only `id`. By default, the router then runs the
    // guard again but keeps the page's instance, so the page must follow the parameter and not
    // read it just once.
    loadComponent: async () =>
      (await import('./wallet/dapp-requests/authorize-signature-page')).WalletAuthorizeSignaturePage,
  },
  // The Me tab
  'wallet/mime': {
    title: $localize`:@@tabs.me:Me`,
    loadComponent: async () => (await import('./wallet/me/mime-page')).MimePage,
  },
  'wallet/mime/mime-language': {
    title: $localize`:@@me.languageTitle:language`,
    loadComponent: async () => (await import('./wallet/me/mime-language-page')).MimeLanguagePage,
  },
  'wallet/mime/address-book': {
    title: $localize`:@@addressBook.title:Address Book`,
    loadComponent: async () => (await import('./wallet/address-book/address-book-page')).AddressBookPage,
  },
  'wallet/mime/modify-address': {
    title: $localize`:@@addressBook.modifyTitle:Modify Address`,
    resolve: { address: ModifyAddressResolver },
    // The resolver supplies the entry under the key `address`, so the page can fill its form at
    // once.
    loadComponent: async () => (await import('./wallet/address-book/modify-address-page')).ModifyAddressPage,
  },
  'wallet/mime/select-address-type': {
    title: $localize`:@@addressBook.typeTitle:Select Address Type`,
    loadComponent: async () =>
      (await import('./wallet/address-book/select-address-type-page')).SelectAddressTypePage,
  },
  // Minting and redeeming
  staking: {
    loadComponent: async () => (await import('./payment/staking/staking-page')).StakingPage,
  },
  'staking/overview': {
    title: $localize`:@@orders.overview:Overview`,
    loadComponent: async () => (await import('./payment/staking/staking-overview-page')).StakingOverviewPage,
  },
  'staking/history': {
    title: $localize`:@@orders.history:History`,
    // Three addresses open this page class. They are separate routes, so by default the router
    // creates a new page when the user goes from one to another.
    loadComponent: async () => (await import('./payment/history/staking-history-page')).StakingHistoryPage,
  },
  mint: {
    loadComponent: async () => (await import('./payment/staking/mint-page')).MintPage,
  },
  'mint/transaction-detail': {
    title: $localize`:@@orders.detailTitle:Transaction Detail`,
    loadComponent: async () =>
      (await import('./payment/details/transaction-detail-page')).TransactionDetailPage,
  },
  'mint/history': {
    title: $localize`:@@orders.mintHistory:Mint History`,
    // No `tabIndex` is given here or for `staking/history`, so the page has to cope with its
    // absence from the data.
    loadComponent: async () => (await import('./payment/history/staking-history-page')).StakingHistoryPage,
  },
  redemption: {
    loadComponent: async () => (await import('./payment/staking/redemption-page')).RedemptionPage,
  },
  'redemption/history': {
    title: $localize`:@@orders.redemptionRoute:Redemption history`,
    data: { tabIndex: 1 },
    // The fixed data reaches the page the same way as a resolver's results do. Here `tabIndex` is
    // 1, which is how the page can tell this address from the two others that open it.
    loadComponent: async () => (await import('./payment/history/staking-history-page')).StakingHistoryPage,
  },
  // The market, and swaps
  swap: {
    loadComponent: async () => (await import('./payment/swap/swap-page')).SwapPage,
  },
  'swap/initiate-swap': {
    title: $localize`:@@swap.limitedTitle:Swap RVLN`,
    loadComponent: async () => (await import('./payment/swap/swap-form-pages')).InitiateSwapPage,
  },
  'swap/internal-swap': {
    title: $localize`:@@swap.internalTitle:Internal Swap`,
    loadComponent: async () => (await import('./payment/swap/swap-form-pages')).InternalSwapPage,
  },
  'swap/rvln-swap': {
    title: $localize`:@@swap.marketTitle:RVLN Swap`,
    // The same page class as for `swap`, but with a title. A change to the page shows at both
    // addresses.
    loadComponent: async () => (await import('./payment/swap/swap-page')).SwapPage,
  },
  'swap/history': {
    title: $localize`:@@swap.history:Swap History`,
    loadComponent: async () => (await import('./payment/history/swap-history-page')).SwapHistoryPage,
  },
  // The referral programme
  'invite/my-invite-code': {
    title: $localize`:@@invite.myCode:My Invite Code`,
    loadComponent: async () => (await import('./payment/invite/my-invite-code-page')).MyInviteCodePage,
  },
  invite: {
    title: $localize`:@@invite.title:Invite`,
    // This entry stands between longer addresses that begin with it. `invite/invite-rule` still
    // reaches its own route, because this one matches only if no segment is left over.
    loadComponent: async () => (await import('./payment/invite/invite-page')).InvitePage,
  },
  'invite/invite-rule': {
    title: $localize`:@@invite.ruleRoute:Invite Rule`,
    loadComponent: async () => (await import('./payment/invite/invite-rule-page')).InviteRuleCodePage,
  },
  'invite/end-note': {
    title: $localize`:@@invite.endNote:End Note`,
    loadComponent: async () => (await import('./payment/invite/end-note-page')).EndNotePage,
  },
  history: {
    loadComponent: async () => (await import('./payment/rewards/history-page')).HistoryPage,
  },
  'history/invite': {
    title: $localize`:@@invite.title:Invite`,
    // The title shares its message ID with the `invite` route, so a new wording has to be made in
    // both places.
    loadComponent: async () => (await import('./payment/rewards/invite-reward-page')).InviteRewardPage,
  },
  'history/withdraw': {
    title: $localize`:@@invite.withdraw:Withdraw`,
    loadComponent: async () => (await import('./payment/rewards/withdraw-history-page')).WithdrawHistoryPage,
  },
  'history/submitted': {
    title: $localize`:@@invite.submittedRoute:Submitted`,
    loadComponent: async () => (await import('./payment/rewards/submitted-page')).SubmittedPage,
  },
  'history/detail': {
    title: $localize`:@@invite.detailRoute:Detail`,
    loadComponent: async () => (await import('./payment/rewards/history-detail-page')).HistoryDetailPage,
  },
  // The mint promotion
  recharge: {
    title: $localize`:@@recharge.title:Recharge`,
    loadComponent: async () => (await import('./payment/recharge/recharge-page')).RechargePage,
  },
  'recharge/recharge-rule': {
    title: $localize`:@@recharge.ruleRoute:Recharge Rule`,
    // The class name must be spelled exactly as the module exports it. The compiler checks this,
    // since the import's path is a fixed text.
    loadComponent: async () => (await import('./payment/recharge/recharge-rule-page')).RechargRulePage,
  },
};

/**
 * The empty path consumes no segment, so the children are matched against the whole address. An
 * entry such as `mint` becomes an object with `path: 'mint'` and the members of its route.
 * `Object.entries` keeps the table's order for these keys. The `**` entry must stay last: it
 * matches everything, and the router takes the first match, so pages listed after it could not be
 * reached. Its redirect happens before the guards run, so they see the sign-in address and not the
 * unknown one.
 */
export const routes: Routes = [
  {
    path: '',
    canActivateChild: [beginAtSignIn],
    // An unknown address leads to the sign-in page, whose guard decides which page opens.
    children: [
      ...Object.entries(pages).map(([path, route]) => ({ path, ...route })),
      { path: '**', redirectTo: 'wallet/wallet-sign-in' satisfies PageAddress },
    ],
  },
];
