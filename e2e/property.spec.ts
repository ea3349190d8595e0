/*
 * Checks the DP tab of the asset list against server answers that setTroubles alters, delays or
 * cuts off. A trouble is set before the action that sends the request, and the next setTroubles
 * call replaces it. The second test builds on its own earlier steps: it loads a list, makes the
 * server fail over it, and then changes wallets while an answer is still on its way.
 */
import { expect, test, type Page } from '@playwright/test';
import { createWallet, setTroubles, switchWallet } from './support/new-wallet';
import { pullDown } from './support/touch';

const shown = (page: Page) => page.getByTestId('assets');
const collection = (page: Page) => shown(page).getByRole('button', { name: /^ravelinarts/ });

test('shows the digital property of an address: collections, their entities, and the details of each', async ({
  page,
}) => {
  await createWallet(page);
  await expect(shown(page).getByRole('tab')).toHaveCount(0); // Pellor's has none
  await switchWallet(page, 'RVLN');
  // Changes the type of the first entity only. That one then opens its details page, while the
  // second, left as it was, opens the list of its edition.
  await setTroubles(page, { paths: '/center/dpSet', result: { 'dataList.0.type': 1 } });
  await shown(page).getByRole('tab', { name: 'DP' }).click();
  await collection(page).click();
  const entities = page.locator('w-entity-list').getByRole('listitem');
  await expect(entities).toHaveCount(3);

  await entities.first().click();
  const details = page.locator('w-home-entity-details-page');
  await expect(details).toContainText('Limited edition DP');
  await expect(details).toContainText('m_ravelinarts_finch');
  await details.getByRole('button', { name: 'Back' }).click();

  await entities.nth(1).click();
  const edition = page.locator('w-home-entity-list-page');
  await expect(edition).toContainText('3 in this edition');
  await expect(edition.getByRole('listitem')).toHaveCount(3);
  await edition.getByRole('button', { name: 'Back' }).click();

  await shown(page).getByRole('button', { name: 'Search DP' }).click();
  await shown(page).getByRole('textbox').fill('heron');
  await shown(page).getByRole('textbox').press('Enter');
  await expect(collection(page)).toContainText('1');
  await shown(page).getByRole('textbox').fill('nothing such');
  await shown(page).getByRole('textbox').press('Enter');
  await expect(shown(page)).toContainText('No DP found');
});

test('keeps what it shows when the server fails, and shows nothing of another wallet', async ({ page }) => {
  await createWallet(page);
  await switchWallet(page, 'RVLN');
  await setTroubles(page, { paths: '/center', offline: true });
  await shown(page).getByRole('tab', { name: 'DP' }).click();
  // A locator is looked up anew at each use, so this one serves all the failures below.
  const failure = shown(page).getByRole('alert');
  await expect(failure).toBeVisible();
  await setTroubles(page, {});
  await shown(page).getByRole('button', { name: 'Try again' }).click();
  await expect(collection(page)).toContainText('3');

  await setTroubles(page, { paths: '/center', offline: true });
  await pullDown(page);
  await expect(failure).toBeVisible();
  // The count from the earlier answer stays next to the alert.
  await expect(collection(page)).toContainText('3');

  // The answer for the first wallet comes late, when the second one is shown. It must not replace the second one's
  // property.
  await setTroubles(page, { paths: '/center', slow: 3000, result: { 'dataList.0.name': 'too late' } });
  await pullDown(page);
  // Must come after the pull: the first wallet's request has to start under the slow setting, and
  // the second wallet's under this one.
  await setTroubles(page, { paths: '/center', result: { 'dataList.0.name': 'in time' } });
  await switchWallet(page, 'VRLX');
  await expect(shown(page)).toContainText('in time');
  // Longer than the delay of 3000 ms, so the late answer has come by the next check. Without the
  // wait, that check would pass too early to prove anything.
  await page.waitForTimeout(3500);
  await expect(shown(page)).not.toContainText('too late');

  // If the rest of a short list cannot be loaded, only the user repeats the request.
  await page.setViewportSize({ width: 390, height: 1900 });
  let failures = 0;
  await page.route('**/center/dpSet/**', async (route) => {
    const { page: part } = route.request().postDataJSON() as { page: number };
    const response = await route.fetch(); // takes long enough for the spinner to be drawn
    const json = (await response.json()) as { result: object };
    // Part 1 claims that more follows, which makes the app ask for another part. Requests for
    // other parts are counted and aborted.
    if (part === 1)
      return route.fulfill({ response, json: { ...json, result: { ...json.result, hasMore: true } } });
    failures++;
    return route.abort();
  });
  await shown(page)
    .getByRole('button', { name: /^in time/ })
    .click();
  await expect(failure).toBeVisible();
  // Gives unwanted repeats a second to happen; one of them would raise the count above 1.
  await page.waitForTimeout(1000);
  expect(failures).toBe(1);
});
