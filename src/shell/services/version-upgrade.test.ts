import '@angular/compiler';
import { expect, test } from 'vitest';
import { testVersionKey } from '#shell/services/testing/version-key';
import { signVersion } from './version-signature';
import { isNewer, trustedPart, type LatestVersionInfo } from './version-upgrade';

test.each([
  ['1.5.3', '1.5.2', true],
  ['1.5.1', '1.5.2', false],
  ['v1.5.2', '1.5.2', false],
  ['2.0.0', '1.100.0', true],
  ['1.10', '1.9.9', true],
  ['1.5.2.1', '1.5.2', true],
  ['soon', '0.0.1', false],
])('%s after %s: %s', (version, than, newer) => expect(isNewer(version, than)).toBe(newer));

const links = {
  fileUrl: 'https://cdn.example/2.apk',
  officialUrl: 'https://shop.example',
  tesselUrl: 'tessel:2',
};
const file = { version: '2', force: true, ...links, sha256: 'ab'.repeat(32) };
const signed = signVersion(file, testVersionKey);

test.each<[name: string, info: LatestVersionInfo, trusted: Partial<LatestVersionInfo>, key?: string]>([
  ['signed, with its fields in another order', { signature: signed.signature, ...file }, links],
  [
    'signed without a digest',
    signVersion({ ...file, sha256: undefined }, testVersionKey),
    { ...links, fileUrl: undefined },
  ],
  ['not signed', file, {}],
  ['changed since', { ...signed, fileUrl: 'https://elsewhere.example/2.apk' }, {}],
  ['signed by somebody else', signVersion(file, new Uint8Array(32).fill(7)), {}],
  ['with nonsense for a signature', { ...file, signature: 'x' }, {}],
  ['of a build without a key', signed, {}, ''],
  [
    'not signed, of an own host',
    { ...file, officialUrl: 'http://localhost:4600/new' },
    { officialUrl: 'http://localhost:4600/new' },
  ],
  ['not signed, of nearly an own host', { ...file, officialUrl: 'http://localhost:4600@shop.example' }, {}],
])('a version file that is %s', async (_name, info, trusted, key) => {
  const { fileUrl, officialUrl, tesselUrl, version, force } = await trustedPart(info, key);
  expect({ fileUrl, officialUrl, tesselUrl }).toEqual({
    fileUrl: undefined,
    officialUrl: undefined,
    tesselUrl: undefined,
    ...trusted,
  });
  expect([version, force]).toEqual(['2', true]);
});
