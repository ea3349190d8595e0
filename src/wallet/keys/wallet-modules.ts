import { loadOnce, once } from '#toolkit/call-once';

/**
 * The code that makes phrases, keys and addresses. Each part is loaded at the latest when it is first needed, so that
 * the app starts without it.
 */
export const modules = {
  getBitcoinLib: loadOnce(() => import('@scure/btc-signer')),
  getSecp256k1: loadOnce(async () => (await import('@noble/curves/secp256k1.js')).secp256k1),
  getBip39: loadOnce(async () => {
    const [{ wordlists }, { bip39 }] = await Promise.all([import('./word-lists'), import('./bip39')]);
    return { wordlists, bip39 };
  }),
  getBip32: loadOnce(async () => (await import('@scure/bip32')).HDKey),
  getCoins: loadOnce(() => import('./coin-table')),
  getEthereumUtil: loadOnce(() => import('./ethereum-addresses')),
};

/** With `preload`, loads all parts in the browser's idle periods, if it reports them. Only the first call counts. */
export const setup = once(async ({ preload = false } = {}): Promise<void> => {
  if (!preload || !('requestIdleCallback' in globalThis)) return;
  for (const load of Object.values(modules)) {
    await new Promise((idle) => requestIdleCallback(idle));
    await load();
  }
});
