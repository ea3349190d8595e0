/*
 * Plays a Tron network for the wallet: its routes build unsigned transfers, take them back signed
 * and enter them in a ledger, with fees reckoned in bandwidth and energy. The broadcast routes,
 * broadcast and send all end in accept, which reads the signed bytes, works out the fee and passes
 * the payment to acceptPayment. The fee is in TRX, also for a token transfer. Balances, waiting
 * transactions and each sender's free bandwidth of the day live in the one ledger, which histories
 * and receipts read back.
 */
import { id, Wallet } from 'ethers';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { OutsideLedger } from './outside-ledger';
import { outsideAssets } from './outside-assets';
import {
  attempt,
  demand,
  filled,
  get,
  listOf,
  pageOfHistory,
  post,
  read,
  record,
  text,
  whole,
  type Route,
} from '../routes';
import type { Store } from '../store';
import {
  TREASURY_SECRET,
  type Gift,
  type OperatorChain,
  type Receipt,
  type SignedTransfer,
  type Transfer,
} from './chain';
import {
  acceptPayment,
  coinsOf,
  commonPaths,
  hasFailedInBlock,
  issuedOf,
  type OutsideRecord,
} from './outside-chain';
import {
  fromEvm,
  makeTransfer,
  makeTransaction,
  readTransfer,
  tokenCall,
  tronAddress,
  TRX,
  type SignedTransaction,
} from './tron-transactions';

const PREFIX = '/wallet/tron';
const assets = outsideAssets.TRON;

/** In sun: for a byte, for a unit of energy, and for a whole transfer of TRX that creates the recipient's account. */
const PRICE = { bandwidth: 1_000, energy: 100, newAccount: 1_100_000 };
/** The bytes that every account may write into blocks each day free of charge. */
const FREE_BANDWIDTH = 600;
/** The energy for a token transfer. A recipient who has none of the token costs more: the contract adds a balance. */
const TOKEN_ENERGY = { known: 64_285, new: 130_285 };
/**
 * In milliseconds. Days are counted from 1970, so free bandwidth starts anew at midnight UTC.
 */
const DAY = 86_400_000;

/** The account that gives to newcomers and earns the fees. */
const developmentKey = new Wallet(id(DEVELOPMENT_SECRET));
const development = fromEvm(developmentKey.address);
const treasuryKey = new Wallet(id(TREASURY_SECRET));

/**
 * The shape of a signed transaction. raw_data must be there, but sender, recipient and sum are
 * read from raw_data_hex alone.
 */
const signed = { txID: filled, raw_data: record, raw_data_hex: filled, signature: listOf(filled) };

/** Tron's test network. */
export class TronChain implements OperatorChain {
  readonly name = 'TRON';
  readonly forgeInterval = 3;
  readonly coins = coinsOf(assets);
  readonly treasury = fromEvm(treasuryKey.address);
  /**
   * The routes also read address fields with tronAddress, so the Base58 form and the hex form of
   * an address lead to the same account.
   */
  readonly addressOf = tronAddress;
  /**
   * Must stand before routes, whose initialiser already hands the ledger to commonPaths.
   */
  readonly ledger = new OutsideLedger<OutsideRecord>('TRON', this.store, development);
  readonly routes: readonly Route[] = [
    ...commonPaths(PREFIX, 'TRON', this.ledger, tronAddress),
    this.history('common'),
    this.history('trc20'),
    post(`${PREFIX}/balance/trc20`, { owner_address: tronAddress, contract_address: tronAddress }, (args) => {
      // An unknown contract has a balance of 0 and is no error. The answer is a text because JSON
      // cannot hold a bigint.
      const token = assets.find(({ contract }) => contract === args.contract_address);
      return String(token ? this.ledger.balance(args.owner_address, token.symbol) : 0);
    }),
    get(`${PREFIX}/account`, { address: tronAddress }, ({ address }) => ({
      address,
      active: this.isActive(address),
    })),
    get(`${PREFIX}/account/resource`, { address: tronAddress }, ({ address }, { now }) => ({
      freeNetLimit: FREE_BANDWIDTH,
      freeNetUsed: this.freeBandwidthUsed(address, now),
    })),
    post(
      `${PREFIX}/trans/create`,
      { owner_address: tronAddress, to_address: tronAddress, amount: whole, 'extra_data?': text },
      ({ owner_address, to_address, amount, extra_data }, { now }) =>
        makeTransaction(
          this.ledger.lastBlock.height,
          'TransferContract',
          { owner_address, to_address, amount },
          extra_data ? { data: Buffer.from(extra_data).toString('hex') } : {},
          now,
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
        // This refusal is an ordinary answer with its message in hex, not a thrown error, so the
        // HTTP server still sends it with status 200.
        if (!known || function_selector !== 'transfer(address,uint256)') {
          const message = Buffer.from('Contract validate error : No contract or not a valid smart contract');
          return { result: { code: 'CONTRACT_VALIDATE_ERROR', message: message.toString('hex') } };
        }
        // The inputs count by position: first the recipient, then the sum in the token's smallest
        // unit. BigInt throws for a missing sum or one such as "1.5", so the conversion runs
        // inside attempt.
        const [recipient, sum] = input.map(({ value }) => String(value));
        const data = attempt(() => tokenCall(recipient, BigInt(sum)), 'PARAMETER ERROR, input');
        const call = { owner_address, contract_address, data };
        const { height } = this.ledger.lastBlock;
        const transaction = makeTransaction(height, 'TriggerSmartContract', call, { fee_limit }, now);
        return { result: { result: true }, transaction };
      },
    ),
    ...['trans/broadcast', 'trans/trc20/broadcast'].map((path) =>
      post(`${PREFIX}/${path}`, signed, (transaction, { now }) => this.accept(transaction, now)),
    ),
    post(`${PREFIX}/trans/receipt`, { txId: filled }, ({ txId }) => {
      const entry = this.ledger.find(txId);
      // A transaction that still waits has no height yet. It gets the same empty answer as an
      // unknown id.
      if (!entry?.height) return {};
      const { fee, details, hasFailed } = entry.record;
      return {
        id: txId,
        blockNumber: entry.height,
        fee,
        receipt: { ...details, result: resultOf(hasFailed) },
      };
    }),
  ];

