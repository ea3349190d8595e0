/*
 * Checks the crypto service against Node's cipher and against its own inverse operations: counter
 * handling, the cache of imported keys, the stored text form and password hashes. The tests share
 * one service, so its cache lives on between them. A new service is made where a result must not
 * depend on that cache.
 */
import { createCipheriv, createHash } from 'node:crypto';
import { expect, it } from 'vitest';
import { CryptoService } from './crypto-service';
import { randomBytes } from './digests';

const service = new CryptoService();

it('counts up all 16 bytes of the counter, and wraps round at the end', async () => {
  const [material, content] = [randomBytes(7), randomBytes(100)];
  // The highest counter block there is. 100 bytes take 7 blocks of 16, so the second block already
  // needs the carry through all 128 bits to zero. A shorter counter length in the service would
  // give other bytes than Node from there on.
  const counter = new Uint8Array(16).fill(255);
  const { encrypt } = await service.encryptBinary(material, content, counter);
  const key = createHash('sha256').update(material).digest();
  expect(encrypt).toEqual(new Uint8Array(createCipheriv('aes-256-ctr', key, counter).update(content)));
  expect((await service.decryptBinary(material, encrypt, counter)).content).toEqual(content);
});

it('uses the right key and a fresh counter for each call, even if calls overlap', async () => {
  const content = randomBytes(20);
  // The keys are the bytes 0, 1, 2, 0, 1, 2 in six separate arrays, so equal content is also
  // cached separately.
  const materials = Array.from({ length: 6 }, (_, i) => Uint8Array.of(i % 3));
  const encrypted = await Promise.all(materials.map((material) => service.encryptBinary(material, content)));
  expect(new Set(encrypted.map(({ counter }) => counter.join())).size).toBe(6);
  // Each text is decrypted by a new service, which has no imported key yet.
  const decrypted = encrypted.map(({ encrypt, counter }, i) =>
    new CryptoService().decryptBinary(materials[i], encrypt, counter),
  );
  expect((await Promise.all(decrypted)).map((result) => result.content)).toEqual(
    materials.map(() => content),
  );
});

it('uses the new content of a reused key buffer', async () => {
  const [material, content, counter] = [randomBytes(32), randomBytes(20), randomBytes(16)];
  await service.encryptBinary(material, content, counter);
  // The array object stays the same, so a lookup by identity alone would return the old key. The
  // service compares a digest of the content as well.
  material.set(randomBytes(32));
  const { encrypt } = await service.encryptBinary(material, content, counter);
  expect((await new CryptoService().decryptBinary(material, encrypt, counter)).content).toEqual(content);
});

it('decrypts texts that earlier releases encrypted', async () => {
  const stored = 'LXSiy0Onx2nw7sKCLP0tTF45O/c9DS4WOWm/LgACrPRz49te41Zx2JqZCNyppfpO';
  // A default TextDecoder would drop the leading byte order mark.
  const text = '\ufeffsecret 秘密';
  expect(await service.decrypt('pass word', stored)).toBe(text);
  // The cipher has no tag, so a wrong password yields garbled text, not an error.
  expect(await service.decrypt('Pass word', stored)).not.toBe(text);
  expect(await service.encrypt('pass word', text)).not.toBe(stored);
  const long = text.repeat(20_000);
  expect(await service.decrypt('pass word', await service.encrypt('pass word', long))).toBe(long);
  await expect(service.decrypt('pass word', 'not Base64!')).rejects.toThrow();
  // Four Base64 characters give 3 bytes, too few for the salt and counter of 16 bytes each.
  await expect(service.decrypt('pass word', 'AAAA')).rejects.toThrow('32 bytes at least, not 3');
});

it('verifies a password by its own salt', async () => {
  const hashes = await Promise.all([service.hashPassword('Passw0rd'), service.hashPassword('Passw0rd')]);
  expect(hashes[0].hash).not.toEqual(hashes[1].hash);
  const checks = ['Passw0rd', 'passw0rd', ''].map((typed) => service.verifyPassword(typed, hashes[0]));
  expect(await Promise.all(checks)).toEqual([true, false, false]);
});
