import { spawn } from 'node:child_process';
import { parseArgs } from 'node:util';
import { command } from './command';

const { values } = parseArgs({ options: { port: { type: 'string', default: '4600' } } });
const OPERATOR_PORT = String(Number(values.port) + 1);

/** The operator for the app with live reload: `ng serve` passes requests under /operator on to it. */
const operator = ['operator/main.ts', '--port', OPERATOR_PORT, '--network', 'self', '--data', '.data/dev'];
const watched = spawn(process.execPath, ['--watch', '--import', 'tsx', ...operator], { stdio: 'inherit' });
try {
  await command(`ng serve --port ${values.port} --proxy-config tools/dev-proxy.mjs`, { OPERATOR_PORT });
} finally {
  watched.kill();
}
