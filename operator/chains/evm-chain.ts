/*
 * Imitates a node and a wallet service for two EVM test chains on top of a stored ledger.
 * Transactions enter through `broadcast`, whether they come from the send route, the faucet or a
 * payout. It decodes them with `read`, checks them much as a node would, and hands the result to
 * `acceptPayment`. The other routes made here answer from the ledger and the chain's profile.
 * `sign` takes the nonce of the operator's own transfers from the ledger's count, so the order of
 * signing and broadcasting matters.
 */
import { getAddress, id, isAddress, Transaction, Wallet } from 'ethers';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { OutsideLedger, type StoredEntry } from './outside-ledger';
import { ACCOUNT_WITH_CODE, outsideAssets } from './outside-assets';
import {
  amount,
  attempt,
  demand,
  filled,
  get,
  pageOfHistory,
  post,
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
  readTransferCall,
  transferCall,
  type OutsideRecord,
} from './outside-chain';

/** How the two chains differ, besides their assets. They are test networks: Ethereum's Goerli and BNB's own. */
const profiles = {
  ETH: { prefix: '/wallet/eth', tokens: 'erc20', chainId: 5, forgeInterval: 15, baseFee: 10n ** 10n },
  BSC: { prefix: '/wallet/bsc', tokens: 'bep20', chainId: 97, forgeInterval: 3, baseFee: 5n * 10n ** 9n },
};

/** The gas that a transfer of a token, and of the main asset, uses up. */
const GAS = { contractGas: 60_000, generalGas: 21_000 };
/** The gas that a transfer of the main asset uses up if the recipient has code, which then runs, too. */
const GAS_WITH_CODE = 50_000;

/** The account that gives to newcomers and earns the fees. */
const development = new Wallet(id(DEVELOPMENT_SECRET));
/**
 * `id` hashes the text to 32 bytes, which serve as the private key. The address therefore survives
 * restarts and is the same on both chains.
 */
const treasury = new Wallet(id(TREASURY_SECRET));

/** Ethereum or BNB Smart Chain. Checks transactions with another library than the one that the wallet signs with. */
export class EvmChain implements OperatorChain {
  /**
   * The initialisers run from top to bottom and build on each other. `name` and `store` must be
   * set before them, and `makeRoutes` comes last because it reads the profile, the assets and the
   * ledger.
   */
  private readonly profile = profiles[this.name];
  private readonly assets = outsideAssets[this.name];
  private readonly main = this.assets[0];
  readonly forgeInterval = this.profile.forgeInterval;
  readonly coins = coinsOf(this.assets);
  readonly treasury = treasury.address;
  readonly addressOf = evmAddress;
  readonly ledger = new OutsideLedger<OutsideRecord>(this.name, this.store, development.address);
  readonly routes = this.makeRoutes();

  constructor(
    readonly name: 'ETH' | 'BSC',
    private readonly store: Store,
  ) {
    this.ledger.begin(Date.now(), issuedOf(this.coins));
  }

  private makeRoutes(): Route[] {
    const { ledger, assets } = this;
    const { prefix, tokens, chainId, baseFee } = this.profile;
    return [
      ...commonPaths(prefix, this.name, ledger, evmAddress),
      this.history('normal'),
      this.history(tokens),
      post(`${prefix}/balance/${tokens}`, { address: evmAddress, contractAddress: evmAddress }, (args) => {
        // The main asset's contract is empty and equals no converted address, so this finds tokens
        // only. An unknown contract gives the balance 0 instead of an error.
        const token = assets.find(({ contract }) => contract === args.contractAddress);
        return String(token ? ledger.balance(args.address, token.symbol) : 0);
      }),
      post(`${prefix}/trans/${tokens}/data`, { to: evmAddress, amount }, (args) =>
        transferCall(args.to, args.amount),
      ),
      get(`${prefix}/trans/count`, { address: evmAddress }, ({ address }) => ledger.countSentBy(address)),
      get(`${prefix}/gasPrice`, {}, () => String(baseFee)),
      get(`${prefix}/baseGas`, {}, () => GAS),
      get(`${prefix}/getChainId`, {}, () => chainId),
      post(`${prefix}/trans/prep`, { from: evmAddress, 'to?': text }, ({ from, to }) => ({
        ...GAS,
        generalGas: generalGasOf(to),
        gasPrice: String(baseFee),
        txCount: ledger.countSentBy(from),
      })),
      get(`${prefix}/trans/query`, { txHash: filled }, ({ txHash }) => {
        // A waiting transaction has no height yet and gets null, just like an unknown one.
        const entry = ledger.find(txHash);
        return entry?.height ? { hash: entry.id, blockNumber: entry.height } : null;
      }),
      post(`${prefix}/trans/send`, { signTransData: filled }, ({ signTransData }, { now }) =>
        this.broadcast(signTransData, now),
      ),
      get(`${prefix}/block/query`, { blockNumber: whole }, ({ blockNumber }) => {
        // Blocks keep milliseconds, EVM timestamps whole seconds: 1700000000999 becomes
        // 1700000000.
        const block = ledger.findBlock(blockNumber);
        return block ? { number: block.height, timestamp: Math.floor(block.time / 1000) } : null;
      }),
    ];
  }

