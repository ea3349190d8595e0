import { createHash } from 'node:crypto';
import { createBase58check } from '@scure/base';
import { id, recoverAddress, Wallet } from 'ethers';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { OutsideLedger } from './outside-ledger';
import { outsideAssets } from './outside-assets';
import { attempt, demand, filled, get, listOf, post, read, record, text, whole } from '../routes';
import type { Store } from '../store';
import { TREASURY_SECRET, type Gift, type OperatorChain } from './chain';
import {
  acceptPayment,
  coinsOf,
  commonPaths,
  giftsOf,
  issuedOf,
  readTransferCall,
  transferCall,
  type OutsideRecord,
} from './outside-chain';
import { decodeRaw, encodeRaw, type TronContract, type TronRaw } from './tron-messages';

const PREFIX = '/wallet/tron';
const assets = outsideAssets.TRON;
const [TRX] = assets;

/** In sun. A transfer that creates its recipient's account costs that and nothing else. */
const PRICE = { bandwidth: 1_000, energy: 420, newAccount: 1_100_000 };
/** The bytes that every account may write into blocks for nothing each day. */
const FREE_BANDWIDTH = 600;
const TOKEN_ENERGY = 14_650;
const DAY = 86_400_000;

/** The account that gives to newcomers and earns the fees. */
const developmentKey = new Wallet(id(DEVELOPMENT_SECRET));
const development = fromEvm(developmentKey.address);
const treasuryKey = new Wallet(id(TREASURY_SECRET));

