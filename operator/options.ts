import { parseArgs } from 'node:util';
import type { ChainNetwork } from '#chains/vocabulary/genesis-identities';
import type { OperatorOptions } from './operator';

const HELP = `npm start -- [options]
  --port 4600            of localhost
  --fresh                begins anew, without the ledgers of earlier runs
  --data .data           the folder of the ledgers
  --site dist            the folder of the built site
  --forge-interval 15    seconds from block to block, in place of each chain's own
  --network dev          of the internal chains`;

/** Reads the command line. Ends the process after `--help`, and for unknown options. */
export function readOptions(): OperatorOptions {
  try {
    const { values } = parseArgs({
      options: {
        port: { type: 'string', default: '4600' },
        site: { type: 'string', default: 'dist' },
        data: { type: 'string', default: '.data' },
        fresh: { type: 'boolean' },
        'forge-interval': { type: 'string' },
        network: { type: 'string', default: 'dev' },
        help: { type: 'boolean' },
      },
    });
    if (values.help) {
      console.log(HELP);
      process.exit(0);
    }
    return {
      port: Number(values.port),
      site: values.site,
      data: values.data,
      fresh: values.fresh,
      forgeInterval: values['forge-interval'] ? Number(values['forge-interval']) : undefined,
      network: values.network as ChainNetwork,
    };
  } catch (error) {
    console.error(`${(error as Error).message}\n\n${HELP}`);
    process.exit(1);
  }
}