  private history(path: string): Route {
    const { ledger, assets } = this;
    return post(
      `${this.profile.prefix}/trans/${path}/history`,
      { address: evmAddress, 'contractaddress?': evmAddress, page: whole, offset: pageOfHistory },
      ({ address, contractaddress = '', page, offset }) => {
        // A query that names no contract is about the main asset, whose contract is empty. An
        // unknown contract leads to an empty result with status 0.
        const asset = assets.find(({ contract }) => contract === contractaddress);
        const entries = asset ? ledger.history({ address, asset: asset.symbol }, offset, page) : [];
        // The `!` after the height and the block rely on `ledger.history` returning entries that
        // are in a block. `details` adds the nonce, gas and price that `broadcast` stored.
        const result = entries.map(
          ({ id, sender, recipient, height, record: { value, details, hasFailed } }) => ({
            hash: id,
            from: sender,
            to: recipient,
            value,
            blockNumber: String(height),
            timeStamp: String(Math.floor(ledger.findBlock(height!)!.time / 1000)),
            tokenSymbol: asset!.symbol,
            tokenDecimal: String(asset!.decimals),
            isError: hasFailed ? '1' : '0',
            ...details,
          }),
        );
        return { status: result.length > 0 ? '1' : '0', result };
      },
    );
  }

  /** Decodes a signed transaction. Its sender follows from the signature. */
  private read(raw: string) {
    const transaction = attempt(() => Transaction.from(raw), 'rlp: this is no signed transaction');
    // Without a signature, `hash` and `from` are null, and `to` is null if a contract is to be
    // created; all of these are refused. A field changed after signing causes no error here, but
    // yields another sender, whose nonce and balance then count.
    const { hash, from: sender, to } = transaction;
    demand(hash && sender && to, 'invalid sender');
    return { transaction, hash, sender, to, token: this.assets.find(({ contract }) => contract === to) };
  }

  /**
   * All checks come before `acceptPayment`, so a refused transaction is never handed over for
   * storing.
   */
  broadcast(given: unknown, now: number): string {
    const raw = String(given);
    const { ledger, main } = this;
    const { baseFee, chainId } = this.profile;
    const { transaction, hash, sender, to, token } = this.read(raw);
    const { nonce, value, gasLimit, data } = transaction;
    // This must precede the search for `replaced`: a repeated transaction would find itself there
    // and be refused for not outbidding its own prices.
    if (ledger.waits(hash)) return hash;
    demand(transaction.chainId === BigInt(chainId), 'invalid chain id for signer');
    // Nonces leave no gaps. If 7 is next, 9 is too high, and 6 is too low unless a waiting
    // transaction has it, which this one may then replace.
    const next = ledger.countSentBy(sender);
    const replaced = ledger.pending(sender).find(({ record }) => nonceOf(record) === nonce);
    demand(
      nonce === next || replaced,
      `nonce too ${nonce < next ? 'low' : 'high'}: next nonce ${next}, tx nonce ${nonce}`,
    );
    demand(
      !replaced || outbids(transaction, this.read(rawOf(replaced.record)).transaction),
      'replacement transaction underpriced',
    );

    // The sender pays the base fee plus the tip, up to the maximum. With a base fee of 10 gwei and
    // a maximum of 12, a tip of 1 makes 11, and a tip of 5 is cut to 12. An old-style gas price
    // stands for both maximum and tip, so it is paid as it is: 15 gives min(25, 15) = 15.
    const highestPrice = transaction.maxFeePerGas ?? transaction.gasPrice ?? 0n;
    const wantedPrice = baseFee + (transaction.maxPriorityFeePerGas ?? highestPrice);
    const price = wantedPrice < highestPrice ? wantedPrice : highestPrice;
    demand(price >= baseFee, `max fee per gas less than block base fee ${baseFee}`);
    // Most contracts of tokens refuse payments in the main asset.
    demand(!token || value === 0n, 'execution reverted');
    demand(gasLimit >= GAS.generalGas, 'intrinsic gas too low');
    // A limit between 21,000 and the needed gas is accepted, but the transfer fails and costs the
    // whole limit. A token transfer with 50,000 gas, for example, needs 60,000 and pays for
    // 50,000.
    const neededGas = BigInt(token ? GAS.contractGas : generalGasOf(to));
    const hasFailed = gasLimit < neededGas;
    const gasUsed = hasFailed ? gasLimit : neededGas;
    // The replaced transaction will not be paid, so what it reserved is available again. The
    // sender must be able to cover the full limit at the highest price, though the recorded fee is
    // just `gasUsed * price`.
    const freed = replaced ? reservedBy(replaced, main.symbol) : 0n;
    const isCovered = ledger.balance(sender, main.symbol) + freed >= value + gasLimit * highestPrice;
    demand(isCovered, 'insufficient funds for gas * price + value');

    // A token transfer is addressed to the contract; the real recipient and the sum are in the
    // call data.
    const [recipient, sum] = token ? readTransferCall(data) : [to, value];
    const payment = { id: hash, sender, recipient, asset: token ?? main, sum, fee: gasUsed * price };
    // `nonceOf` reads the nonce back from here, and `rawOf` the raw transaction from `extra`, when
    // a later transaction wants to replace this one.
    const details = { nonce: String(nonce), gasUsed: String(gasUsed), gasPrice: String(price) };
    const accepted = { ...payment, hasFailed, extra: { signTransData: raw }, details };
    acceptPayment(ledger, main, accepted, now, undefined, replaced);
    return hash;
  }

