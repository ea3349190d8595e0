import { command } from './command';

/** Live reload in English; the operator answers behind the same address, for the networks of development builds. */
await Promise.race([
  command('tsx watch operator/main.ts --port 4601 --network self'),
  command('ng serve --port 4600 --proxy-config tools/dev-proxy.json'),
]);
