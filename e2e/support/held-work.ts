import type { Page } from '@playwright/test';
import { sleep } from '#toolkit/deferred';

declare global {
  var isWorkHeld: boolean | undefined;
}

/** What a sample pretends to do: it takes a moment, or as long as the test looks at it. */
export async function work(): Promise<void> {
  do await sleep(200);
  while (globalThis.isWorkHeld);
}

/** A busy machine would look too late at what takes a moment: it goes on when the test has seen it. */
export const holdWork = (page: Page, isHeld: boolean) =>
  page.evaluate((value) => void (globalThis.isWorkHeld = value), isHeld);
