/*
 * Tests the navigation of the app shell on a small sample app, whose stack of pages must stay in
 * step with the browser's history. Each test begins with open and then navigates with the sample's
 * buttons, the browser's own buttons or direct calls through the global sample object. The outcome
 * is read from the visible heading and from the diary, in which the pages note their creation,
 * pauses and destruction. The diary keeps growing, so a test empties it before the step whose
 * entries it wants to compare.
 */
import { expect, test, type CDPSession, type Page } from '@playwright/test';
import type { OpenOverlays } from '#shell/framework/overlays';
import { SAMPLES_PORT } from '../playwright.config';
import { holdWork } from './support/held-work';
import type { SampleNav } from './support/sample-nav';

test.use({ baseURL: `http://localhost:${SAMPLES_PORT}` });

/**
 * The tests search logs and storage for its first word, so no sample page may use "legal" in a
 * path or title.
 */
const SECRET = 'legal winner thank year';

/** Waits until only this page is on the screen. */
const expectPage = (page: Page, name: string) => expect(page.getByRole('heading')).toHaveText([name]);
/**
 * Resolves after the click, not after the navigation. Callers wait with expectPage before the next
 * press, as taps that come too early are ignored.
 */
const press = (page: Page, name: string) => page.getByRole('button', { name, exact: true }).click();

/**
 * Exists only in the browser, so just the functions handed to page.evaluate can use it.
 */
declare const sample: {
  /** The events of all pages, such as "start pause". Each page records its own. */
  diary: string[];
  /**
   * Weak references do not keep a page alive, so deref shows whether the garbage collector could
   * remove it.
   */
  pages: WeakRef<object>[];
  nav: SampleNav;
  overlays: OpenOverlays;
};

/** Empties the diary, but not at once: a page is on the screen a moment before it writes its first entry. */
const clearDiary = (page: Page) =>
  page.evaluate(() => new Promise((done) => setTimeout(() => done(sample.diary.splice(0)))));

/** Expects these new entries in the diary. "ready" is ignored: it comes sooner on an idle machine. */
const expectDiary = (page: Page, ...entries: string[]) =>
  expect
    .poll(() => page.evaluate(() => sample.diary.filter((entry) => !entry.endsWith('ready'))))
    .toEqual(entries);

/** After a navigation, the app ignores taps for a moment, which an animation measures. Here, it runs faster. */
async function open(page: Page): Promise<CDPSession> {
  // The protocol session also gives access to memory figures, which is why it is returned to the
  // caller.
  const devTools = await page.context().newCDPSession(page);
  await devTools.send('Animation.enable');
  // At rate 20, an animation of 300 ms takes 15 ms.
  await devTools.send('Animation.setPlaybackRate', { playbackRate: 20 });
  await page.goto('/?sample=navigation');
  await expectPage(page, 'Start');
  return devTools;
}

test('a covered page keeps its text and scroll position, and receives the other page’s answer', async ({
  page,
}) => {
  const printed: string[] = [];
  // Has to listen before the app starts, since earlier messages are not delivered later.
  page.on('console', (message) => printed.push(message.text()));
  // The navigation's log must contain paths only, no parameters.
  await page.addInitScript(() => localStorage.setItem('logger', 'enable, service/nav=enable'));
  await open(page);
  await page.getByLabel('Note').fill('half a thought');
  await page.getByTestId('list').evaluate((list) => (list.scrollTop = 1234));
  // The one place that expects "ready": once it is there, it cannot slip into the diary after the
  // clearing below.
  await expect.poll(() => page.evaluate(() => sample.diary)).toEqual(['start init', 'start ready']);
  await clearDiary(page);

  await press(page, 'Ask');
  await expect(page.getByText(`Phrase: ${SECRET}`)).toBeVisible();
  // The order matters: the new page is created, with its parameter, before the old one pauses.
  await expectDiary(page, `word init ${SECRET}`, 'start pause');
  await clearDiary(page);
  // Gathers the places where a parameter could outlive the page or be seen by others: address,
  // history, both storages and title.
  const traces = await page.evaluate(() =>
    JSON.stringify([
      location.href,
      history.state,
      { ...localStorage },
      { ...sessionStorage },
      document.title,
    ]),
  );
  // Proves that the navigation did write its state, without which the next check would say little.
  expect(traces).toContain('__nav_id__');
  expect(traces).not.toContain('legal');

  await press(page, 'Answer');
  await expectPage(page, 'Start');
  // The other page answers with the phrase in capitals, so this text can only come from the answer
  // and not from the question.
  await expect(page.getByText(SECRET.toUpperCase())).toBeVisible();
  await expect(page.getByLabel('Note')).toHaveValue('half a thought');
  expect(await page.getByTestId('list').evaluate((list) => list.scrollTop)).toBe(1234);
  await expectDiary(page, 'word destroy', 'start resume');
  // Shows that logging was really on, so that the missing phrase in the next line means something.
  expect(printed.join('\n')).toContain('NavigationEnd word');
  expect(printed.join('\n')).not.toContain('legal');
});