  constructor(private readonly store: Store) {
    // The field initialisers have run by now, so the ledger and the coins exist.
    this.ledger.begin(Date.now(), issuedOf(this.coins));
  }

  /**
   * Makes the route for one kind of history. Both kinds run the same code: the asset follows from
   * contract_address, not from the path, and an unknown contract gives an empty page.
   */
  private history(path: string): Route {
    return post(
      `${PREFIX}/trans/${path}/history`,
      { address: tronAddress, limit: pageOfHistory, 'contract_address?': tronAddress, 'fingerprint?': whole },
      ({ address, limit, contract_address = '', fingerprint }) => {
        const asset = assets.find(({ contract }) => contract === contract_address);
        const entries = asset
          ? this.ledger.history({ address, asset: asset.symbol, before: fingerprint }, limit)
          : [];
        // The time comes from the entry's block, so this relies on the ledger's history holding
        // only entries that are in a block.
        const data = entries.map(({ id, sender, recipient, height, record }) => ({
          txID: id,
          from: sender,
          to: recipient,
          timestamp: this.ledger.findBlock(height!)!.time,
          amount: record.value,
          value: record.value,
          token_symbol: asset!.symbol,
          fee: record.fee,
          ret: [{ contractRet: resultOf(record.hasFailed) }],
          ...record.details,
        }));
        // A full page returns the n of its last entry, which the client sends back to get the
        // entries before it. With a limit of 20, a page of 19 ends the list, while a page of 20
        // gives a fingerprint even if nothing follows.
        return {
          success: true,
          data,
          fingerprint: entries.length < limit ? '' : String(entries.at(-1)?.n ?? ''),
        };
      },
    );
  }

  /**
   * An account is active once its holdings list TRX. Tokens alone do not count, so the first TRX
   * for such an address still costs the price of a new account.
   */
  private isActive(address: string): boolean {
    return this.ledger.holdings(address).some(({ asset }) => asset === TRX.symbol);
  }

  private freeBandwidthUsed(address: string, now: number): number {
    const usage = this.ledger.fact<Usage>(`bandwidth ${address}`);
    // Usage noted on another day counts as 0, so nothing has to be reset at midnight.
    return usage?.day === Math.floor(now / DAY) ? usage.used : 0;
  }

