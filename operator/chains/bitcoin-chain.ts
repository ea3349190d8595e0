/*
 * Keeps a small Bitcoin test network as facts in the store and answers an indexer's questions
 * about it. A request comes in by the route, and `answer` picks the reply by its path.
 * Transactions arise in `give`, which makes coins from nothing, or in `broadcast`, which checks
 * them first; both record them through `keep`. A broadcast one waits until `forge` puts it in a
 * block. Asking about a valid address that has no history is enough to create its gift, so even
 * reading can write.
 */
import { randomBytes } from 'node:crypto';
import { Transaction } from 'bitcoinjs-lib';
import { attempt, demand, filled, post, Refusal, type Route } from '../routes';
import type { Store } from '../store';
import { addressOfScript, checkInput, scriptOfAddress } from './bitcoin-scripts';

/** An input or output of a transaction; amounts are satoshi. */
interface End {
  /**
   * Missing if the script is of a kind that has no address here; such an output can't be spent on
   * this chain.
   */
  readonly address?: string;
  readonly value: string;
}

interface StoredTransaction {
  readonly txid: string;
  readonly hex: string;
  /** -1 while it waits for a block. */
  readonly height: number;
  /** Seconds since 1970. */
  readonly time: number;
  /**
   * Copies of the outputs that are spent, so the fee can be told without looking up older
   * transactions. Empty for coins made by `give`.
   */
  readonly inputs: readonly End[];
  readonly outputs: readonly End[];
}

/** The gift to a new address: one whole coin, in two outputs. */
const GIFT = [60_000_000n, 40_000_000n];
/** The fee that the indexer recommends: BTC for 1000 bytes. */
const FEE_ESTIMATE = '0.00003000';
/** The lowest fee that the chain accepts, in satoshi per virtual byte. */
const LEAST_FEE_RATE = 1;
/** The smallest output that the chain accepts, in satoshi. Smaller ones are refused as dust. */
const LEAST_OUTPUT = 294n;

/**
 * Bitcoin's test network, as far as a wallet sees it: outputs, and the indexer behind the operator's proxy. Reads and
 * hashes transactions with another library than the one that the wallet signs with.
 */
export class BitcoinChain {
  readonly forgeInterval = 10;
  readonly routes: readonly Route[] = [
    post('/wallet/btc/blockbook', { url: filled, method: filled }, ({ url, method }) => {
      // This is the method of the request to the indexer, not of the one to this route.
      demand(method === 'GET', `The indexer knows no ${method}`);
      // The url is a path with a query. The host is there because URL can't parse a bare path.
      return this.answer(new URL(url, 'http://indexer'));
    }),
  ];

  constructor(private readonly store: Store) {}

  /** Answers a request to version 2 of the indexer's API. */
  private answer({ pathname, searchParams }: URL): unknown {
    // "/api/v2/utxo/abc" gives the question "utxo" and the argument "abc". A path that doesn't fit
    // leaves all of them undefined and ends in the default case; that includes a question without
    // an argument.
    const [, version, question, argument = ''] = /^\/api\/(v2)\/(\w+)\/(.+)$/.exec(pathname) ?? [];
    const value = decodeURIComponent(argument);
    switch (version && question) {
      case 'address':
        return this.addressRecord(value, Number(searchParams.get('page') ?? 1), searchParams);
      case 'utxo':
        return this.outputsOf(value);
      case 'tx':
        return this.shown(this.find(value) ?? refuse(`Transaction '${value}' not found`));
      case 'estimatefee':
        return FEE_ESTIMATE;
      case 'sendtx':
        try {
          return { result: this.broadcast(value, Date.now()) };
        } catch (error) {
          // A refused transaction is an ordinary answer with an error in it. Anything else that is
          // thrown is no verdict on the transaction and goes on to the caller.
          if (error instanceof Refusal) return { error: `-26: ${error.message}` };
          throw error;
        }
      default:
        return refuse(`The indexer knows no ${pathname}`);
    }
  }

