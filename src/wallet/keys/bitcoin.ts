import { bytesToHex, hexToBytes } from '@noble/hashes/utils.js';
import type { CoinNetwork } from './coin-table';
import { modules } from './wallet-modules';

export enum BitcoinAddressType {
  NATIVE_SEGWIT_P2WPKH = 'Native Segwit P2WPKH',
  NESTED_SEGWIT_P2SH_P2PKH = 'Nested Segwit P2SH_P2PKH',
  TAPROOT_P2TR = 'Taproot P2TR',
  LEGACY_P2PKH = 'Legacy P2PKH',
}

/**
 * The type of an address, judged only by its prefix and length. On the main net, a nested address looks like a legacy
 * one, and is reported as such.
 */
export function getBitcoinAddressType(address: string): BitcoinAddressType {
  if (/^(tb|bc)1q/.test(address)) return BitcoinAddressType.NATIVE_SEGWIT_P2WPKH;
  if (/^(tb|bc)1p/.test(address)) return BitcoinAddressType.TAPROOT_P2TR;
  return address.length > 34 ? BitcoinAddressType.NESTED_SEGWIT_P2SH_P2PKH : BitcoinAddressType.LEGACY_P2PKH;
}

/** The ways to pay to a compressed public key, by the purpose of its derivation path. */
const payments: Record<number, (lib: BitcoinLib, publicKey: Uint8Array, network: CoinNetwork) => Payment> = {
  44: ({ p2pkh }, publicKey, network) => p2pkh(publicKey, network),
  49: ({ p2sh, p2wpkh }, publicKey, network) => p2sh(p2wpkh(publicKey, network), network),
  84: ({ p2wpkh }, publicKey, network) => p2wpkh(publicKey, network),
  86: ({ p2tr }, publicKey, network) => p2tr(publicKey.subarray(1), undefined, network),
};

type BitcoinLib = Awaited<ReturnType<typeof modules.getBitcoinLib>>;

interface Payment {
  readonly type: string;
  readonly script: Uint8Array;
  readonly address: string;
  readonly redeemScript?: Uint8Array;
}

/**
 * The address of a compressed public key. Empty if the coin has no addresses for this purpose, and for most coins whose
 * addresses have other forms than Bitcoin's.
 */
export async function getBitcoinAddress(
  publicKey: Uint8Array,
  coinKey: string,
  purpose: number,
): Promise<string> {
  const [lib, { getCoin, btc }] = await Promise.all([modules.getBitcoinLib(), modules.getCoins()]);
  const { network } = getCoin(coinKey);
  // The table has Bitcoin's network for coins without a similar one, such as Ethereum. Zcash's version has two bytes.
  const isSimilar = network.pubKeyHash > 0 && network.pubKeyHash < 256;
  if (!isSimilar && !btc.isBitcoin(coinKey)) return '';
  if (purpose !== 44 && !network.bech32) return ''; // the table has no segregated witness for this coin
  return payments[purpose]?.(lib, publicKey, network).address ?? '';
}

/**
 * The segregated-witness address of a compressed public key. Empty for other purposes than 49, 84 and 86, and for coins
 * without such addresses.
 */
export async function getBitcoinAddressByPurpose(
  publicKey: Uint8Array,
  coinKey: string,
  purpose: number,
): Promise<string> {
  return purpose === 44 ? '' : getBitcoinAddress(publicKey, coinKey, purpose);
}

/** @param privateKey in wallet import format */
export async function getBitcoinAddressFromPrivateKey(
  privateKey: string,
  coinKey: string,
  purpose = 44,
): Promise<{ address: string }> {
  const { publicKey } = await readPrivateKey(privateKey, coinKey);
  return { address: await getBitcoinAddress(publicKey, coinKey, purpose) };
}

export interface BitcoinTransfer {
  readonly coinName: string;
  /** In wallet import format. */
  readonly privateKey: string;
  readonly utxos: readonly BitcoinOutput[];
  readonly senderId: string;
  readonly recipientId: string;
  /** In satoshi, like `fee` in the result. */
  readonly amount: string;
  /** Satoshi per virtual byte. */
  readonly feeRate: string;
  /** Reads a raw transaction. It proves the values of outputs that come without `txHex`. */
  readonly readTransaction?: (txid: string) => Promise<string>;
}

export interface BitcoinOutput {
  readonly txid: string;
  readonly vout: number;
  readonly value: string;
  /** The transaction that created the output. It proves the value, and legacy addresses can't spend without it. */
  readonly txHex?: string;
}

export interface SignedBitcoinTransfer {
  readonly fee: string;
  readonly txHex: string;
  readonly txId: string;
}

/**
 * The highest fee rate that the wallet pays, in satoshi per virtual byte. It is far above the usual rates: a wrong
 * estimate must not burn money.
 */
