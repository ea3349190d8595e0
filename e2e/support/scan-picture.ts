import type { Page } from '@playwright/test';

/** On the scanner's page: reads a picture of the album. */
export async function scanPicture(page: Page, picture: string): Promise<void> {
  const chooser = page.waitForEvent('filechooser');
  await page.locator('w-scanner-page header button').last().click();
  await (await chooser).setFiles(picture);
}