  private addressRecord(address: string, wantedPage: number, query: URLSearchParams) {
    if (!scriptOfAddress(address)) return { error: `Invalid address '${address}'` };
    // Comes before the reads, so a new address already shows its gift in this answer.
    this.welcome(address);
    const unspent = this.outputsOf(address);
    const history = this.fact<string[]>(`history ${address}`) ?? [];
    const pageSize = Number(query.get('pageSize') ?? 1000);
    const totalPages = Math.ceil(history.length / pageSize) || 1;
    // A page beyond the end gives the last one again, and `page` in the answer tells which it is.
    // `keep` appends to the history, so it is reversed to show the newest first: of five entries
    // with page size 2, page 2 holds the third and second oldest.
    const page = Math.min(wantedPage, totalPages);
    return {
      address,
      balance: String(unspent.reduce((sum, { value }) => sum + BigInt(value), 0n)),
      txs: history.length,
      page,
      totalPages,
      transactions:
        query.get('details') === 'txs'
          ? history
              .toReversed()
              .slice((page - 1) * pageSize, page * pageSize)
              .map((txid) => this.shown(this.find(txid)!))
          : undefined,
    };
  }

  private outputsOf(address: string) {
    this.welcome(address);
    // The space at the end of the prefix closes the address; what follows it is "txid:index".
    // Spent outputs are still there with the value null and are left out.
    return this.store.facts<string | null>('BTC', `output ${address} `).flatMap(([point, value]) => {
      if (value === null) return [];
      const [txid, vout] = point.split(':');
      const { height } = this.find(txid)!;
      // A waiting transaction has height -1 here, but its outputs are shown with height 0.
      return [{ txid, vout: Number(vout), value, height: Math.max(height, 0) }];
    });
  }

  private shown({ txid, hex, height, time, inputs, outputs }: StoredTransaction) {
    const ends = (list: readonly End[]) =>
      list.map(({ address, value }, n) => ({
        n,
        value,
        addresses: address ? [address] : null,
        isAddress: !!address,
      }));
    const sum = (list: readonly End[]) => list.reduce((total, { value }) => total + BigInt(value), 0n);
    // New coins have no inputs. Without this case a gift of one coin would show a fee of
    // -100000000.
    const fees = inputs.length ? String(sum(inputs) - sum(outputs)) : '0';
    return { txid, vin: ends(inputs), vout: ends(outputs), blockHeight: height, blockTime: time, fees, hex };
  }

  /** Accepts a transaction for the next block. If it throws, nothing has changed. */
  broadcast(hex: string, now: number): string {
    const transaction = attempt(() => Transaction.fromHex(hex), 'TX decode failed');
    const txid = transaction.getId();
    // Must come before the inputs are looked at: those of a known transaction are already spent,
    // so sending it again would be refused.
    if (this.find(txid)) return txid;
    const points = transaction.ins.map(({ hash, index }) => {
      // An input holds the hash in the reverse byte order of the txid that people see.
      const made = Buffer.from(hash).reverse().toString('hex');
      const { address, value } = this.find(made)?.outputs[index] ?? {};
      const point = `output ${address} ${made}:${index}`;
      // A spent output is null and an unknown one undefined; both fail here. Outputs of a
      // transaction that still waits can be spent.
      demand(address && value && this.fact<string>(point), 'bad-txns-inputs-missingorspent');
      return { point, address, value };
    });
    // Nothing is marked as spent yet, so an output named twice passes the test above and would
    // count twice in the sum.
    demand(new Set(points.map(({ point }) => point)).size === points.length, 'bad-txns-inputs-duplicate');
    // All spent outputs are gathered before the first check, because a taproot signature covers
    // the scripts and values of every input.
    const spent = points.map(({ address, value }) => ({
      script: scriptOfAddress(address)!,
      value: BigInt(value),
    }));
    spent.forEach((_, index) => checkInput(transaction, index, spent));

    const outputs = transaction.outs.map(({ script, value }) => {
      // Holds for each output, also for those without an address.
      demand(value >= LEAST_OUTPUT, 'dust');
      return { address: addressOfScript(script), value: String(value) };
    });
    const total = (amounts: readonly { value: bigint }[]) =>
      amounts.reduce((sum, { value }) => sum + value, 0n);
    const fee = total(spent) - total(transaction.outs);
    demand(fee >= 0n, 'bad-txns-in-belowout');
    const least = transaction.virtualSize() * LEAST_FEE_RATE;
    // A transaction of 141 virtual bytes needs 141 satoshi; with 140 it is refused.
    demand(fee >= BigInt(least), `min relay fee not met, ${fee} < ${least}`);

    const inputs = points.map(({ address, value }) => ({ address, value }));
    // The first write comes after the last check, and all writes happen together or not at all.
    this.store.atomically(() => {
      // Null marks the output as spent.
      for (const { point } of points) this.setFact(point, null);
      this.keep({ txid, hex, height: -1, time: Math.floor(now / 1000), inputs, outputs });
      this.setFact('waiting', [...(this.fact<string[]>('waiting') ?? []), txid]);
    });
    return txid;
  }

