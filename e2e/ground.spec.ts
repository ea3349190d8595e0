import { expect, test, type Page } from '@playwright/test';

const firstPage = (page: Page) => page.locator('ravelin-app');

for (const [tag, locale, text] of [
  ['en-US', 'en-US', 'Welcome'],
  ['zh-TW', 'zh-Hant', '歡迎'],
  ['zh-CN', 'zh-Hans', '欢迎'],
] as const) {
  test.describe(tag, () => {
    test.use({ locale: tag });

    test(`the site starts in ${locale}, also at an inner path`, async ({ page }) => {
      await page.goto('/');
      await expect(firstPage(page)).toContainText(text);
      await expect(page.locator('html')).toHaveAttribute('lang', locale);

      await page.goto('/wallet/tabs');
      await expect(firstPage(page)).toContainText(text);
    });
  });
}
