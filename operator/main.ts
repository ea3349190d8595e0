/*
 * Starts the operator and prints its address, from which `load.ts` reads the port.
 */
import { startOperator } from './operator';
import { readOptions } from './options';

export const { port } = await startOperator(readOptions());
console.log(`The local operator, its faucet and its switches: http://localhost:${port}/operator/`);
