import { buildTestSite } from './test-builds';

// Everything after `--` goes to the operator, as in `npm start -- --port 8080 --fresh`.
await buildTestSite();
const { port } = await import('#operator/main');
console.log(`Ravelin runs at http://localhost:${port}`);
