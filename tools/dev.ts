import { spawn } from 'node:child_process';
import { command } from './command';

/** Live reload in English; the operator answers behind the same address, for the networks of development builds. */
const operator = ['operator/main.ts', '--port', '4601', '--network', 'self', '--data', '.data/dev'];
const watched = spawn(process.execPath, ['--watch', '--import', 'tsx', ...operator], { stdio: 'inherit' });
try {
  await command('ng serve --port 4600 --proxy-config tools/dev-proxy.json');
} finally {
  watched.kill();
}
