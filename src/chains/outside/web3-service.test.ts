/*
 * Checks the signing and address functions against fixed expected values, running the real
 * cryptography with no mocks. Transactions and messages are compared as whole signed texts, so a
 * changed byte in the encoding, the hash or the signature fails a test. Bad keys must fail with
 * one fixed message. The last test covers the digest that Tron transfers are signed with.
 */
import { bytesToHex } from '@noble/hashes/utils.js';
import { expect, test } from 'vitest';
import { digestOf } from './tron-transactions';
import { getAddressByPrivateKey, isAddress, signMessage, signTransaction } from './web3-service';

// One case for each branch of signTransaction: a gasPrice makes a legacy transaction, the two fee
// fields the newer type, whose text starts with 02. In the first, v is 0x25, which is 37 = 1 * 2 +
// 35 for chain id 1. The keys come without and with "0x", and both forms must work.
test.each([
  [
    'EIP-155',
    {
      nonce: 9n,
      gasPrice: 20n * 10n ** 9n,
      gasLimit: 21_000n,
      to: '0x3535353535353535353535353535353535353535',
      value: 10n ** 18n,
      data: '',
      chainId: 1n,
    },
    '46'.repeat(32),
    '0xf86c098504a817c800825208943535353535353535353535353535353535353535880de0b6b3a76400008025a028ef61340bd939bc2195fe537567866003e1a15d3c71ff63e1590620aa636276a067cbe9d8997f761aecb703304b3800ccf555c9f3dc64214b297fb1966a3b6d83',
  ],
  [
    'EIP-1559',
    {
      nonce: 819n,
      maxPriorityFeePerGas: 75_853n,
      maxFeePerGas: 121_212n,
      gasLimit: 35_552n,
      to: '0x000000000000000000000000000000000000aaaa',
      value: 43_203_529n,
      data: '',
      chainId: 4n,
    },
    '0x8f2a55949038a9610f50fb23b5883af3b4ecb3c3bb792cbcefbd1542c692be63',
    '0x02f86e048203338301284d8301d97c828ae094000000000000000000000000000000000000aaaa8402933bc980c080a00f924cb68412c8f1cfd74d9b581c71eeaf94fff6abdde3e5b02ca6b2931dcf47a07dd1c50027c3e31f8b565e25ce68a5072110f61fce5eee81b195dd51273c2f83',
  ],
])('signs the transaction published with %s', (_, transaction, privateKey, signed) => {
  // Equality holds only because signBy gets false for extra randomness, so the same input gives
  // the same signature.
  expect(signTransaction(transaction, privateKey).rawTransaction).toBe(signed);
});

const privateKey = '0x4c0883a69102937d6231471b5dbb6204fe5129617082792ae468d01a3f362318';

// The signed bytes include the message's length, here 9. The final 1c is 28, or 27 plus a recovery
// bit of 1.
test('signs personal messages as EIP-191 says', () => {
  expect(getAddressByPrivateKey(privateKey)).toBe('0x2c7536E3605D9C16a7a3D7b1898e529396a65c23');
  expect(signMessage('Some data', privateKey)).toBe(
    '0xb91467e570a6466aa9e9876cbcd013baba02900b8979d43fe208a4a4f339f5fd6007e74cd82e037b800186422fc2da167c747ef045e5d18a5f5d4300f8e1a0291c',
  );
});

// The sixth address differs from the first only in the case of one letter, which breaks the
// checksum. The seventh is one digit short.
test.each([
  ['0x5aAeb6053F3E94C9b9A09f33669435E7Ef1BeAed', true],
  ['5aAeb6053F3E94C9b9A09f33669435E7Ef1BeAed', true],
  ['0xfB6916095ca1df60bB79Ce92cE3Ea74c37c5d359', true],
  ['0x52908400098527886E0F7030069857D2E4169EE7', true],
  ['0xde709f2102306220921060314715629080e2fb77', true],
  ['0x5AAeb6053F3E94C9b9A09f33669435E7Ef1BeAed', false],
  ['0x5aAeb6053F3E94C9b9A09f33669435E7Ef1BeAe', false],
  ['TJRabPrwbZy45sbavfcjinPJC18kjpRTv8', false],
  ['', false],
])('%s is an address: %s', (text, expected) => {
  expect(isAddress(text)).toBe(expected);
});

// 63 digits fail the length check, while 64 times "f" passes it and is refused for exceeding the
// curve's order. The anchored pattern rejects any text added to the message.
test.each(['', '0x', 'zz'.repeat(32), privateKey.slice(0, -1), '0'.repeat(64), 'f'.repeat(64)])(
  'refuses an invalid key without revealing any of it: "%s"',
  (key) => {
    for (const use of [getAddressByPrivateKey, (text: string) => signMessage('x', text)]) {
      expect(() => use(key)).toThrow(/^privateKey input error$/);
    }
  },
);

test('the error for a key of the wrong size names the right size', () => {
  expect(() => getAddressByPrivateKey(privateKey.slice(0, -2))).toThrow(
    expect.objectContaining({ bytes: 32 }) as Error,
  );
});

// 100 sun appears in the raw hex as 1864: the tag of field 3, then 0x64.
test("a Tron transfer's digest is its published id", () => {
  const transaction = {
    txID: '9f62a65d0616c749643c4e2620b7877efd0f04dd5b2b4cd14004570d39858d7e',
    raw_data: {
      contract: [
        {
          type: 'TransferContract',
          parameter: {
            value: {
              amount: 100,
              owner_address: '418840e6c55b9ada326d211d818c34a994aeced808',
              to_address: '41d3136787e667d1e055d2cd5db4b5f6c880563049',
            },
          },
        },
      ],
      ref_block_bytes: '0add',
      ref_block_hash: '6c2763abadf9ed29',
      expiration: 1581308685000,
      timestamp: 1581308626092,
    },
    raw_data_hex:
      '0a020add22086c2763abadf9ed2940c8d5deea822e5a65080112610a2d747970652e676f6f676c65617069732e636f6d2f70726f746f636f6c2e5472616e73666572436f6e747261637412300a15418840e6c55b9ada326d211d818c34a994aeced808121541d3136787e667d1e055d2cd5db4b5f6c880563049186470ac89dbea822e',
  } as const;
  // digestOf re-encodes raw_data and throws on any difference from raw_data_hex or txID.
  expect(bytesToHex(digestOf(transaction, transaction.raw_data))).toBe(transaction.txID);
});
