import { once } from 'node:events';
import type { AddressInfo } from 'node:net';
import {
  genesisIdentities,
  type ChainNetwork,
  type InternalChain,
} from '#chains/vocabulary/genesis-identities';
import { version } from '../package.json';
import { BitcoinChain } from './chains/bitcoin-chain';
import { captchaRoutes } from './captcha';
import type { ChainLedger, OperatorChain } from './chains/chain';
import { EvmChain } from './chains/evm-chain';
import { larkspireChain } from './chains/internal-chain';
import { TronChain } from './chains/tron-chain';
import { deskRoutes } from './desk';
import { deviceRoutes, Devices } from './devices';
import { Faucet } from './faucet';
import { operatorServer } from './http-server';
import { outsideAssets } from './chains/outside-assets';
import { openPayments } from './payments/payments';
import { propertyRoutes } from './properties';
import { Bare, filled, get, listOf, post, read, record, type Route } from './routes';
import { siteServer } from './site';
import { Store } from './store';
import type { Switches } from './switches';

export interface OperatorOptions {
  /** The port of localhost. With 0, the system chooses a free port. */
  readonly port: number;
  /** The folder of the built site. */
  readonly site: string;
  /** The folder of the database. */
  readonly data: string;
  /** Deletes the database and starts new chains. */
  readonly fresh?: boolean;
  /**
   * Seconds from block to block while transactions wait, and between the operator's checks of payment orders, in place
   * of the usual ones.
   */
  readonly forgeInterval?: number;
  /** The network of the internal chains that this operator runs. */
  readonly network?: ChainNetwork;
}

/** Starts the operator, which runs until `stop` is called. */
export async function startOperator({
  port,
  site,
  data,
  fresh,
  forgeInterval,
  network = 'dev',
}: OperatorOptions): Promise<Operator> {
  const store = new Store(data, fresh);
  const internal = (Object.keys(genesisIdentities) as InternalChain[]).map((chain) =>
    larkspireChain(chain, network, store, forgeInterval),
  );
  const chains: OperatorChain[] = [
    ...(await Promise.all(internal)),
    new EvmChain('ETH', store),
    new EvmChain('BSC', store),
    new TronChain(store),
  ];
  const bitcoin = new BitcoinChain(store);
  const faucet = new Faucet(chains);
  const common: { switches: Switches } = { switches: {} };
  const devices = new Devices(store);
  const payments = await openPayments(store, chains, devices);
  const routes = [
    ...chains.flatMap((chain) => chain.routes.map((route) => welcoming(route, faucet))),
    ...bitcoin.routes,
    ...commonRoutes(chains),
    ...deviceRoutes(store, devices, faucet),
    ...payments.routes,
    ...propertyRoutes(chains),
    ...captchaRoutes,
    ...deskRoutes(chains, faucet, common),
  ];
  const server = operatorServer(routes, () => common.switches, siteServer(site));
  server.on('upgrade', (request, socket, head) => {
    const chain = chains.find(({ name }) => request.url === `/operator/peers/${name}`);
    if (chain?.entrance) chain.entrance.admit(request, socket, head);
    else socket.destroy();
  });
  await once(server.listen(port, 'localhost'), 'listening');

  /** The blocks that `forge` is making. A slow chain skips a block rather than make two at once. */
  const underWay = new Map<Forging, Promise<void>>();
  const forge = (ledger: Forging) => {
    if (ledger.isIdle || underWay.has(ledger)) return;
    const make = async () => ledger.forge(Date.now());
    const block = make()
      .catch((error: unknown) => console.error('No block', error))
      .finally(() => underWay.delete(ledger));
    underWay.set(ledger, block);
  };
  // Makes a block at once on EVM chains and Tron, and on internal chains where a transaction waits. Other
  // internal chains wait for a transaction, or for a wallet that asks for the last block.
  for (const { ledger } of chains) forge(ledger);
  await Promise.all(underWay.values());
  const forging = [...chains, { ledger: bitcoin, forgeInterval: bitcoin.forgeInterval }].map((chain) =>
    setInterval(() => forge(chain.ledger), 1000 * (forgeInterval ?? chain.forgeInterval)),
  );
  const paying = setInterval(() => void payments.advance(), 1000 * (forgeInterval ?? 1));
  return {
    port: (server.address() as AddressInfo).port,
    chains,
    advanceOrders: () => payments.advance(),
    async stop() {
      forging.forEach(clearInterval);
      clearInterval(paying);
      for (const { entrance } of chains) entrance?.close();
      server.close();
      server.closeAllConnections();
      await once(server, 'close');
      // Waits for the timers' blocks, and for a last run of the payment orders: both write to the store. A block that
      // a request has started may fail, because the store closes meanwhile.
      await Promise.all([payments.advance(), ...underWay.values()]);
      store.close();
    },
  };
}

export interface Operator {
  readonly port: number;
  readonly chains: readonly OperatorChain[];
  /** Carries out the next steps of all payment orders, as the operator's own timer does. */
  advanceOrders(): Promise<void>;
  stop(): Promise<void>;
}

type Forging = Pick<ChainLedger, 'forge' | 'isIdle'>;

/** Lets the faucet give coins to a new address before some of the routes read its balance. */
function welcoming(route: Route, faucet: Faucet): Route {
  if (!/\/(balance|address\/asset|account\/balance\/v2)$/.test(route.path)) return route;
  return {
    ...route,
    async answer(args, context) {
      if (typeof args['address'] === 'string') await faucet.welcome(args['address']);
      return route.answer(args, context);
    },
  };
}

/** The wallet server's routes that serve several chains, and the files about the newest version. */
function commonRoutes(chains: readonly OperatorChain[]): Route[] {
  return [
    post('/wallet/chainData/multiGetAssetInfo', { queryParams: listOf(record) }, ({ queryParams }) =>
      queryParams.map((query) => {
        const { chainName, address } = read(query, { chainName: filled, address: filled });
        const chain = chains.find(({ name }) => name === chainName);
        const owner = chain?.addressOf(address);
        const amount = chain && owner ? chain.ledger.balance(owner, chain.coins[0].asset) : 0n;
        return { chainName, address, amount: String(amount), decimals: chain?.coins[0].decimals };
      }),
    ),
    get('/wallet/contractTokenInfo/getTokenInfo', { chainName: filled, contractAddress: filled }, (args) => {
      const [, assets] = Object.entries(outsideAssets).find(([chain]) => chain === args.chainName) ?? [];
      const contract = args.contractAddress.toLowerCase();
      return assets?.find((asset) => asset.contract.toLowerCase() === contract);
    }),
    ...['en-US', 'zh-Hans', 'zh-Hant'].map((language) =>
      get(`/version/${language}.json`, {}, () => new Bare({ version, force: false })),
    ),
  ];
}
