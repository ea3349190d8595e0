/*
 * Compares derived accounts, extended keys, the coin table and RSK checksums with fixed values.
 * The expected texts are constants and not computed here, so a change in a derivation path, a
 * network entry or an address format shows up as a failure. Such a change would lead users'
 * phrases to other addresses.
 */
import { hexToBytes } from '@noble/hashes/utils.js';
import { describe, expect, it } from 'vitest';
import { getBitcoinAddressFromPrivateKey } from './bitcoin';
import { coins, getCoin } from './coin-table';
import { MnemonicService } from './mnemonic-service';
import { modules } from './wallet-modules';

/**
 * Eleven times the first word and then "about", whose bits hold the checksum: a valid phrase of 12
 * words.
 */
const phrase = 'abandon '.repeat(11) + 'about';
const service = new MnemonicService();

describe('accounts of a phrase', () => {
  // The addresses that BIP-49, 84 and 86 publish for this phrase, or that other wallets make from it.
  it.each([
    ['ETH - Ethereum', 44, '0x9858EfFD232B4033E47d90003D41EC34EcaEda94'],
    ['BSC - Binance Smart Chain', 44, '0x9858EfFD232B4033E47d90003D41EC34EcaEda94'],
    ['TRX - Tron', 44, 'TUEZSdKsoDHQMeZwihtdoBiN46zxhGWYdH'],
    ['BTC - Bitcoin', 44, '1LqBGSKuX5yYUonjxT5qGfpUsXKYYWeabA'],
    ['BTC - Bitcoin', 49, '37VucYSaXLCAsxYyAPfbSi9eh4iEcbShgf'],
    ['BTC - Bitcoin', 84, 'bc1qcr8te4kr609gcawutmrza0j4xv80jy8z306fyu'],
    ['BTC - Bitcoin', 86, 'bc1p5cyxnuxmeuwuvkwfem96lqzszd02n6xdcjrs20cac6yqjjwudpxqkedrcr'],
    ['BTC - Bitcoin Testnet', 49, '2Mww8dCYPUpKHofjgcXcBCEGmniw9CoaiD2'],
  ])('%s for purpose %i', async (coinKey, purpose, address) => {
    // Index 0 is the first account of the purpose.
    const account = await service.recoveryChainAccountByMnemonic(phrase, coinKey, 0, purpose);
    expect(account.address).toBe(address);
    if (coinKey.startsWith('BTC')) {
      // Goes the other way for Bitcoin: the exported private key alone must lead back to the same
      // address, if the purpose is given again.
      expect(await getBitcoinAddressFromPrivateKey(account.privkey, coinKey, purpose)).toEqual({ address });
    }
  });
});

it('derives extended keys as BIP-32 publishes them', async () => {
  const HDKey = await modules.getBip32();
  // Test vectors 1 and 3. Vector 3 has a key that begins with zeros.
  const vectors = [
    [
      '000102030405060708090a0b0c0d0e0f',
      "m/0'/1/2'/2/1000000000",
      'xprvA41z7zogVVwxVSgdKUHDy1SKmdb533PjDz7J6N6mV6uS3ze1ai8FHa8kmHScGpWmj4WggLyQjgPie1rFSruoUihUZREPSL39UNdE3BBDu76',
    ],
    [
      '4b381541583be4423346c643850da4b320e46a87ae3d2a4e6da11eba819cd4acba45d239319ac14f863b8d5ab5a0d0c64d2e8a1e7d1457df2e5a3c51c73235be',
      "m/0'",
      'xprv9uPDJpEQgRQfDcW7BkF7eTya6RPxXeJCqCJGHuCJ4GiRVLzkTXBAJMu2qaMWPrS7AANYqdq6vcBcBUdJCVVFceUvJFjaPdGZ2y9WACViL4L',
    ],
  ];
  // Each path is derived from the master key in one call. An apostrophe marks a hardened step. The
  // index 1000000000 is still below 2^31, where hardened numbers begin.
  for (const [seed, path, key] of vectors) {
    expect(HDKey.fromMasterSeed(hexToBytes(seed)).derive(path).privateExtendedKey).toBe(key);
  }
});

describe('coins', () => {
  it('finds a coin only by its exact key', async () => {
    // Every plain object inherits `toString` and `__proto__`, so a lookup that does not ask for
    // own keys would find something for them. The other two keys show that neither case nor a part
    // of the name is forgiven.
    for (const key of ['eth - ethereum', 'toString', '__proto__', 'ETH']) {
      expect(() => getCoin(key)).toThrow(`coin: ${key} is not define.`);
    }
    // Adding or removing a coin must change this number too, so an entry can't vanish unnoticed.
    expect(Object.keys(coins)).toHaveLength(203);
    // Compares the coins themselves and not their count, so a failure shows which ones lack a
    // network.
    expect(Object.values(coins).filter((coin) => !coin.network)).toEqual([]);
  });

  it('writes the checksum of RSK addresses with the chain number', async () => {
    // From EIP-1191.
    const { toRskChecksumAddress } = await modules.getEthereumUtil();
    const address = '0x27b1fdb04752bbc536007a920d24acb045561c26';
    // Only the case of the letters carries the checksum. The chain number enters it, so 30 and 31
    // give different spellings of one address.
    expect(toRskChecksumAddress(address, 30)).toBe('0x27b1FdB04752BBc536007A920D24ACB045561c26');
    expect(toRskChecksumAddress(address, 31)).toBe('0x27B1FdB04752BbC536007a920D24acB045561C26');
    // Four hex digits instead of 40 are refused, not padded.
    expect(() => toRskChecksumAddress('0x27b1', 30)).toThrow(
      'Given address is not a valid RSK address: 0x27b1',
    );
  });
});