test('a tip is shown at the top while a field is invalid, and a busy button shows that it is busy', async ({
  page,
}) => {
  await open(page);
  await page.getByLabel('Word').fill('two words');
  const tip = page.locator('ravelin-app').getByRole('alert'); // inside the app, where its styles reach
  await expect(tip).toHaveText('One word, please');
  expect((await tip.boundingBox())?.width).toBe(390);

  // The tip belongs to this page, and is there again when the user comes back.
  await page.evaluate(() => sample.nav.routeTo('end'));
  await expectPage(page, 'End');
  await expect(tip).toBeHidden();
  await press(page, 'Back');
  await expect(tip).toBeVisible();
  await page.getByLabel('Word').fill('word');
  await expect(tip).toBeHidden();

  // The work must be held before the press, or the count could be done before the busy state is
  // seen. The button goes from '0' to 'Counting' and, once released, to '1'.
  await holdWork(page, true);
  await press(page, '0');
  await expect(page.getByRole('button', { name: 'Counting' })).toBeVisible();
  await holdWork(page, false);
  await expect(page.getByRole('button', { name: '1', exact: true })).toBeVisible();
});

test('the stack of pages follows every kind of navigation', async ({ page }) => {
  await open(page);
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  await press(page, 'Again'); // a second page at the same path
  await expectPage(page, 'Word');
  await expect(page.getByText('Phrase')).toHaveText(`Phrase: ${SECRET} again`);
  // The new page takes the place of the second Word page, so the stack is Start, Word, End. Back
  // therefore leads to the first Word page, whose phrase has no "again".
  await press(page, 'Replace');
  await expectPage(page, 'End');
  await press(page, 'Back');
  await expectPage(page, 'Word');
  await expect(page.getByText('Phrase')).toHaveText(`Phrase: ${SECRET}`);

  // "Back" has destroyed the last page. The browser's forward button creates it again, with its parameters.
  await page.goForward();
  await expectPage(page, 'End');
  await expect(page.getByText('Phrase')).toHaveText(`Phrase: ${SECRET} again`);
  await clearDiary(page);

  // Going back two pages at once also destroys the one between them.
  await press(page, 'Start');
  await expectPage(page, 'Start');
  await expectDiary(page, 'end destroy', 'word destroy', 'start resume');

  // Many quick taps on "back" lead no further than to the first page.
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  // Both calls run before the browser can act. The first returns 2, for a step back; the second
  // returns 3, because the step already under way leads to the first page.
  expect(await page.evaluate(() => [sample.nav.back(), sample.nav.back()])).toEqual([2, 3]);
  await expectPage(page, 'Start');

  // The same holds for a tap when one step has ended, but the browser still has to take the next.
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  await press(page, 'Again');
  await expect(page.getByText('Phrase')).toHaveText(`Phrase: ${SECRET} again`);
  // Not awaited yet: the promise resolves inside the page when both steps are over.
  const steps = page.evaluate(
    () =>
      new Promise((resolve) => {
        const { nav } = sample;
        // The stack is Start, Word, Word. This call takes the first step, the one at
        // 'attachEvents' takes the second, and the last finds only Start left, which gives 2, 2,
        // 3.
        const results = [nav.back()];
        nav.pageActiveState$.subscribe(({ type }) => {
          // The length check allows one more step only; the events of that second step would
          // otherwise add further calls.
          if (type === 'attachEvents' && results.length === 1) results.push(nav.back());
        });
        nav.isNavigating$.subscribe((isNavigating) => {
          // Ends of a navigation before the second step are skipped, as there is only one result
          // by then.
          if (!isNavigating && results.length === 2) resolve([...results, nav.back()]);
        });
      }),
  );
  expect(await steps).toEqual([2, 2, 3]);
  await expectPage(page, 'Start');
});

