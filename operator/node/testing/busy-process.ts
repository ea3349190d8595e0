import { Store } from '../../store';
import { BusyChain } from './busy-chain';

/** Makes blocks in the given folder until it is killed. Prints a dot for each, so that the test sees that it runs. */
const chain = await BusyChain.start('homeChain', new Store(process.argv[2]));
for (;;) {
  await chain.goOn();
  process.stdout.write('.');
}
