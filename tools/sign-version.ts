/*
 * Makes a key pair for signing, or signs the file about a version in place. All checks on the
 * version, the package and its address come before the only write, so a refused file stays as it
 * was. The package's digest is added before the signature is made.
 */
import { ed25519 } from '@noble/curves/ed25519.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import { readFile, writeFile } from 'node:fs/promises';
import { signVersion } from '#shell/services/version-signature';
import type { LatestVersionInfo } from '#shell/services/version-upgrade';
import { version } from '../package.json';
import { reachableHosts } from './content-policy';

const USAGE = `npx tsx tools/sign-version.ts new-key SECRET-FILE
    makes a key; its public half belongs into src/shell/framework/build-settings.ts
npx tsx tools/sign-version.ts sign SECRET-FILE VERSION.json [PACKAGE]
    signs the file about this version, with the digest of the package that it offers`;

const [command, secretFile, versionFile, packageFile] = process.argv.slice(2);
if (command === 'new-key' && secretFile) {
  // The secret half is stored as hexadecimal text that only the file's owner may read (0o600).
  // Just the public half is printed.
  const { secretKey, publicKey } = ed25519.keygen();
  // "wx" never overwrites a key: installed apps wouldn't accept the new one.
  await writeFile(secretFile, bytesToHex(secretKey), { flag: 'wx', mode: 0o600 });
  console.log(bytesToHex(publicKey));
} else if (command === 'sign' && secretFile && versionFile) {
  // A line break at the end of the file, as editors add it, would make the decoding fail without
  // `trim`.
  const secretKey = hexToBytes((await readFile(secretFile, 'utf8')).trim());
  // The version in this file may begin with "v": v1.2.3 and 1.2.3 both match 1.2.3 in
  // package.json.
  const info = JSON.parse(await readFile(versionFile, 'utf8')) as LatestVersionInfo;
  // Installed apps compare this version with their own. A wrong one would be offered again and again, or never.
  if (info.version.replace('v', '') !== version) {
    throw new Error(`The file is about ${info.version}, but package.json has version ${version}`);
  }
  if (info.fileUrl && !packageFile) throw new Error('The file names a package: give it, too');
  if (packageFile && !info.fileUrl)
    throw new Error('The file does not say where the package lies: add fileUrl');
  // Compares only scheme, host and port, so the package may lie in any folder there.
  if (info.fileUrl && !reachableHosts().includes(new URL(info.fileUrl).origin)) {
    throw new Error(`No app could fetch the package: it must lie on one of ${reachableHosts().join(', ')}`);
  }
  // Without a package this is undefined, and spreading it below adds nothing. With one, the new
  // digest replaces an older one in the file.
  const digest = packageFile && { sha256: bytesToHex(sha256(await readFile(packageFile))) };
  await writeFile(
    versionFile,
    `${JSON.stringify(signVersion({ ...info, ...digest }, secretKey), null, 2)}\n`,
  );
} else {
  console.error(USAGE);
  process.exit(1);
}
