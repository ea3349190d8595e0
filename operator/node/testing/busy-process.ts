import { Store } from '../../store';
import { BusyChain } from './busy-chain';

// Makes blocks in the given folder until the process is killed. Prints a dot for each, by which the test sees them.
const chain = await BusyChain.start('homeChain', new Store(process.argv[2]));
for (;;) {
  await chain.goOn();
  process.stdout.write('.');
}
