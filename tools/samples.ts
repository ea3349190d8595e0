import { parseArgs } from 'node:util';
import { command } from './command';

/** Builds the sample apps of the browser tests and serves them: `npm run samples -- --port 4620 --folder /tmp/mine`. */
const { values } = parseArgs({
  options: { port: { type: 'string', default: '4611' }, folder: { type: 'string', default: 'dist/samples' } },
});
await command(`ng build --configuration samples --output-path ${values.folder}`);
await command(`tsx e2e/support/samples-server.ts --port ${values.port} --folder ${values.folder}/browser`);