  private sign(owner: Wallet, recipient: string, { asset, amount }: Gift): string {
    const { baseFee, chainId } = this.profile;
    // The asset must be one of this chain's symbols, or the destructuring throws.
    const { contract } = this.assets.find(({ symbol }) => symbol === asset)!;
    // One gas limit serves all cases, as 60,000 is the largest need. The maximum equals the base
    // fee and the tip is zero, which gives the lowest price that `broadcast` accepts.
    const transaction = Transaction.from({
      type: 2,
      chainId,
      nonce: this.ledger.countSentBy(owner.address),
      to: contract || recipient,
      value: contract ? 0 : amount,
      data: contract ? transferCall(recipient, amount) : '0x',
      gasLimit: GAS.contractGas,
      maxFeePerGas: baseFee,
      maxPriorityFeePerGas: 0,
    });
    // The signature covers the hash of all fields, so it has to be set after them.
    transaction.signature = owner.signingKey.sign(transaction.unsignedHash);
    return transaction.serialized;
  }

  send(recipient: string, gift: Gift): void {
    this.broadcast(this.sign(development, recipient, gift), Date.now());
  }

  /**
   * Needs no memo, because the nonce tells equal payouts apart. Signing does not reserve the
   * nonce: until the ledger's count moves on, the next payout gets the same one, so each should be
   * broadcast before the next is signed.
   */
  signPayout(recipient: string, gift: Gift): SignedTransfer {
    const transaction = this.sign(treasury, recipient, gift);
    return { id: this.read(transaction).hash, transaction };
  }

  /**
   * Decodes without judging: nonce, price and funds are checked in `broadcast`.
   */
  readTransfer(raw: unknown): Transfer {
    const { transaction, hash, sender, to, token } = this.read(String(raw));
    const [recipient, amount] = token ? readTransferCall(transaction.data) : [to, transaction.value];
    return { id: hash, sender, recipient, asset: (token ?? this.main).symbol, amount };
  }

  /**
   * A transaction that failed in its block gives undefined, like an unknown one, so callers never
   * take it for paid.
   */
  receiptOf(hash: string): Receipt | undefined {
    const entry = this.ledger.find(hash);
    if (!entry || hasFailedInBlock(entry)) return undefined;
    const { gasUsed, gasPrice } = entry.record.details as { gasUsed: string; gasPrice: string };
    return { isInBlock: entry.height !== null, feeInfo: { gasUsed, gasPrice } };
  }
}

/**
 * Converting first makes the comparison independent of the case in which the address was written.
 * A missing recipient counts as one without code.
 */
const generalGasOf = (recipient?: string) =>
  evmAddress(recipient) === ACCOUNT_WITH_CODE ? GAS_WITH_CODE : GAS.generalGas;

const nonceOf = ({ details }: OutsideRecord): number => Number((details as { nonce: string }).nonce);
const rawOf = ({ extra }: OutsideRecord): string => (extra as { signTransData: string }).signTransData;

/** The most of its sender's main asset that a waiting transaction can cost, fee included. */
const reservedBy = ({ asset, record }: StoredEntry<OutsideRecord>, main: string): bigint =>
  BigInt(record.fee) + (asset === main ? BigInt(record.value) : 0n);

/** Whether nodes replace the waiting transaction by the offered one: each gas price must be at least a tenth higher. */
function outbids(offered: Transaction, waiting: Transaction): boolean {
  // An old-style transaction has one gas price, which is compared as both maximum and tip.
  const prices = ({ gasPrice, maxFeePerGas, maxPriorityFeePerGas }: Transaction) => [
    maxFeePerGas ?? gasPrice ?? 0n,
    maxPriorityFeePerGas ?? gasPrice ?? 0n,
  ];
  // Division of bigints rounds down. A waiting maximum of 10 gwei demands 11, while a tip of 0
  // demands just 0. Raising one of the two prices is not enough if the other falls short.
  const least = prices(waiting).map((price) => (price * 11n) / 10n);
  return prices(offered).every((price, index) => price >= least[index]!);
}

/** Converts an address to its mixed-case form, in which the ledger stores it. */
function evmAddress(value: unknown): string | undefined {
  // Addresses and contracts are compared as plain strings, so each needs a single form. Lower case
  // is accepted, but mixed case with a wrong checksum gives undefined.
  return isAddress(value) ? getAddress(value) : undefined;
}