  /** Makes the next block from all waiting transactions. */
  forge(now: number): void {
    this.store.atomically(() => {
      // Read once, so the whole block shares one height. The height grows even if nothing waits:
      // the first call goes from 1 to 2.
      const height = this.height + 1;
      for (const txid of this.fact<string[]>('waiting') ?? []) {
        this.setFact(`tx ${txid}`, { ...this.find(txid)!, height, time: Math.floor(now / 1000) });
      }
      this.setFact('waiting', []);
      this.setFact('height', height);
    });
  }

  /** Creates new coins, which are in a block at once, with an output for each value. */
  give(address: string, values: readonly bigint[]): void {
    const transaction = new Transaction();
    // The random input gives each gift its own txid. Otherwise equal gifts to one address would
    // have the same txid, and the second would overwrite the first.
    transaction.addInput(randomBytes(32), 0xffffffff);
    // The address must be one that `scriptOfAddress` knows; `welcome` tests this before it calls.
    for (const value of values) transaction.addOutput(scriptOfAddress(address)!, value);
    const outputs = values.map((value) => ({ address, value: String(value) }));
    const [txid, hex] = [transaction.getId(), transaction.toHex()];
    const time = Math.floor(Date.now() / 1000);
    this.store.atomically(() => this.keep({ txid, hex, height: this.height, time, inputs: [], outputs }));
  }

  /** Gives coins to a new address. */
  private welcome(address: string): void {
    // Looks at the history, not at the balance, so an address that has spent everything gets no
    // second gift.
    if (scriptOfAddress(address) && !this.fact(`history ${address}`)) this.give(address, GIFT);
  }

  /**
   * Makes several writes that belong together, so callers wrap it in `atomically`.
   */
  private keep(transaction: StoredTransaction): void {
    const { txid, inputs, outputs } = transaction;
    this.setFact(`tx ${txid}`, transaction);
    outputs.forEach(({ address, value }, n) => {
      if (address) this.setFact(`output ${address} ${txid}:${n}`, value);
    });
    // The set lists a transaction once for an address that both pays and gets change.
    for (const address of new Set([...inputs, ...outputs].map((end) => end.address))) {
      const key = `history ${address}`;
      if (address) this.setFact(key, [...(this.fact<string[]>(key) ?? []), txid]);
    }
  }

  private get height(): number {
    return this.fact<number>('height') ?? 1;
  }

  private find(txid: string): StoredTransaction | undefined {
    return this.fact(`tx ${txid}`);
  }

  private fact<T>(key: string): T | undefined {
    return this.store.fact<T>('BTC', key);
  }

  private setFact(key: string, value: unknown): void {
    this.store.setFact('BTC', key, value);
  }
}

/**
 * As it returns `never`, it can stand after `??` without changing the type of the expression.
 */
function refuse(message: string): never {
  throw new Refusal(message);
}
