import { parseArgs } from 'node:util';
import type { ChainNetwork } from '#chains/vocabulary/genesis-identities';
import { startOperator } from './operator';

const { values } = parseArgs({
  options: {
    port: { type: 'string', default: '4600' },
    site: { type: 'string', default: 'dist' },
    data: { type: 'string', default: '.data' },
    fresh: { type: 'boolean' },
    'forge-interval': { type: 'string' },
    network: { type: 'string', default: 'dev' },
  },
});
export const { port } = await startOperator({
  port: Number(values.port),
  site: values.site,
  data: values.data,
  fresh: values.fresh,
  forgeInterval: values['forge-interval'] ? Number(values['forge-interval']) : undefined,
  network: values.network as ChainNetwork,
});
console.log(`The local operator, its faucet and its switches: http://localhost:${port}/operator/`);
