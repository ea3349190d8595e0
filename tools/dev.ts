import { command } from './command';

/** Live reload in English; the operator answers behind the same address. */
await Promise.race([
  command('tsx watch operator/main.ts --port 4601'),
  command('ng serve --port 4600 --proxy-config tools/dev-proxy.json'),
]);
