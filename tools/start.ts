import { buildSite } from './build';

// Everything after `--` goes to the operator, as in `npm start -- --port 8080 --fresh`.
await buildSite('test');
await import('#operator/main');
