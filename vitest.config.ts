import { defineConfig } from 'vitest/config';

/** Unit tests run on plain Node: what needs a page is tested in a real browser (see `e2e/`). */
export default defineConfig({
  test: {
    include: ['{src,operator,tools}/**/*.test.ts'],
    environment: 'node',
    testTimeout: 20_000,
  },
});
