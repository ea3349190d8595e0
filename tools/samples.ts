import { buildSamples } from './test-builds';

// `npm run samples -- --port 4620`
await buildSamples();
await import('../e2e/support/samples-server');
