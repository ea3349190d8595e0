import { defineConfig } from 'vitest/config';

/** Unit tests run on plain Node: what needs a page is tested in a real browser (see `e2e/`). */
export default defineConfig({
  test: {
    include: ['{src,operator,tools}/**/*.test.ts'],
    environment: 'node',
    // These say when to give up, not how fast a test must be: on a busy machine all takes ten times as long.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
  },
});
