/*
 * Opens pages of the app by address, with parameters that suit the wallet in use. The addresses
 * come from the source text of the route table and the wallet from the browser's database; for
 * each address, the wallet is turned into a query and handed to the app's own navigation. That
 * navigation is reached through a global handle, so steering has to be allowed before the app
 * loads.
 */
import { createHash } from 'node:crypto';
import { readFile } from 'node:fs/promises';
import { expect, type Page } from '@playwright/test';
import type { IDBPDatabase } from 'idb';
import { inDatabase } from './stored-values';

type Query = Readonly<Record<string, unknown>>;

/** Examples of parameters for pages that need some. The opened wallet must be on Ravelin. */
function queriesOf({ chain, address, addressKey }: OpenedWallet): Record<string, Query> {
  // Shared by the pages that show one asset of the wallet, so they agree on its chain, address and
  // decimals.
  const asset = { chain, symbol: 'RVLN', assetType: 'RVLN', decimals: 8, address, addressKey };
  const newWallet = { chain: 'Ethereum', symbol: 'ETH', walletName: 'ETH-9', backUrl: 'wallet/tabs' };
  // Gives 24 words: each repeat ends with a space, so splitting at spaces later leaves no empty
  // entry. The last word differs because it carries the checksum of the phrase.
  const words = 'abandon '.repeat(23) + 'art';
  // The operator gives an entity of this name to everybody who asks for their property.
  const mark = createHash('sha256').update(address).digest('hex').slice(0, 12);
  const property = { chain, entityId: `m_ravelinarts_finch${mark}` };
  // The amount counts the smallest units: with 8 decimals, 123456712345678 stands for
  // 1234567.12345678, which fills both sides of the decimal point. The page receives this record
  // as JSON text.
  const payment = {
    transaction: {
      type: 'RVLN-RAVELIN-AST-02',
      senderId: address,
      fee: '20536',
      asset: { transferAsset: { assetType: 'RVLN', amount: '123456712345678' } },
    },
    senderId: address,
    recipientId: address,
    signature: 'a1b2c3d4'.repeat(16),
    timestamp: 1_700_000_000_000,
    decimals: 8,
  };
  return {
    'wallet/wallet-sign-in': { onlyPwd: true }, // otherwise, it opens only if the lock is on
    'wallet/home-import-wallet': { ...newWallet, type: 'mnemonic' },
    'wallet/home-create-wallet': newWallet,
    'wallet/home-one-step-create-wallet': { ...newWallet, notMainWalletKey: 'ethereum-notMain' },
    'wallet/mnemonic/manage': { chain, walletAddress: address, addressKey },
    'wallet/mnemonic/set-transaction-password': asset,
    'wallet/mnemonic/mnemonic-backup-tips': { skipBackup: true },
    'wallet/mnemonic/mnemonics-backup': { mnemonicString: words },
    'wallet/mnemonic/mnemonic-confirm-backup': { mnemonicArr: words.split(' ') },
    'wallet/mnemonic/export-private-key': { importPhrase: `0x${'0123456789abcdef'.repeat(4)}` },
    'wallet/mnemonic/address-password-backup': { mnemonicString: 'a free secret' },
    'wallet/home-receive': asset,
    'wallet/home-add-token': { chain, addressKey, walletName: 'RVLN', chainSymbol: 'RVLN' },
    'wallet/home-token-info': asset,
    'wallet/mnemonic/home-select-token': asset,
    'wallet/mnemonic/home-token-details': asset,
    'wallet/mnemonic/home-entity-list': {
      ...property,
      pic: '/assets/images/icon_mnemonic.svg',
      quantity: 3,
      dpName: 'Finch',
      address,
    },
    'wallet/mnemonic/home-entity-details': property,
    'wallet/mnemonic/home-token-transaction-details': {
      trsStringify: JSON.stringify(payment),
      status: 3,
      userAddress: address,
      chain,
    },
  };
}

export interface OpenedWallet {
  readonly chain: string;
  readonly address: string;
  readonly addressKey: string;
}

interface DevHandles {
  readonly d: { readonly nav: { routeTo(path: string, query?: Query): Promise<boolean> } };
}

/** Lets the test control the app's navigation. Call this before the app starts. */
export async function allowSteering(page: Page): Promise<void> {
  // An init script runs in each new document before the page's own scripts, so a document that is
  // already loaded stays unchanged.
  await page.addInitScript(() => Object.defineProperty(navigator, 'storybook', { value: true }));
}

/** Every address of the route table. */
export async function pageAddresses(): Promise<string[]> {
  const table = await readFile('src/pages/routes.ts', 'utf8');
  // Matches only keys indented by exactly two spaces whose line ends in an opening brace, so
  // properties nested inside a route are skipped. The quotes are optional.
  return [...table.matchAll(/^  '?([\w/:-]+)'?: {$/gm)].map(([, address]) => address!);
}

/** Opens a page over the current one, and waits for its lists. */
export async function openPage(page: Page, address: string, wallet: OpenedWallet): Promise<boolean> {
  // An address without an example opens with an empty query.
  const query = queriesOf(wallet)[address] ?? {};
  const isOpen = await page.evaluate(
    ([address, query]) => (globalThis as unknown as DevHandles).d.nav.routeTo(address, query),
    [address, query] as const,
  );
  // Counts visible spinners only, since pages that stay underneath may keep hidden ones.
  await expect(page.locator('[role=status] vo-spinner').filter({ visible: true })).toHaveCount(0);
  await page.waitForTimeout(300); // some content loads only after the page has slid in
  return isOpen;
}

export function readWallet(page: Page, chain: string): Promise<OpenedWallet> {
  const read = async (database: IDBPDatabase, chain: string) => {
    const wallets = (await database.getAll('chainWallet')) as OpenedWallet[];
    // Takes the first wallet on the chain. If there is none, the destructuring throws.
    const { address, addressKey } = wallets.find((wallet) => wallet.chain === chain)!;
    return { chain, address, addressKey };
  };
  return inDatabase(page, 'wallet-idb', read, chain);
}