test('going back first closes the top dialog or sheet; a navigation closes all of them', async ({ page }) => {
  await open(page);
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  const results = await page.evaluate(() => {
    const { nav, overlays } = sample;
    const closed: string[] = [];
    // Registers an overlay without drawing one. Its close function only notes the kind, so that
    // closed records the order.
    const open = (kind: 'dialog' | 'bottom-sheet', disableClose = false) =>
      overlays.add({ kind, disableClose, close: () => closed.push(kind) });
    open('bottom-sheet');
    open('dialog');
    // The dialog was added last and closes first, with answer 8, then the sheet with 4. Overlays
    // that refuse to close give 9 and 5 instead and stay open.
    const answers = [nav.back(), nav.back()];
    open('dialog', true);
    answers.push(nav.back());
    open('bottom-sheet', true);
    answers.push(nav.back());
    // A navigation closes even those that refuse a step back, again the top one first. The result
    // is returned without waiting for the page to open.
    void nav.routeTo('end');
    return { answers, closed, canGoBack: nav.canGoBack };
  });
  expect(results).toEqual({
    answers: [8, 4, 9, 5],
    closed: ['dialog', 'bottom-sheet', 'bottom-sheet', 'dialog'],
    canGoBack: true,
  });
  await expectPage(page, 'End');

  // The same with the browser's own button.
  await page.evaluate(() => {
    // Here the browser has already stepped back when the app hears of it, so the app must close
    // the sheet and still remain on End.
    const close = () => sample.diary.push('closed');
    sample.overlays.add({ kind: 'bottom-sheet', close });
  });
  await clearDiary(page);
  await page.goBack();
  await expectDiary(page, 'closed');
  await expectPage(page, 'End');
  await page.goBack();
  await expectPage(page, 'Word');

  // A page that waits for an answer may navigate at once, while the browser is still returning to it.
  const pressAtDialog = async (next: 'end' | 'back') => {
    await page.evaluate((way) => {
      const goOn = () => void (way === 'end' ? sample.nav.routeTo(way) : sample.nav.back());
      // The microtask starts the next navigation right after the close, when the history has not
      // yet been put in order again.
      sample.overlays.add({ kind: 'dialog', close: () => void Promise.resolve().then(goOn) });
    }, next);
    await page.goBack();
  };
  await pressAtDialog('end');
  await expectPage(page, 'End');
  // Returns to Word, so that the second round starts from the same stack as the first.
  await page.goBack();
  await expectPage(page, 'Word');
  await pressAtDialog('back');
  await expectPage(page, 'Start');
});

test('a new root leaves nothing to go back to', async ({ page }) => {
  await open(page);
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  await press(page, 'Replace');
  await expectPage(page, 'End');
  await clearDiary(page);
  await press(page, 'New root');
  await expectPage(page, 'Start');
  // End had replaced Word, so two pages are destroyed, the top one first, and only then is the new
  // Start created.
  await expectDiary(page, 'end destroy', 'start destroy', 'start init');
  // The answer 3 means that there is no page to return to.
  expect(await page.evaluate(() => sample.nav.back())).toBe(3);
});

test('the stack stays correct when a guard refuses or redirects a navigation', async ({ page }) => {
  await open(page);
  const goTo = (path: string) => page.evaluate((to) => sample.nav.routeTo(to), path);
  // Without a phrase, the guard of this path refuses, and routeTo reports it with false.
  expect(await goTo('word')).toBe(false);
  await expectPage(page, 'Start');
  // A redirected navigation counts as done, although another page than the requested one opens.
  expect(await goTo('elsewhere')).toBe(true);
  await expect(page.getByText('Phrase: redirected')).toBeVisible();
  await press(page, 'Back');
  await expectPage(page, 'Start');
});

test('the stack stays in step with the browser when a guard redirects a step back', async ({ page }) => {
  await open(page);
  // The guard of this path lets the user in the first time. On the way back it sends them to End
  // with the phrase "locked".
  await page.evaluate(() => sample.nav.routeTo('once'));
  await expectPage(page, 'Word');
  await press(page, 'Again');
  await expect(page.getByText('Phrase: again')).toBeVisible();
  await expectPage(page, 'Word');
  await press(page, 'Back');
  await expectPage(page, 'End');
  await expect(page.getByText('Phrase: locked')).toBeVisible();
  // End must have taken the place of the guarded page. Had it been added on top, this step would
  // lead to Word and not to Start.
  await press(page, 'Back');
  await expectPage(page, 'Start');
  expect(await page.evaluate(() => sample.nav.canGoBack)).toBe(false);
});

