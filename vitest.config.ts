import { defineConfig } from 'vitest/config';

/** Unit tests run in plain Node. Tests that need a page run in a real browser (see `e2e/`). */
export default defineConfig({
  test: {
    include: ['{src,operator,tools}/**/*.test.ts'],
    environment: 'node',
    // When to give up, not how fast a test must be: on a busy machine, everything can take ten times as long.
    testTimeout: 120_000,
    hookTimeout: 120_000,
    expect: { poll: { timeout: 30_000 } },
  },
});
