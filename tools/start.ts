import { readOptions } from '#operator/options';
import { buildTestSite } from './test-builds';

// The operator takes the options, as in `npm start -- --port 8080 --fresh`. This script also reads them, so that an
// unknown one fails before the build.
readOptions();
await buildTestSite();
const { port } = await import('#operator/main');
console.log(`Ravelin runs at http://localhost:${port}`);
