/*
 * Compares the account helper of a chain with the key functions beneath it. `helperOf` passes just
 * the prefix and the generation, the two settings the helper reads, so no module store is needed.
 * Expected keys and addresses are made directly with `account-keys`, which leaves the choice of
 * form, prefix and encoding as the thing under test.
 */
import { bytesToHex as hex } from '@noble/hashes/utils.js';
import { expect, it } from 'vitest';
import { GENERATIONS, type GenerationName } from '../generation';
import { AccountBaseHelper } from './account-helpers';
import { createKeypair, createSecondKeypair, type SecondKeyForm } from './account-keys';
import { asymmetricHelper } from './asymmetric-helper';

const helperOf = (generation: GenerationName, initials = 'b') =>
  new AccountBaseHelper({ initials, generation: GENERATIONS[generation] });

it('refuses main secrets that nobody could type again', () => {
  // Taking the method off its object works because it does not use `this`.
  const { checkSecret } = helperOf('general');
  const spaces = 'Main Secret cannot contain spaces at the beginning or end';
  const special = 'Main Secret cannot contain Special Characters';
  // The check for outer spaces runs first, so 'a\n' gets that message although a newline is also
  // in the range of special characters. A no-break space counts as a space too.
  for (const [secret, message] of [
    [' a', spaces],
    ['a\u00a0', spaces],
    ['a\n', spaces],
    ['a\tb', special],
    ['a\u0001b', special],
  ]) {
    expect(() => checkSecret(secret)).toThrow(new SyntaxError(message));
  }
  expect(['a b', 'a\u001bb', '', '中文'].map(checkSecret)).toEqual([true, true, true, true]);
});

it('derives the pay key in the form of the generation', async () => {
  const forms: [GenerationName, first: SecondKeyForm, present: SecondKeyForm][] = [
    ['general', 'digest', 'v2'],
    ['dunmore', 'digest', 'v2'],
    ['homeChain', 'joined', 'joined'],
  ];
  for (const [generation, first, present] of forms) {
    const helper = helperOf(generation);
    // The `V2` functions use the present form and the others the first one. On the home chain both
    // are 'joined', so the two keys agree there.
    const publicKey = hex(createSecondKeypair(present, 'main', 'pay').publicKey);
    expect(await helper.createSecondSecretKeypair('main', 'pay')).toEqual(
      createSecondKeypair(first, 'main', 'pay'),
    );
    expect(await helper.getPublicKeyStringFromSecondSecretV2('main', 'pay')).toBe(publicKey);
    expect(await helper.checkSecondSecretV2('main', 'pay', publicKey)).toBe(true);
    // The key is compared as text, so upper-case hex does not match.
    expect(await helper.checkSecondSecretV2('main', 'pay', publicKey.toUpperCase())).toBe(false);
  }
});

it('writes and accepts the addresses of its own chain', async () => {
  const helper = helperOf('general', 'c');
  const address = await helper.getAddressFromSecret('somebody');
  expect(address).toBe(await helper.getAddressFromPublicKeyString(hex(createKeypair('somebody').publicKey)));
  expect([await helper.isAddress(address), await helperOf('general').isAddress(address)]).toEqual([
    true,
    false,
  ]);
});

it('gives keys and signatures as hex, or in base64', async () => {
  const { publicKey, secretKey } = createKeypair('main');
  const helper = helperOf('general');
  expect(await helper.getPublicKeyStringFromSecret('main')).toBe(hex(publicKey));
  const texts = [
    await helper.getPublicKeyStringFromSecret('main', 'base64'),
    asymmetricHelper.signToString(publicKey, secretKey, 'base64'),
  ];
  // Signing again gives the same bytes, since Ed25519 signatures are deterministic; that makes
  // this comparison possible.
  const bytes = [publicKey, asymmetricHelper.detachedSign(publicKey, secretKey)];
  expect(texts).toEqual(bytes.map((each) => Buffer.from(each).toString('base64')));
});
