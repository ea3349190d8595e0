/*
 * Runs Bitcoin transfers from end to end without a network: it derives a sender from a fixed
 * phrase, invents a transaction that pays it, and lets the code under test choose, prove and sign.
 * The signed hex is then parsed again, so that the checks rest on the real transaction and not
 * only on the returned fields. The later tests cover the form of addresses and the coins for which
 * none are made.
 */
import { Transaction } from '@scure/btc-signer';
import { describe, expect, it, vi } from 'vitest';
import {
  createBitcoinPsbt,
  getBitcoinAddress,
  getBitcoinAddressByPurpose,
  getBitcoinAddressType,
} from './bitcoin';
import { MnemonicService } from './mnemonic-service';

const coinName = 'BTC - Bitcoin';
const recipientId = 'bc1qar0srrr7xfkvy5l643lydnw9re59gtzzwf5mdq';
const service = new MnemonicService();

async function sender(purpose: number) {
  const phrase = 'abandon '.repeat(11) + 'about';
  const { address, privkey } = await service.recoveryChainAccountByMnemonic(phrase, coinName, 0, purpose);
  /** A transaction that paid 60,000 satoshi to the sender. */
  const paid = new Transaction({ allowUnknownOutputs: true });
  // The output spent here is made up. Only the id of the paying transaction and its output 0
  // matter to the tests.
  paid.addInput({ txid: '11'.repeat(32), index: 0, finalScriptSig: new Uint8Array() });
  paid.addOutputAddress(address, 60_000n);
  const output = { txid: paid.id, vout: 0, value: '60000', txHex: paid.hex };
  const transfer = {
    coinName,
    privateKey: privkey,
    senderId: address,
    recipientId,
    amount: '25000',
    feeRate: '7',
  };
  return { transfer, output };
}

describe('Bitcoin transfers', () => {
  it.each([44, 49, 84, 86])(
    'pays from an address of purpose %i, and returns the change to it',
    async (purpose) => {
      const { transfer, output } = await sender(purpose);
      const { fee, txHex } = await createBitcoinPsbt({ ...transfer, utxos: [output] });
      const signed = Transaction.fromRaw(Buffer.from(txHex, 'hex'));
      // Outputs are sorted by the BIP-69 rule, so payment and change may come in either order. The
      // checks below therefore look for each pair anywhere in the list.
      const outputs = [0, 1].map((i) => [signed.getOutputAddress(i), signed.getOutput(i).amount]);
      expect(outputs).toContainEqual([recipientId, 25_000n]);
      expect(outputs).toContainEqual([transfer.senderId, 60_000n - 25_000n - BigInt(fee)]);
      // With 0 digits, the rate may differ from 7 by less than 0.5. The fee is set before signing,
      // from an estimated size, which need not match the final one exactly.
      expect(Number(fee) / signed.vsize).toBeCloseTo(7, 0);
    },
  );

  it('asks for the transactions that prove the values of outputs, and refuses to sign without them', async () => {
    const { transfer, output } = await sender(84);
    // An empty text counts as missing, so the code falls back to the reader.
    const utxos = [{ ...output, txHex: '' }];
    const read = vi.fn(async () => output.txHex);
    await createBitcoinPsbt({ ...transfer, utxos, readTransaction: read });
    expect(read).toHaveBeenCalledWith(output.txid);
    // The reader now finds nothing. Once a reader is given, even a segregated-witness output like
    // this one is refused without its transaction.
    read.mockResolvedValue('');
    const unproved = createBitcoinPsbt({ ...transfer, utxos, readTransaction: read });
    await expect(unproved).rejects.toThrow('is needed to prove its output');
  });

  it('never signs away more than the transfer and its fee', async () => {
    // Purpose 44 matters for the first row: a legacy output needs its transaction even if no
    // reader is given.
    const { transfer, output } = await sender(44);
    // Each row spoils one field of a transfer that would otherwise succeed. 545 is one below the
    // smallest payment, and 59999 leaves 1 satoshi of the 60000 for the fee. In the second row the
    // value still matches, so the refusal comes from the signing library, which compares the ids.
    const refused: [what: string, changed: object, message: string][] = [
      ['a value without proof', { utxos: [{ ...output, txHex: '' }] }, 'is needed to prove its output'],
      ['the proof of another output', { utxos: [{ ...output, txid: '22'.repeat(32) }] }, 'wrong txid'],
      [
        'an understated value',
        { utxos: [{ ...output, value: '30000' }] },
        'an output of 60000, not of 30000',
      ],
      ['no fee rate', { feeRate: '0' }, 'fee rate 0 is below 1'],
      ['dust', { amount: '545' }, 'the least that nodes pass on'],
      ['a false fee rate', { feeRate: '5000' }, 'fee rate 5000 is above 1000'],
      ['a foreign key', { senderId: recipientId }, 'does not belong to'],
      ['more than there is', { amount: '59999' }, 'do not cover'],
    ];
    for (const [, changed, message] of refused) {
      await expect(createBitcoinPsbt({ ...transfer, utxos: [output], ...changed })).rejects.toThrow(message);
    }
  });
});

it('tells the type of an address by its form', async () => {
  // The third address has 35 characters and counts as nested. The fourth, a nested address of the
  // main net, has 34 and is reported as legacy.
  expect(
    ['bc1qar0', 'tb1pxyz', '2Mww8dCYPUpKHofjgcXcBCEGmniw9CoaiD2', '37VucYSaXLCAsxYyAPfbSi9eh4iEcbShgf'].map(
      getBitcoinAddressType,
    ),
  ).toEqual(['Native Segwit P2WPKH', 'Taproot P2TR', 'Nested Segwit P2SH_P2PKH', 'Legacy P2PKH']);
  // A compressed key of 33 bytes: the prefix 2, then the x coordinate 1.
  const key = Uint8Array.of(2, ...new Uint8Array(31), 1);
  // Purpose 44 is turned away at once, while 0 and 85 have no entry among the payments.
  expect(
    await Promise.all([44, 0, 85].map((purpose) => getBitcoinAddressByPurpose(key, coinName, purpose))),
  ).toEqual(['', '', '']);
});

it.each([
  ['BTC - Bitcoin', 44, '1'],
  ['LTC - Litecoin', 84, 'ltc1q'],
  ['DOGE - Dogecoin', 44, 'D'],
  ['DOGE - Dogecoin', 49, ''],
  ['BCH - Bitcoin Cash', 84, ''],
  ['ZEC - Zcash', 44, ''],
  ['ETH - Ethereum', 44, ''],
])(
  'makes addresses only for coins that write them as Bitcoin does: %s, purpose %i',
  async (coin, purpose, start) => {
    const key = Uint8Array.of(2, ...new Uint8Array(31), 1);
    const address = await getBitcoinAddress(key, coin, purpose);
    // Every text starts with the empty text, so the second value is needed to tell a missing
    // address from a real one.
    expect([address.startsWith(start), address === '']).toEqual([true, start === '']);
  },
);
