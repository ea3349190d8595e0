/*
 * Turns the command line into the options of `startOperator`, converting numbers from text, while
 * `readCommandLine` does the parsing for any table of options and ends the process when it cannot
 * return values.
 */
import { parseArgs, type ParseArgsOptionsConfig } from 'node:util';
import type { ChainNetwork } from '#chains/vocabulary/genesis-identities';
import type { OperatorOptions } from './operator';

const HELP = `npm start -- [options]
  --port 4600            of localhost
  --fresh                begins anew, without the ledgers of earlier runs
  --data .data           the folder of the ledgers
  --site dist            the folder of the built site
  --forge-interval 15    seconds from block to block, in place of each chain's own
  --network dev          of the internal chains`;

export function readOptions(): OperatorOptions {
  const values = readCommandLine(HELP, {
    port: { type: 'string', default: '4600' },
    site: { type: 'string', default: 'dist' },
    data: { type: 'string', default: '.data' },
    fresh: { type: 'boolean' },
    'forge-interval': { type: 'string' },
    network: { type: 'string', default: 'dev' },
  });
  // Without `--forge-interval` the value stays undefined, which lets `startOperator` fall back on
  // each chain's own interval.
  return {
    port: Number(values.port),
    site: values.site,
    data: values.data,
    fresh: values.fresh,
    forgeInterval: values['forge-interval'] ? Number(values['forge-interval']) : undefined,
    network: values.network as ChainNetwork,
  };
}

/** Reads the command line. After `--help` and for unknown options, prints the help and ends the process. */
export function readCommandLine<const Options extends ParseArgsOptionsConfig>(
  help: string,
  options: Options,
) {
  // Has to come before the parsing: `--help` is not in the table, so `parseArgs` would reject it
  // as unknown.
  if (process.argv.includes('--help')) {
    console.log(help);
    process.exit(0);
  }
  try {
    return parseArgs({ options }).values;
  } catch (error) {
    console.error(`${(error as Error).message}\n\n${help}`);
    // Exit code 1 lets a calling script tell a wrong option from a request for help, which ends
    // with 0.
    process.exit(1);
  }
}