export function tronChain(store: Store): OperatorChain {
  const ledger = new OutsideLedger<OutsideRecord>('TRON', store, development);
  ledger.begin(Date.now(), issuedOf(assets));

  const isActive = (address: string): boolean =>
    ledger.holdings(address).some(({ asset }) => asset === TRX.symbol);
  const freeBandwidthUsed = (address: string, now: number): number => {
    const usage = ledger.fact<Usage>(`bandwidth ${address}`);
    return usage?.day === Math.floor(now / DAY) ? usage.used : 0;
  };

  /** An unsigned transaction, as a Tron node makes it. */
  const prepare = (
    type: TronContract['type'],
    value: TronContract['parameter']['value'],
    now: number,
    further: Partial<TronRaw> = {},
  ) => {
    const { height } = ledger.lastBlock;
    const raw: TronRaw = {
      contract: [{ type, parameter: { type_url: `type.googleapis.com/protocol.${type}`, value } }],
      ref_block_bytes: (height % 2 ** 16).toString(16).padStart(4, '0'),
      ref_block_hash: sha256(String(height)).toString('hex', 0, 8),
      timestamp: now,
      expiration: now + 60_000,
      ...further,
    };
    const bytes = encodeRaw(raw);
    return {
      visible: false,
      txID: sha256(bytes).toString('hex'),
      raw_data: raw,
      raw_data_hex: Buffer.from(bytes).toString('hex'),
    };
  };

  const broadcast = (transaction: SignedTransaction, now: number) => {
    const { txID: id, raw_data_hex, signature } = transaction;
    const { sender, asset, recipient, sum, expiration, feeLimit } = readTransfer(transaction);
    const answer = { result: true, txid: id };
    if (ledger.waits(id)) return answer;
    demand(expiration > now, 'TRANSACTION_EXPIRATION_ERROR: Transaction expired');

    const size = (raw_data_hex.length + signature.join('').length) / 2 + 68;
    const used = freeBandwidthUsed(sender, now) + size;
    const creates = asset === TRX && !isActive(recipient);
    const isFree = !creates && used <= FREE_BANDWIDTH;
    const energy = asset === TRX ? 0 : TOKEN_ENERGY;
    const details = {
      net_usage: isFree ? size : 0,
      net_fee: creates ? PRICE.newAccount : isFree ? 0 : size * PRICE.bandwidth,
      energy_usage: 0,
      energy_usage_total: energy,
      energy_fee: energy * PRICE.energy,
    };
    demand(details.energy_fee <= feeLimit, 'OUT_OF_ENERGY: the fee limit is too low');
    const fee = BigInt(details.net_fee + details.energy_fee);
    const payment = { id, sender, recipient, asset, sum, fee, extra: transaction, details };
    acceptPayment(ledger, TRX, payment, now, () => {
      const usage: Usage = { day: Math.floor(now / DAY), used };
      if (isFree) ledger.setFact(`bandwidth ${sender}`, usage);
    });
    return answer;
  };

  const sign = (owner: Wallet, recipient: string, { asset, amount }: Gift, memo = '') => {
    const { contract } = assets.find(({ symbol }) => symbol === asset)!;
    const owner_address = fromEvm(owner.address);
    const data = Buffer.from(memo).toString('hex');
    const transaction = contract
      ? prepare(
          'TriggerSmartContract',
          { owner_address, contract_address: contract, data: tokenCall(recipient, amount) },
          Date.now(),
          { fee_limit: 10 ** 8, data },
        )
      : prepare(
          'TransferContract',
          { owner_address, to_address: recipient, amount: Number(amount) },
          Date.now(),
          { data },
        );
    const signature = owner.signingKey.sign(`0x${transaction.txID}`).serialized.slice(2);
    return { ...transaction, signature: [signature] };
  };

  const signed = { txID: filled, raw_data: record, raw_data_hex: filled, signature: listOf(filled) };

  const history = (path: string) =>
    post(
      `${PREFIX}/trans/${path}/history`,
      { address: tronAddress, limit: whole, 'contract_address?': tronAddress, 'fingerprint?': whole },
      ({ address, limit, contract_address = '', fingerprint }) => {
        const asset = assets.find(({ contract }) => contract === contract_address);
        const entries = asset
          ? ledger.history({ address, asset: asset.symbol, before: fingerprint }, limit)
          : [];
        const data = entries.map(({ id, sender, recipient, height, record: { value, fee, details } }) => ({
          txID: id,
          from: sender,
          to: recipient,
          timestamp: ledger.findBlock(height!)!.time,
          amount: value,
          value,
          token_symbol: asset!.symbol,
          fee,
          ...details,
        }));
        return {
          success: true,
          data,
          fingerprint: entries.length < limit ? '' : String(entries.at(-1)?.n ?? ''),
        };
      },
    );

  const routes = [
    ...commonPaths(PREFIX, 'TRON', ledger, tronAddress),
    history('common'),
    history('trc20'),
    post(`${PREFIX}/balance/trc20`, { owner_address: tronAddress, contract_address: tronAddress }, (ask) => {
      const token = assets.find(({ contract }) => contract === ask.contract_address);
      return String(token ? ledger.balance(ask.owner_address, token.symbol) : 0);
    }),
    get(`${PREFIX}/account`, { address: tronAddress }, ({ address }) => ({
      address,
      active: isActive(address),
    })),
    get(`${PREFIX}/account/resource`, { address: tronAddress }, ({ address }, { now }) => ({
      freeNetLimit: FREE_BANDWIDTH,
      freeNetUsed: freeBandwidthUsed(address, now),
    })),
    post(
      `${PREFIX}/trans/create`,
      { owner_address: tronAddress, to_address: tronAddress, amount: whole, 'extra_data?': text },
      ({ owner_address, to_address, amount, extra_data }, { now }) =>
        prepare(
          'TransferContract',
          { owner_address, to_address, amount },
          now,
          extra_data ? { data: Buffer.from(extra_data).toString('hex') } : {},
        ),
    ),
    post(
      `${PREFIX}/trans/contract`,
      {
        owner_address: tronAddress,
        contract_address: tronAddress,
        function_selector: filled,
        input: listOf(record),
        fee_limit: whole,
      },
      ({ owner_address, contract_address, function_selector, input, fee_limit }, { now }) => {
        const known = assets.some(({ contract }) => contract === contract_address);
        if (!known || function_selector !== 'transfer(address,uint256)') {
          const message = Buffer.from('Contract validate error : No contract or not a valid smart contract');
          return { result: { code: 'CONTRACT_VALIDATE_ERROR', message: message.toString('hex') } };
        }
        const [recipient, sum] = input.map(({ value }) => String(value));
        const data = attempt(() => tokenCall(recipient, BigInt(sum)), 'PARAMETER ERROR, input');
        const transaction = prepare('TriggerSmartContract', { owner_address, contract_address, data }, now, {
          fee_limit,
        });
        return { result: { result: true }, transaction };
      },
    ),
    ...['trans/broadcast', 'trans/trc20/broadcast'].map((path) =>
      post(`${PREFIX}/${path}`, signed, (transaction, { now }) => broadcast(transaction, now)),
    ),
    post(`${PREFIX}/trans/receipt`, { txId: filled }, ({ txId }) => {
      const entry = ledger.find(txId);
      if (!entry?.height) return {};
      const { fee, details } = entry.record;
      return { id: txId, blockNumber: entry.height, fee, receipt: details };
    }),
  ];

  return {
    name: 'TRON',
    ledger,
    forgeInterval: 3,
    gifts: giftsOf(assets),
    coins: coinsOf(assets),
    decimals: TRX.decimals,
    routes,
    addressOf: tronAddress,
    send(recipient, gift) {
      broadcast(sign(developmentKey, recipient, gift), Date.now());
    },

    treasury: fromEvm(treasuryKey.address),
    signPayout(recipient, gift, memo) {
      const transaction = sign(treasuryKey, recipient, gift, memo);
      return { id: transaction.txID, transaction };
    },
    readTransfer(transaction) {
      const { txID: id, ...given } = read(Object(transaction), signed);
      const { sender, recipient, asset, sum } = readTransfer({ ...given, txID: id });
      return { id, sender, recipient, asset: asset.symbol, amount: sum };
    },
    broadcast: (transaction, now) => broadcast(read(Object(transaction), signed), now),
    receiptOf(txId) {
      const entry = ledger.find(txId);
      if (!entry) return undefined;
      const { fee, details } = entry.record;
      const { net_usage: bandwidth, energy_usage_total: energy } = details as Record<string, number>;
      const feeInfo = { fee, ...(bandwidth && { netFee: String(bandwidth) }) };
      return {
        isInBlock: entry.height !== null,
        feeInfo: { ...feeInfo, ...(energy && { energyFee: String(energy) }) },
      };
    },
  };
}

