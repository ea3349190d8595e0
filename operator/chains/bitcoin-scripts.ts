import { schnorr, secp256k1 } from '@noble/curves/secp256k1.js';
import { ripemd160 } from '@noble/hashes/legacy.js';
import { sha256 } from '@noble/hashes/sha2.js';
import { address, networks, script, type Transaction } from 'bitcoinjs-lib';
import { attempt, demand } from '../routes';

const NETWORK = networks.testnet;

/** A transaction's output: its value, and the script that decides who can spend it. */
export interface Output {
  readonly script: Uint8Array;
  readonly value: bigint;
}

/** The kinds of scripts for which this chain has addresses. The group in `form` is the script's hash or key. */
const KINDS = [
  { kind: 'p2pkh', form: /^76a914(.{40})88ac$/ },
  { kind: 'p2sh', form: /^a914(.{40})87$/ },
  { kind: 'p2wpkh', form: /^0014(.{40})$/ },
  { kind: 'p2tr', form: /^5120(.{64})$/ },
] as const;

const hexOf = (bytes: Uint8Array) => Buffer.from(bytes).toString('hex');
const bytesOf = (hex: string) => Uint8Array.from(Buffer.from(hex, 'hex'));
const hash160 = (bytes: Uint8Array) => hexOf(ripemd160(sha256(bytes)));

/** The address that a script pays to, or undefined for other kinds of scripts. */
export function addressOfScript(output: Uint8Array): string | undefined {
  const hex = hexOf(output);
  for (const { kind, form } of KINDS) {
    const [, found] = form.exec(hex) ?? [];
    if (!found) continue;
    const payload = bytesOf(found);
    if (kind === 'p2pkh') return address.toBase58Check(payload, NETWORK.pubKeyHash);
    if (kind === 'p2sh') return address.toBase58Check(payload, NETWORK.scriptHash);
    return address.toBech32(payload, kind === 'p2tr' ? 1 : 0, NETWORK.bech32);
  }
  return undefined;
}

/** The script that pays to an address, or undefined for addresses of other kinds or networks. */
export function scriptOfAddress(text: string): Uint8Array | undefined {
  const scripts = [
    () => {
      const { version, hash } = address.fromBase58Check(text);
      if (version === NETWORK.pubKeyHash) return `76a914${hexOf(hash)}88ac`;
      return version === NETWORK.scriptHash && `a914${hexOf(hash)}87`;
    },
    () => {
      const { version, prefix, data } = address.fromBech32(text);
      if (prefix !== NETWORK.bech32) return undefined;
      if (version === 1 && data.length === 32) return `5120${hexOf(data)}`;
      return version === 0 && data.length === 20 && `0014${hexOf(data)}`;
    },
  ];
  for (const read of scripts) {
    try {
      const found = read();
      if (found) return bytesOf(found);
    } catch {
      // Not this kind of address: try the next.
    }
  }
  return undefined;
}

/** Throws unless an input is signed by the owner of the output that it spends. */
export function checkInput(transaction: Transaction, index: number, spent: readonly Output[]): void {
  const { script: scriptSig, witness } = transaction.ins[index];
  const { script: output, value } = spent[index];
  const hex = hexOf(output);
  const failure = `mandatory-script-verify-flag-failed (input ${index})`;

  if (KINDS[3].form.test(hex)) {
    const [signature] = witness;
    demand(witness.length === 1 && signature.length === 64 && scriptSig.length === 0, failure);
    const scripts = spent.map((own) => own.script);
    const values = spent.map((own) => own.value);
    const digest = transaction.hashForWitnessV1(index, scripts, values, 0);
    demand(
      attempt(() => schnorr.verify(signature, digest, output.slice(2)), failure),
      failure,
    );
    return;
  }

  const pushes = (script.decompile(scriptSig) ?? []).filter((part) => typeof part !== 'number');
  const isLegacy = KINDS[0].form.test(hex);
  // A nested output has only the hash of the native script. The input has to contain that script.
  const [nested] = KINDS[1].form.test(hex) ? pushes : [output];
  demand(nested && (nested === output || hex === `a914${hash160(nested)}87`), failure);
  const [signature, publicKey] = isLegacy ? pushes : witness;
  demand(signature && publicKey, failure);
  const own = hash160(publicKey);
  const opened = isLegacy ? `76a914${own}88ac` : `0014${own}`;
  demand(hexOf(nested) === opened, failure);

  const hashType = signature.at(-1)!;
  demand(hashType === 1, failure); // a signature of the whole transaction
  const digest = isLegacy
    ? transaction.hashForSignature(index, output, hashType)
    : transaction.hashForWitnessV0(index, bytesOf(`76a914${own}88ac`), value, hashType);
  const isValid = attempt(
    () => secp256k1.verify(signature.slice(0, -1), digest, publicKey, { format: 'der', prehash: false }),
    failure,
  );
  demand(isValid, failure);
}
