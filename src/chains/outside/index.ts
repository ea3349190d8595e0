export { BinanceChainService, EthereumChainService } from './evm-chain-service';
export { TronChainService } from './tron-chain-service';
