import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { getBitcoinAddress } from './bitcoin';
import { modules } from './wallet-modules';

/** The keys and the address of an account, in the form that the chain's family uses. Some have an empty address. */
export interface ChainAccount {
  readonly privkey: string;
  readonly pubkey: string;
  readonly address: string;
}

/**
 * The account m/44'/coin type'/0'/0/index of a BIP-39 seed. Bitcoin has a path of its own for each purpose (44, 49, 84,
 * 86), as in other wallets.
 */
export async function calcForDerivationPath(
  coinKey: string,
  seedHex: string,
  index = 0,
  purpose = 44,
): Promise<ChainAccount> {
  const [{ getCoin, btc, etc, rsk, tron }, HDKey] = await Promise.all([
    modules.getCoins(),
    modules.getBip32(),
  ]);
  const { derivationPath, network } = getCoin(coinKey);
  const path = btc.isBitcoin(coinKey) ? derivationPath.replace("44'", `${purpose}'`) : derivationPath;
  const child = HDKey.fromMasterSeed(hexToBytes(seedHex), network.bip32).derive(`${path}/${index}`);
  const privateKey = child.privateKey!;
  const publicKey = child.publicKey!;
  const privkey = bytesToHex(privateKey);
  const pubkey = bytesToHex(publicKey);

  if (etc.isEthereum(coinKey) || rsk.isRsk(coinKey) || tron.isTron(coinKey)) {
    const ethereum = await modules.getEthereumUtil();
    const hash = ethereum.publicToAddress(ethereum.importPublic(publicKey));
    if (tron.isTron(coinKey)) return { privkey, pubkey, address: ethereum.toTronAddress(hash) };
    const plain = ethereum.bufferToHex(hash);
    const address = rsk.isRsk(coinKey)
      ? ethereum.toRskChecksumAddress(plain, coinKey === 'R-BTC - RSK' ? 30 : 31)
      : ethereum.toChecksumAddress(plain);
    return { privkey: '0x' + privkey, pubkey: '0x' + pubkey, address };
  }
  const { WIF } = await modules.getBitcoinLib();
  // For coins outside the families of `coin-table.ts`, the wallet makes only keys.
  const address = btc.isBitcoin(coinKey) ? await getBitcoinAddress(publicKey, coinKey, purpose) : '';
  return { privkey: WIF(network).encode(privateKey), pubkey, address };
}