interface SignedTransaction {
  readonly txID: string;
  readonly raw_data_hex: string;
  readonly signature: readonly string[];
}

/** The free bandwidth that an account has used on a day. */
interface Usage {
  readonly day: number;
  readonly used: number;
}

/** What a transaction moves, read from its bytes alone, once its signature has proved right. */
function readTransfer({ txID, raw_data_hex, signature }: SignedTransaction) {
  const bytes = Buffer.from(raw_data_hex, 'hex');
  demand(sha256(bytes).toString('hex') === txID, 'The transaction id is not the hash of the raw data');
  const { contract, expiration, fee_limit: feeLimit = 0 } = attempt(() => decodeRaw(bytes), NO_TRANSFER);
  const value = contract[0].parameter.value as Record<string, string>;
  const { owner_address: sender, contract_address } = value;
  const signer = attempt(() => fromEvm(recoverAddress(`0x${txID}`, `0x${signature[0]}`)), NO_TRANSFER);
  demand(signer === sender, `SIGERROR: Validate signature error: signed by ${signer}, owned by ${sender}`);

  const asset = contract_address ? assets.find(({ contract }) => contract === contract_address) : TRX;
  demand(asset && !value['call_value'], NO_TRANSFER);
  const [recipient, sum] =
    asset === TRX ? [value['to_address'], BigInt(value['amount'] ?? 0)] : readTokenCall(value['data']);
  demand(sum > 0n, 'CONTRACT_VALIDATE_ERROR: Amount must be greater than 0.');
  demand(asset !== TRX || recipient !== sender, 'CONTRACT_VALIDATE_ERROR: Cannot transfer TRX to yourself.');
  return { sender, asset, recipient, sum, expiration, feeLimit };
}

const NO_TRANSFER = 'CONTRACT_VALIDATE_ERROR: this is no signed transfer';

function tokenCall(recipient: string, amount: bigint): string {
  return transferCall(`0x${recipient.slice(2)}`, amount).slice(2);
}

function readTokenCall(data: string): [recipient: string, amount: bigint] {
  const [recipient, amount] = readTransferCall(`0x${data}`);
  return [fromEvm(recipient), amount];
}

/** Addresses are kept in their hex form: "41" and 40 digits. */
function tronAddress(value: unknown): string | undefined {
  if (typeof value !== 'string') return undefined;
  const hex = value.startsWith('T') ? fromBase58(value) : value.toLowerCase().replace(/^0x/, '41');
  return hex && /^41[\da-f]{40}$/.test(hex) ? hex : undefined;
}

function fromBase58(address: string): string | undefined {
  try {
    return Buffer.from(base58check.decode(address)).toString('hex');
  } catch {
    return undefined;
  }
}

/** The same key's address on Tron. */
export function fromEvm(address: string): string {
  return `41${address.slice(2).toLowerCase()}`;
}

function sha256(data: string | Uint8Array): Buffer {
  return createHash('sha256').update(data).digest();
}

const base58check = createBase58check(sha256);