  /** Accepts a signed transaction for the next block. If it throws, nothing has changed. */
  private accept(transaction: SignedTransaction, now: number) {
    const { txID: id, raw_data_hex, signature } = transaction;
    // This calls the imported function, not the method of the same name. It throws unless the id,
    // the signature and the contents fit together.
    const { sender, asset, recipient, sum, expiration, feeLimit } = readTransfer(transaction);
    const answer = { result: true, txid: id };
    // Sending a waiting transaction again gets the same answer and costs nothing more. As this
    // comes before the check of the expiration, a late repeat succeeds too.
    if (this.ledger.waits(id)) return answer;
    demand(expiration > now, 'TRANSACTION_EXPIRATION_ERROR: Transaction expired');

    // Two hex digits make a byte: 268 digits of raw data and a signature of 130 digits give 398 /
    // 2 + 68 = 267 bytes.
    const size = (raw_data_hex.length + signature.join('').length) / 2 + 68;
    const used = this.freeBandwidthUsed(sender, now) + size;
    const creates = asset === TRX && !this.isActive(recipient);
    // Free bandwidth covers a transaction wholly or not at all. After 300 used bytes, another 267
    // make 567 and are free; after 400 they would make 667, so all 267 are paid at 267,000 sun. A
    // transfer that creates an account pays its fixed price instead and uses up no free bytes.
    const isFree = !creates && used <= FREE_BANDWIDTH;
    const bandwidthFee = creates ? PRICE.newAccount : isFree ? 0 : size * PRICE.bandwidth;
    // The TRX that remains for energy. It is a number because Math.min below takes no bigint.
    const left = Number(this.ledger.balance(sender, TRX.symbol)) - bandwidthFee;
    demand(left >= 0, 'BANDWITH_ERROR: Account resource insufficient error.');

    const isKnown = this.ledger.balance(recipient, asset.symbol) > 0n;
    // A token transfer costs 6,428,500 sun if the recipient has some of the token, and 13,028,500
    // if not.
    const energyPrice = asset === TRX ? 0 : TOKEN_ENERGY[isKnown ? 'known' : 'new'] * PRICE.energy;
    // The contract runs until it is finished, or until the sender's TRX or the fee limit is used up.
    const energyFee = Math.min(energyPrice, left, feeLimit);
    // A failed transfer still pays for the energy it burnt. With a fee limit of 10,000,000 sun and
    // a new recipient, it pays all of these for 100,000 units and fails. For TRX both sides are 0,
    // so it cannot fail here.
    const hasFailed = energyFee < energyPrice;
    // The receipt route and the history pass these on as they are. net_usage counts free bytes
    // only and is 0 when the bytes were paid for.
    const details = {
      net_usage: isFree ? size : 0,
      net_fee: bandwidthFee,
      energy_usage: 0,
      energy_usage_total: Math.floor(energyFee / PRICE.energy),
      energy_fee: energyFee,
    };
    const fee = BigInt(bandwidthFee + energyFee);
    const payment = { id, sender, recipient, asset, sum, fee, hasFailed, extra: transaction, details };
    // The free bytes are noted in the callback, not before the call, because a refused payment
    // must leave the day's usage as it was.
    acceptPayment(this.ledger, TRX, payment, now, () => {
      const usage: Usage = { day: Math.floor(now / DAY), used };
      if (isFree) this.ledger.setFact(`bandwidth ${sender}`, usage);
    });
    return answer;
  }

  /**
   * Object turns null and undefined into an empty object, so that read has fields to check
   * whatever the caller passes.
   */
  broadcast(transaction: unknown, now: number) {
    return this.accept(read(Object(transaction), signed), now);
  }

  /**
   * Gifts take the same way as a client's transaction: the development account pays their fees,
   * and accept throws if it cannot.
   */
  send(recipient: string, gift: Gift): void {
    this.accept(makeTransfer(this.ledger.lastBlock.height, developmentKey, recipient, gift), Date.now());
  }

  /**
   * Signs with the treasury's key but enters nothing in the ledger. The caller has to pass the
   * transaction to broadcast within the 60 seconds before it expires; its id is known beforehand.
   */
  signPayout(recipient: string, gift: Gift, memo: string): SignedTransfer {
    const transaction = makeTransfer(this.ledger.lastBlock.height, treasuryKey, recipient, gift, memo);
    return { id: transaction.txID, transaction };
  }

  /**
   * Checks the id and the signature, but neither the expiration nor the sender's balance, and
   * leaves the ledger alone.
   */
  readTransfer(transaction: unknown): Transfer {
    const { txID: id, ...given } = read(Object(transaction), signed);
    const { sender, recipient, asset, sum } = readTransfer({ ...given, txID: id });
    return { id, sender, recipient, asset: asset.symbol, amount: sum };
  }

  receiptOf(txId: string): Receipt | undefined {
    const entry = this.ledger.find(txId);
    // No receipt for an unknown id or for a transfer that failed in a block. One that still waits
    // has a receipt, as accept has already fixed its fee.
    if (!entry || hasFailedInBlock(entry)) return undefined;
    const { fee, details } = entry.record;
    const { net_usage: bandwidth, energy_usage_total: energy } = details as Record<string, number>;
    // fee is in sun, while netFee holds bytes and energyFee units of energy. Spreading a 0 adds
    // nothing, so either is missing when none was used.
    const feeInfo = { fee, ...(bandwidth && { netFee: String(bandwidth) }) };
    return {
      isInBlock: entry.height !== null,
      feeInfo: { ...feeInfo, ...(energy && { energyFee: String(energy) }) },
    };
  }
}

/**
 * A record without hasFailed counts as a success.
 */
const resultOf = (hasFailed = false) => (hasFailed ? 'OUT_OF_ENERGY' : 'SUCCESS');

/** The free bandwidth that an account has used on one day, given as the number of days since 1970. */
interface Usage {
  readonly day: number;
  /**
   * In bytes, and never above FREE_BANDWIDTH, since only free transactions are noted.
   */
  readonly used: number;
}