test('if a page cannot be created, the user stays on the page before', async ({ page }) => {
  await open(page);
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  await press(page, 'Replace');
  await expectPage(page, 'End');
  await clearDiary(page);
  // All three rounds begin and end on the stack Start, End, so each way of failing is tried under
  // equal conditions.
  for (const way of ['forward', 'replace', 'new root']) {
    const failure = page.evaluate((how) => {
      const { nav } = sample;
      return how === 'new root'
        ? nav.setPageRoot('broken' as never)
        : nav.routeTo('broken', {}, how === 'replace');
    }, way);
    // The error of the page's constructor must reach the caller and not be swallowed by the
    // navigation.
    await expect(failure).rejects.toThrow('never made');
    await page.evaluate(() => sample.nav.arrival());
    await expectPage(page, 'End');
    // With no entries given, this expects an empty diary: End was neither paused nor destroyed.
    await expectDiary(page);
    // A failed attempt could leave a false entry in the stack that shows only later, so each round
    // also goes one page forward and back.
    await page.evaluate(() => sample.nav.routeTo('word', { phrase: 'on top' }));
    await expectPage(page, 'Word');
    await press(page, 'Back');
    await expectPage(page, 'End');
    await expectDiary(page, 'word init on top', 'end pause', 'word destroy', 'end resume');
    await clearDiary(page);
  }
  // One step is enough, which shows that the three failures left nothing between End and Start.
  await press(page, 'Back');
  await expectPage(page, 'Start');
});

test('a page that prevents going back can still navigate by itself', async ({ page }) => {
  await open(page);
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  // The void keeps evaluate from waiting for the result of hold.
  await page.evaluate(() => void sample.nav.hold());
  await page.goBack();
  // Word is on the screen already, so without the pause the check would pass before a wrong step
  // back could show.
  await page.waitForTimeout(300);
  await expectPage(page, 'Word');
  await press(page, 'Back');
  await expectPage(page, 'Start');
});

test('navigations, and above all the lock, wait until a step back has finished', async ({ page }) => {
  await open(page);
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  // The step back is still under way when routeTo is called. The new page must wait for it and
  // then lie on Start, not on Word.
  const isOpened = await page.evaluate(() => {
    sample.nav.back();
    return sample.nav.routeTo('end', { phrase: 'after the step' });
  });
  expect(isOpened).toBe(true);
  await expectPage(page, 'End');

  const isLocked = await page.evaluate(() => {
    sample.nav.back();
    const locked = sample.nav.lock('end', { phrase: 'locked' });
    // Not awaited, as it goes on only after unlock; waiting for it here would never end.
    void sample.nav.routeTo('word', { phrase: 'under the lock' });
    return locked;
  });
  expect(isLocked).toBe(true);
  // Gives the waiting navigation time to break through the lock, if it could.
  await page.waitForTimeout(300);
  await expect(page.getByText('Phrase')).toHaveText('Phrase: locked');
  await page.evaluate(() => sample.nav.unlock());
  await expect(page.getByText('Phrase')).toHaveText('Phrase: under the lock');
  // Leads straight to Start, so the lock page has left no entry below Word.
  await press(page, 'Back');
  await expectPage(page, 'Start');
});

test('a reload of an inner page starts the app at its first page', async ({ page }) => {
  await open(page);
  await press(page, 'Ask');
  await expectPage(page, 'Word');
  await page.reload();
  await expectPage(page, 'Start');
  await page.goBack(); // to an address of the run before
  await expectPage(page, 'Start');
});

test('sixty transitions leave no page, listener or subscription behind', async ({ page }) => {
  const devTools = await open(page);
  await devTools.send('Performance.enable');
  // One round makes two transitions, so 30 rounds make the sixty of the title.
  const goThere = async (times: number) => {
    for (let time = 0; time < times; time++) {
      await press(page, 'Ask');
      await expectPage(page, 'Word');
      await press(page, 'Back');
      await expectPage(page, 'Start');
    }
  };
  const left = async () => {
    // Without a collection first, the figures would include garbage that is merely not cleared
    // yet.
    await devTools.send('HeapProfiler.collectGarbage');
    const { metrics } = await devTools.send('Performance.getMetrics');
    const metric = (name: string) => metrics.find((entry) => entry.name === name)!.value;
    // Counts the pages that still exist in memory, whether or not they are on the screen.
    const pages = await page.evaluate(() => sample.pages.filter((kept) => kept.deref()).length);
    return { pages, nodes: metric('Nodes'), listeners: metric('JSEventListeners') };
  };
  // Destroyed pages are released after an idle moment.
  await goThere(5);
  await expect.poll(left).toMatchObject({ pages: 1 });
  const before = await left();
  await goThere(30);
  const growth = async () => {
    const { pages, nodes, listeners } = await left();
    // Keeps only increases. With 400 nodes before, 390 now give an empty list and pass, while 412
    // give [12] and are polled again. The one page subtracted is Start, which stays.
    return [pages - 1, nodes - before.nodes, listeners - before.listeners].filter((more) => more > 0);
  };
  await expect.poll(growth).toEqual([]);
});
