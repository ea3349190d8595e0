import { Store } from '../../store';
import { BusyChain } from './busy-chain';

/** Makes blocks in the given folder until it is killed, and says so at the first. */
const chain = await BusyChain.start('homeChain', new Store(process.argv[2]));
for (;;) {
  await chain.goOn();
  process.stdout.write('.');
}
