import { Injector, inject, Injectable, runInInjectionContext } from '@angular/core';
import { loadOnce } from '#toolkit/call-once';
import { EasyMap } from '#toolkit/collections';
import { createLazyProxy } from '#toolkit/lazy-proxy';
import type { ChainServiceInterface } from './chain-contract';
import { ChainConfigs } from './chain-configs';
import { loadCode } from './code-unavailable';
import type { InternalChainService } from './internal/internal-chain-service';
import type { BitcoinChainService } from './outside/bitcoin-chain-service';
import type { BinanceChainService, EthereumChainService, TronChainService } from './outside/index';
import { CHAIN_NAME, isInternalChain } from './vocabulary/chain-names';

interface OutsideServices {
  readonly [CHAIN_NAME.Tron]: TronChainService;
  readonly [CHAIN_NAME.Ethereum]: EthereumChainService;
  readonly [CHAIN_NAME.Binance]: BinanceChainService;
  readonly [CHAIN_NAME.Bitcoin]: BitcoinChainService;
}

/**
 * Chains without an entry in `OutsideServices` fall to the internal service: Tron gives
 * `TronChainService`, Ravelin gives `InternalChainService`. A union of chains gives the union of
 * their services.
 */
export type ServiceOf<Chain extends CHAIN_NAME> = Chain extends keyof OutsideServices
  ? OutsideServices[Chain]
  : InternalChainService;

/**
 * Creates one service for each chain. Before its first call, a service has only its settings: the code for keys,
 * signatures and requests is not part of the app's first page.
 */
@Injectable({ providedIn: 'root' })
export class ChainServiceLoader {
  private readonly injector = inject(Injector);
  private readonly configs = inject(ChainConfigs);
  private readonly loaders = new EasyMap((chain: CHAIN_NAME) => loadOnce(() => this.create(chain)));
  private readonly standIns = new EasyMap((chain: CHAIN_NAME) =>
    createLazyProxy(this.loaders.forceGet(chain), undefined, { config: this.configs.get(chain) }),
  );

  get<Chain extends CHAIN_NAME>(chain: Chain): ServiceOf<Chain> {
    // The map's type does not link a chain to its class, so this cast holds only while `create`
    // and `OutsideServices` agree.
    return this.standIns.forceGet(chain) as ServiceOf<Chain>;
  }

  /** Loads the service of a chain. Throws if its code cannot be loaded now. */
  load(chain: CHAIN_NAME): Promise<ChainServiceInterface> {
    return this.loaders.forceGet(chain)();
  }

  private async create(chain: CHAIN_NAME): Promise<ChainServiceInterface> {
    if (isInternalChain(chain)) {
      const { InternalChainService } = await loadCode(import('./internal/internal-chain-service'));
      // This class takes the chain as an argument, so it is built by hand. The injection context
      // must be entered again, because none lasts beyond the `await`.
      return runInInjectionContext(this.injector, () => new InternalChainService(chain));
    }
    if (chain === CHAIN_NAME.Bitcoin) {
      const { BitcoinChainService } = await loadCode(import('./outside/bitcoin-chain-service'));
      return this.injector.get<ChainServiceInterface>(BitcoinChainService);
    }
    const { BinanceChainService, EthereumChainService, TronChainService } = await loadCode(
      import('./outside/index'),
    );
    // Both branches above have returned, so three chains remain. Another outside chain needs an
    // entry here or its own branch.
    const types = {
      [CHAIN_NAME.Tron]: TronChainService,
      [CHAIN_NAME.Ethereum]: EthereumChainService,
      [CHAIN_NAME.Binance]: BinanceChainService,
    };
    return this.injector.get<ChainServiceInterface>(types[chain]);
  }
}
