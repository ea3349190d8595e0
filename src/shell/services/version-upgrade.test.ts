import '@angular/compiler';
import { expect, test, vi } from 'vitest';
import { testVersionKey } from '#shell/services/testing/version-key';
import { signVersion } from './version-signature';
import { isNewer, wayTo, type LatestVersionInfo } from './version-upgrade';

test.each([
  ['1.5.3', '1.5.2', true],
  ['1.5.1', '1.5.2', false],
  ['v1.5.2', '1.5.2', false],
  ['2.0.0', '1.100.0', true],
  ['1.10', '1.9.9', true],
  ['1.5.2.1', '1.5.2', true],
  ['soon', '0.0.1', false],
])('%s after %s: %s', (version, than, newer) => expect(isNewer(version, than)).toBe(newer));

const file = {
  version: '2',
  fileUrl: 'https://cdn.example/2.apk',
  officialUrl: 'https://shop.example',
  tesselUrl: 'tessel:2',
  sha256: 'ab'.repeat(32),
};
const packageOnly = { ...file, officialUrl: undefined };
const sign = (info: LatestVersionInfo) => signVersion(info, testVersionKey);
const signed = sign(file);
vi.stubGlobal('BUILD_KIND', 'production');
vi.resetModules();
const { versionKey: releaseKey } = await import('#shell/framework/build-settings');

const webSite = { kind: 'page', url: 'http://localhost:4600' };
const official = { kind: 'page', url: file.officialUrl };

test.each<[name: string, info: LatestVersionInfo, way: object, on?: string, key?: string]>([
  ['signed, with its fields in another order', { signature: signed.signature, ...file }, official],
  ['signed, on the platform', signed, { kind: 'tessel', url: file.tesselUrl }, 'tessel'],
  [
    'signed, with only a package',
    sign(packageOnly),
    { kind: 'package', url: file.fileUrl, sha256: file.sha256 },
  ],
  ['for an iPhone, with only a package', sign(packageOnly), webSite, 'iPhone'],
  ['signed without a digest', sign({ ...packageOnly, sha256: undefined }), webSite],
  ['not signed', file, webSite],
  ['changed since', { ...signed, officialUrl: 'https://elsewhere.example' }, webSite],
  ['changed since, for another version', { ...signed, version: '3' }, webSite],
  ['changed since, for another app of the platform', { ...signed, tesselUrl: 'tessel:3' }, webSite, 'tessel'],
  ['changed since, for another package', { ...sign(packageOnly), sha256: 'cd'.repeat(32) }, webSite],
  ['signed by somebody else', signVersion(file, new Uint8Array(32).fill(7)), webSite],
  ['with a malformed signature', { ...file, signature: 'x' }, webSite],
  ['signed, but read by a build without a key', signed, webSite, 'Android', ''],
  ['signed for test builds, in a release', signed, webSite, 'Android', releaseKey],
  [
    'not signed, with an address of our own',
    { ...file, officialUrl: 'http://localhost:4600/new' },
    { kind: 'page', url: 'http://localhost:4600/new' },
  ],
  [
    'not signed, with an address that imitates ours',
    { ...file, officialUrl: 'http://localhost:4600@shop.example' },
    webSite,
  ],
])('a version file that is %s', async (_name, info, way, on = 'Android', key) => {
  const abilities = { isTessel: on === 'tessel', installsPackages: on === 'Android' };
  expect(await wayTo(info, abilities, key)).toEqual(way);
});
