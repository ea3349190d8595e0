import type { Page } from '@playwright/test';
import { sleep } from '#toolkit/deferred';

declare global {
  var isWorkHeld: boolean | undefined;
}

/** Simulates work in a sample: it takes a moment, or as long as the test holds it. */
export async function work(): Promise<void> {
  do await sleep(200);
  while (globalThis.isWorkHeld);
}

/** Holds or releases the work, because a busy machine would miss a state that only lasts a moment. */
export const holdWork = (page: Page, isHeld: boolean) =>
  page.evaluate((value) => void (globalThis.isWorkHeld = value), isHeld);
