import { getAddress, id, Interface, isAddress, Transaction, Wallet } from 'ethers';
import { DEVELOPMENT_SECRET } from '../../tools/genesis/settings';
import { Ledger } from '../ledger';
import { outsideAssets } from '../outside-assets';
import { amount, filled, get, post, Refusal, whole } from '../routes';
import type { Store } from '../store';
import type { OperatorChain } from './chain';
import { commonPaths, giftsOf, issuedOf, type OutsideRecord } from './outside-chain';

/** What tells the two chains apart. They are test networks: Goerli and that of the BNB Smart Chain. */
const profiles = {
  ETH: { prefix: '/wallet/eth', tokens: 'erc20', chainId: 5, forgeInterval: 15, baseFee: 10n ** 10n },
  BSC: { prefix: '/wallet/bsc', tokens: 'bep20', chainId: 97, forgeInterval: 3, baseFee: 5n * 10n ** 9n },
};

/** What a transfer of a token and of the main asset uses up. */
const GAS = { contractGas: 60_000, generalGas: 21_000 };

const contractInterface = new Interface(['function transfer(address to, uint256 amount)']);
/** The account that gives to newcomers and earns the fees. */
const development = new Wallet(id(DEVELOPMENT_SECRET));

/** Ethereum or BNB Smart Chain. Transactions are judged with another library than the one that the wallet signs with. */
export function evmChain(name: 'ETH' | 'BSC', store: Store): OperatorChain {
  const { prefix, tokens, chainId, forgeInterval, baseFee } = profiles[name];
  const assets = outsideAssets[name];
  const [main] = assets;
  const ledger = new Ledger<OutsideRecord>(name, store, development.address);
  ledger.begin(Date.now(), issuedOf(assets));

  const broadcast = (raw: string, now: number): string => {
    const transaction = decoded(raw);
    const { hash, from, to, nonce, value, gasLimit, data } = transaction;
    if (!hash || !from || !to) throw new Refusal('invalid sender');
    if (ledger.waits(hash)) return hash;
    if (transaction.chainId !== BigInt(chainId)) throw new Refusal('invalid chain id for signer');
    const next = ledger.sentBy(from);
    if (nonce !== next)
      throw new Refusal(`nonce too ${nonce < next ? 'low' : 'high'}: next nonce ${next}, tx nonce ${nonce}`);

    const highestPrice = transaction.maxFeePerGas ?? transaction.gasPrice ?? 0n;
    const wantedPrice = baseFee + (transaction.maxPriorityFeePerGas ?? highestPrice);
    const gasPrice = wantedPrice < highestPrice ? wantedPrice : highestPrice;
    if (gasPrice < baseFee) throw new Refusal(`max fee per gas less than block base fee ${baseFee}`);
    const token = assets.find(({ contract }) => contract === to);
    const gasUsed = BigInt(token ? GAS.contractGas : GAS.generalGas);
    if (gasLimit < gasUsed) throw new Refusal('intrinsic gas too low');
    if (ledger.balance(from, main.symbol) < value + gasLimit * highestPrice) {
      throw new Refusal('insufficient funds for gas * price + value');
    }
    const { symbol } = token ?? main;
    const [recipient, sum] = token ? transferOf(data) : [to, value];
    const fee = gasUsed * gasPrice;
    ledger.accept(
      {
        id: hash,
        sender: from,
        recipient,
        asset: symbol,
        movements: [
          { address: from, asset: main.symbol, amount: -fee },
          { address: development.address, asset: main.symbol, amount: fee },
          { address: from, asset: symbol, amount: -sum },
          { address: recipient, asset: symbol, amount: sum },
        ],
        record: {
          value: String(sum),
          fee: String(fee),
          extra: { signTransData: raw },
          details: { nonce: String(nonce), gasUsed: String(gasUsed), gasPrice: String(gasPrice) },
        },
      },
      now,
    );
    return hash;
  };

  const history = (path: string) =>
    post(
      `${prefix}/trans/${path}/history`,
      { address: evmAddress, 'contractaddress?': evmAddress, page: whole, offset: whole },
      ({ address, contractaddress = '', page, offset }) => {
        const asset = assets.find(({ contract }) => contract === contractaddress);
        const entries = asset ? ledger.history({ address, asset: asset.symbol }, offset, page) : [];
        const result = entries.map(({ id, sender, recipient, height, record: { value, details } }) => ({
          hash: id,
          from: sender,
          to: recipient,
          value,
          blockNumber: String(height),
          timeStamp: String(Math.floor(ledger.findBlock(height!)!.time / 1000)),
          tokenSymbol: asset!.symbol,
          tokenDecimal: String(asset!.decimals),
          ...details,
        }));
        return { status: result.length > 0 ? '1' : '0', result };
      },
    );

  const routes = [
    ...commonPaths(prefix, name, ledger, evmAddress),
    history('normal'),
    history(tokens),
    post(`${prefix}/balance/${tokens}`, { address: evmAddress, contractAddress: evmAddress }, (ask) => {
      const token = assets.find(({ contract }) => contract === ask.contractAddress);
      return String(token ? ledger.balance(ask.address, token.symbol) : 0);
    }),
    post(`${prefix}/trans/${tokens}/data`, { to: evmAddress, amount }, (ask) =>
      transferData(ask.to, ask.amount),
    ),
    get(`${prefix}/trans/count`, { address: evmAddress }, ({ address }) => ledger.sentBy(address)),
    get(`${prefix}/gasPrice`, {}, () => String(baseFee)),
    get(`${prefix}/baseGas`, {}, () => GAS),
    get(`${prefix}/getChainId`, {}, () => chainId),
    post(`${prefix}/trans/prep`, { from: evmAddress }, ({ from }) => ({
      ...GAS,
      gasPrice: String(baseFee),
      txCount: ledger.sentBy(from),
    })),
    get(`${prefix}/trans/query`, { txHash: filled }, ({ txHash }) => {
      const entry = ledger.find(txHash);
      return entry?.height ? { hash: entry.id, blockNumber: entry.height } : null;
    }),
    post(`${prefix}/trans/send`, { signTransData: filled }, ({ signTransData }, { now }) =>
      broadcast(signTransData, now),
    ),
    get(`${prefix}/block/query`, { blockNumber: whole }, ({ blockNumber }) => {
      const block = ledger.findBlock(blockNumber);
      return block ? { number: block.height, timestamp: Math.floor(block.time / 1000) } : null;
    }),
  ];

  return {
    name,
    ledger,
    forgeInterval,
    gifts: giftsOf(assets),
    decimals: main.decimals,
    routes,
    addressOf: evmAddress,
    send(recipient, { asset, amount }) {
      const { contract } = assets.find(({ symbol }) => symbol === asset)!;
      const transaction = Transaction.from({
        type: 2,
        chainId,
        nonce: ledger.sentBy(development.address),
        to: contract || recipient,
        value: contract ? 0 : amount,
        data: contract ? transferData(recipient, amount) : '0x',
        gasLimit: GAS.contractGas,
        maxFeePerGas: baseFee,
        maxPriorityFeePerGas: 0,
      });
      transaction.signature = development.signingKey.sign(transaction.unsignedHash);
      broadcast(transaction.serialized, Date.now());
    },
  };
}

/** Addresses are kept in their mixed-case form. */
function evmAddress(value: unknown): string | undefined {
  return isAddress(value) ? getAddress(value) : undefined;
}

function decoded(raw: string): Transaction {
  try {
    return Transaction.from(raw);
  } catch {
    throw new Refusal('rlp: this is no signed transaction');
  }
}

function transferData(recipient: string, amount: bigint): string {
  return contractInterface.encodeFunctionData('transfer', [recipient, amount]);
}

function transferOf(data: string): [recipient: string, amount: bigint] {
  try {
    const [recipient, amount] = contractInterface.decodeFunctionData('transfer', data);
    return [recipient, amount];
  } catch {
    throw new Refusal('execution reverted');
  }
}
