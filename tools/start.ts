import { readOptions } from '#operator/options';
import { buildTestSite } from './test-builds';

// Everything after `--` goes to the operator, as in `npm start -- --port 8080 --fresh`. What it cannot take is said at once.
readOptions();
await buildTestSite();
const { port } = await import('#operator/main');
console.log(`Ravelin runs at http://localhost:${port}`);
