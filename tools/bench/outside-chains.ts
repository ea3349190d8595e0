import { keccak256, Wallet } from 'ethers';
import { signTransaction } from '#chains/outside/web3-service';
import type { BenchRow } from './bench-row';

const privateKey = `0x${'46'.repeat(32)}`;
const transfer = {
  to: '0x3535353535353535353535353535353535353535',
  value: 10n ** 18n,
  gasLimit: 21_000n,
  maxFeePerGas: 21_500_000_000n,
  maxPriorityFeePerGas: 1_500_000_000n,
  chainId: 1n,
  nonce: 9n,
};

/** Does the same work as `signTransaction`: reads the key from its text, signs, and calculates the hash. */
async function withEthers(): Promise<string> {
  return keccak256(await new Wallet(privateKey).signTransaction({ ...transfer, type: 2, nonce: 9 }));
}

export const rows: readonly BenchRow[] = [
  {
    name: "sign an EIP-1559 transfer with a key's text, as ethers",
    ours: () => signTransaction({ ...transfer, data: '' }, privateKey),
    bare: withEthers,
    atMost: 1,
  },
];
