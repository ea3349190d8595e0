/*
 * Checks that keys and addresses survive the way through their text forms, and that the three ways
 * to derive a second key stay apart. Expected second keys come straight from the account
 * functions, which shows that each method of the utility is bound to the right form.
 */
import { bytesToHex as hex } from '@noble/hashes/utils.js';
import { base64 } from '@scure/base';
import { expect, it } from 'vitest';
import { createSecondKeypair } from '#chain-core/model/accounts/account-keys';
import { CaltrisSignUtil } from './caltris-sign-util';

const util = new CaltrisSignUtil('b');

it('restores a key pair and its address from their texts', async () => {
  const keypair = await util.createKeypair('main secret');
  const restored = util.createKeypairBySecretKeyString(hex(keypair.secretKey));
  expect(restored).toEqual(keypair);
  expect(await util.getPublicKeyFromSecret('main secret')).toBe(hex(keypair.publicKey));
  const address = await util.getAddressFromPublicKeyString(hex(keypair.publicKey));
  expect(address).toBe(await util.getAddressFromSecret('main secret'));
  expect(await util.isAddress(address)).toBe(true);
  // The prefix is part of the check, so an address of a "b" chain is not valid on a "c" chain.
  expect(await new CaltrisSignUtil('c').isAddress(address)).toBe(false);
  const second = createSecondKeypair('joined', 'main', 'pay').publicKey;
  expect(await util.getSecondPublicKeyStringFromSecretAndSecondSecret('main', 'pay', 'base64')).toBe(
    base64.encode(second),
  );
});

it.each([
  ['checkSecondSecret', 'joined'],
  ['checkSecondSecretV2', 'v2'],
  ['checkSecondSecretDeprecated', 'digest'],
] as const)('%s accepts only the %s form', async (check, form) => {
  const publicKey = hex(createSecondKeypair(form, 'main', 'pay').publicKey);
  expect(await util[check]('main', 'pay', publicKey)).toBe(true);
  // The comparison is exact: the same key in upper-case hex is refused.
  expect(await util[check]('main', 'pay', publicKey.toUpperCase())).toBe(false);
  const others = (['joined', 'v2', 'digest'] as const).filter((other) => other !== form);
  // The same two secrets give another key in each form, so a check bound to the wrong form would
  // fail here.
  for (const other of others) {
    expect(await util[check]('main', 'pay', hex(createSecondKeypair(other, 'main', 'pay').publicKey))).toBe(
      false,
    );
  }
});
