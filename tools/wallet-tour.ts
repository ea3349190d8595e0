/*
 * Drives the wallet's services in Node, without a page, through a full payment on each of three
 * chains. `walletTour` takes the services from one injector, creates a wallet from a new mnemonic
 * and hands each chain's service to `payOneCoin`, which pays, waits for the block and reads the
 * amount back from the recipient's history. Started as a script, it prints the results. The fake
 * IndexedDB is imported first, so that its globals exist when the later modules load.
 */
import 'fake-indexeddb/auto';
import { readFile } from 'node:fs/promises';
import { setTimeout as sleep } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import type { Injector } from '@angular/core';
import { ChainService } from '#chains/chain-service';
import { FIND_TRANS_TYPE } from '#chains/chain-contract';
import { GENESIS_READER, type InternalChainService } from '#chains/internal/internal-chain-service';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { AppEnvironment, Environment } from '#shell/framework/environment';
import { FeeError } from '#wallet/client/wallet-fetch-service';
import { MnemonicService } from '#wallet/keys/mnemonic-service';
import { WalletService } from '#wallet/services/wallet-service';
import { rootInjector } from '#wallet/testing/root-injector';

/** The app's services in this process, on the chains' "dev" networks. */
export function walletServices(server: string): Injector {
  // The own property shadows `SERVER_URL`; everything else is inherited from the test environment.
  const environment = Object.create(new AppEnvironment('test'), { SERVER_URL: { value: server } });
  // Resolved against the working directory, so the process must start in the one that holds `src`.
  const readGenesis = async (path: string) => JSON.parse(await readFile(`src${path}`, 'utf8')) as unknown;
  return rootInjector(
    { provide: Environment, useValue: environment },
    { provide: GENESIS_READER, useValue: readGenesis },
  );
}

export interface Stop {
  readonly chain: CHAIN_NAME;
  readonly address: string;
  /** The payment's amount in the chain's history. */
  readonly paid: string;
  readonly fee: string;
  /** The least fee that the operator named when it refused a lower one. */
  readonly askedFee?: string;
}

/** Makes an identity wallet, and pays a coin on three of its chains. The operator gives coins to new addresses. */
export async function walletTour(server: string): Promise<{ addresses: string[]; stops: Stop[] }> {
  const services = walletServices(server);
  const { mnemonic } = await services.get(MnemonicService).createMnemonic();
  await services
    .get(WalletService)
    .createMainWallet({ name: 'Tour', mnemonic, password: 'tour', passwordTips: '' });
  const { chainList } = await services.get(WalletService).getMainWalletInfo();
  const stops: Stop[] = [];
  for (const chain of [CHAIN_NAME.Ravelin, CHAIN_NAME.OrvaneV2, CHAIN_NAME.Pellor] as const) {
    const { address, symbol } = chainList.find((wallet) => wallet.chain === chain)!;
    const service = services.get(ChainService).getChainService(chain);
    stops.push({ chain, address, ...(await payOneCoin(service, address, symbol, mnemonic)) });
  }
  await services.get(WalletService).mainWalletSignOut();
  return { addresses: chainList.map(({ addressKey }) => addressKey), stops };
}

async function payOneCoin(
  service: InternalChainService,
  sendAddress: string,
  assetType: string,
  mainSecret: string,
) {
  // The suffix gives the recipient keys of its own, which the same mnemonic yields again.
  const { publicKey } = await service.createKeypair(`${mainSecret} and a friend`);
  const receiveAddress = await service.getAddressByPublicKeyString(Buffer.from(publicKey).toString('hex'));
  const payment = { sendAddress, receiveAddress, amount: await service.toUnit('1'), assetType, mainSecret };
  await service.getAddressBalance(sendAddress);

  const cheap = await service.createTransaction({ ...payment, fee: '1' });
  // The catch turns the refusal into a value, so that the tour goes on. If the broadcast succeeds
  // or fails with another error, `askedFee` stays undefined.
  const refusal = await service.broadcast(cheap.transaction).catch((error: unknown) => error);
  const { transaction, txId, fee } = await service.createTransaction(payment);
  await service.broadcast(transaction);
  // There is no limit here: a transaction that never gets into a block keeps this polling until
  // the caller gives up, as the test's timeout does.
  while (!(await service.hasTransactionInBlockById(txId))) await sleep(200);

  const query = { address: receiveAddress, findType: FIND_TRANS_TYPE.INTO, pageSize: 20 };
  const { list } = await service.getAssetTypeTrans(query);
  // Matched by id rather than position; if the payment is not among the 20 entries asked for, this
  // throws.
  const { asset } = list.find(({ signature }) => signature === txId)!.transaction;
  const { amount } = (asset as { transferAsset: { amount: string } }).transferAsset;
  return {
    paid: `${await service.fromUnit(amount)} ${assetType}`,
    fee,
    askedFee: refusal instanceof FeeError ? refusal.minFee : undefined,
  };
}

// False when a test imports the module, so that only a direct start runs the tour.
if (import.meta.url === pathToFileURL(process.argv[1] ?? '').href) {
  const { addresses, stops } = await walletTour(process.argv[2] ?? 'http://localhost:4600/operator');
  console.log(addresses.join('\n'));
  console.table(stops);
  // Ends the process even if timers or connections are still open.
  process.exit();
}