const HIGHEST_FEE_RATE = 1_000n;
/**
 * The smallest payment that the wallet makes, in satoshi: nodes don't pass on smaller ones to legacy addresses. Change
 * below this amount goes to the fee.
 */
const DUST = 546n;

/**
 * Chooses outputs of the sender, returns the change to the sender unless it is dust, and signs. Outputs that cost more
 * in fees than they are worth are not used.
 */
export async function createBitcoinPsbt(transfer: BitcoinTransfer): Promise<SignedBitcoinTransfer> {
  const { coinName, senderId, recipientId } = transfer;
  const [feePerByte, amount] = [BigInt(transfer.feeRate), BigInt(transfer.amount)];
  if (feePerByte > HIGHEST_FEE_RATE) throw new Error(`fee rate ${feePerByte} is above ${HIGHEST_FEE_RATE}`);
  if (feePerByte < 1n) throw new Error(`fee rate ${feePerByte} is below 1`);
  if (amount < DUST) throw new Error(`the amount ${amount} is below ${DUST}, the least that nodes pass on`);

  const { key, publicKey, network } = await readPrivateKey(transfer.privateKey, coinName);
  const lib = await modules.getBitcoinLib();
  const sender = Object.values(payments)
    .map((pay) => pay(lib, publicKey, network))
    .find(({ address }) => address === senderId);
  if (!sender) throw new Error(`the private key does not belong to ${senderId}`);

  const outputs = [{ address: recipientId, amount }];
  const rules = { changeAddress: senderId, feePerByte, network, bip69: true };
  const spending = {
    redeemScript: sender.redeemScript,
    tapInternalKey: sender.type === 'tr' ? publicKey.subarray(1) : undefined,
  };
  // The server may lie about these values, so those of the chosen outputs are proved below. But if the caller can't
  // read transactions, outputs of segregated witness can pass without a proof.
  const claimed = transfer.utxos.map(({ txid, vout, value }) => ({
    ...spending,
    txid,
    index: vout,
    witnessUtxo: { script: sender.script, amount: BigInt(value) },
  }));
  const chosen = lib.selectUTXO(claimed, outputs, 'exactBiggest/accumBiggest', {
    ...rules,
    allowLegacyWitnessUtxo: true,
    createTx: false,
  });
  if (!chosen) throw new Error(`the outputs of ${senderId} do not cover the amount and the fee`);
  const isChosen = ({ txid, vout }: BitcoinOutput) =>
    chosen.inputs.some((input) => input.index === vout && bytesToHex(input.txid!) === txid);
  const proved = await Promise.all(
    transfer.utxos.filter(isChosen).map(async (output) => {
      const txHex = output.txHex || (await transfer.readTransaction?.(output.txid));
      const { txid, vout, value } = output;
      if (txHex) {
        const made = lib.RawTx.decode(hexToBytes(txHex)).outputs[vout]?.amount;
        if (made !== BigInt(value)) throw new Error(`${txid} made an output of ${made}, not of ${value}`);
        return { ...spending, txid, index: vout, nonWitnessUtxo: txHex };
      }
      // The server may lie about values, and a signature often covers only that of its own input. So each output needs
      // its transaction. If the caller can't read transactions, only outputs of legacy addresses need it.
      if (sender.type === 'pkh' || transfer.readTransaction)
        throw new Error(`the transaction ${txid} is needed to prove its output`);
      const witnessUtxo = { script: sender.script, amount: BigInt(value) };
      return { ...spending, txid, index: vout, witnessUtxo };
    }),
  );
  const { tx } = lib.selectUTXO(proved, outputs, 'all', { ...rules, createTx: true })!;
  tx!.sign(key);
  tx!.finalize();
  return { fee: String(tx!.fee), txHex: tx!.hex, txId: tx!.id };
}

/** Whether the text is a valid address, including its checksum. Only for Bitcoin and coins with similar addresses. */
export async function isBitcoinAddress(address: string, coinKey: string): Promise<boolean> {
  const [{ Address }, { getCoin }] = await Promise.all([modules.getBitcoinLib(), modules.getCoins()]);
  try {
    return !!Address(getCoin(coinKey).network).decode(address);
  } catch {
    return false;
  }
}

async function readPrivateKey(
  privateKey: string,
  coinKey: string,
): Promise<{ key: Uint8Array; publicKey: Uint8Array; network: CoinNetwork }> {
  const [{ WIF }, secp256k1, { getCoin }] = await Promise.all([
    modules.getBitcoinLib(),
    modules.getSecp256k1(),
    modules.getCoins(),
  ]);
  const { network } = getCoin(coinKey);
  const key = decodeKey(() => WIF(network).decode(privateKey));
  return { key, publicKey: secp256k1.getPublicKey(key), network };
}

/** Replaces the library's errors, which could contain parts of the key. */
function decodeKey(decode: () => Uint8Array): Uint8Array {
  try {
    return decode();
  } catch {
    throw new Error('privateKey input error');
  }
}
