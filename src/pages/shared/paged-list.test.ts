/*
 * Checks how `PagedList` orders, joins and drops its loads. Some tests hold each response back
 * until they send it by hand, others use a loader that answers at once. Time is faked, because a
 * load that starts with no entries takes at least 350 ms: such a load needs `settle` before its
 * result can be seen.
 */
import { beforeEach, expect, it, vi } from 'vitest';
import { PagedList, type ListPage } from './paged-list';

/** A server whose responses the test sends by hand. */
function server() {
  // Requests in the order in which they were made. Each keeps the resolve and reject functions of
  // its promise, so a test can answer them late or in another order.
  const asked: { page: number; answer: (page: ListPage<string>) => void; fail: (error: Error) => void }[] =
    [];
  const load = (page = 1) =>
    new Promise<ListPage<string>>((answer, fail) => void asked.push({ page, answer, fail }));
  return { asked, load };
}
/**
 * The async variant also lets promise callbacks run between timers, which the list needs to take
 * over a response.
 */
const settle = () => vi.advanceTimersByTimeAsync(350);

beforeEach(() => void vi.useFakeTimers());

it('requests a failed page again, and does not skip it', async () => {
  const { asked, load } = server();
  const list = new PagedList(load);
  list.restart();
  asked[0]!.answer({ entries: ['a'], next: 2 });
  await settle();

  // The second call joins the running load and gets the very same promise, so no extra request is
  // recorded. As "a" is already shown, this load has no minimum time and the clock need not
  // advance.
  const failing = list.loadMore();
  expect(list.loadMore()).toBe(failing);
  asked[1]!.fail(new Error('offline'));
  await expect(failing).rejects.toThrow('offline');
  expect([list.entries(), list.hasMore(), list.failure()]).toEqual([['a'], true, new Error('offline')]);

  // The failure left the cursor at 2, so this third request asks for page 2 again.
  const again = list.loadMore();
  asked[2]!.answer({ entries: ['b'] });
  await again;
  expect(asked.map(({ page }) => page)).toEqual([1, 2, 2]);
  expect([list.entries(), list.hasMore(), list.failure()]).toEqual([['a', 'b'], false, undefined]);
});

it('forgets the failure of an earlier list', async () => {
  const { asked, load } = server();
  const list = new PagedList(load);
  list.restart();
  asked[0]!.fail(new Error('offline'));
  await settle();
  expect(list.failure()).toEqual(new Error('offline'));
  list.restart();
  expect(list.failure()).toBeUndefined();
});

it('ignores responses for an earlier list, and shows the loading state for at least 350 ms', async () => {
  const { asked, load } = server();
  const list = new PagedList(load);
  list.restart();
  // The second restart does not join the first load: it sends its own request at once, and the
  // answer to `asked[0]` then belongs to an outdated generation.
  list.restart();
  asked[0]!.answer({ entries: ['earlier'] });
  asked[1]!.answer({ entries: ['present'] });
  // Both answers are in, but 300 ms is less than the minimum of 350 ms, so the list is still
  // loading.
  await vi.advanceTimersByTimeAsync(300);
  expect([list.isReady(), list.entries()]).toEqual([false, []]);
  await settle();
  expect([list.isReady(), list.entries()]).toEqual([true, ['present']]);
});

it('ends at an empty page, even if the server announces another one', async () => {
  const list = new PagedList<string>(async () => ({ entries: [], next: 2 }));
  list.restart();
  await settle();
  expect(list.hasMore()).toBe(false);
});

it('reloads as many pages as were read, and never shows fewer', async () => {
  const pages = [['a', 'b'], ['c', 'd'], ['e']];
  const list = new PagedList(async (page = 1) => ({
    entries: pages[page - 1]!,
    next: page < pages.length ? page + 1 : undefined,
  }));
  list.restart();
  await settle();
  await list.loadMore();
  pages[0] = ['new', 'a'];
  pages[1] = ['B', 'c'];
  // Four entries are shown, so the reload goes on until it has four: pages 1 and 2 suffice, and
  // the cursor is then 3.
  const renewed = list.renew();
  expect(list.entries()).toEqual(['a', 'b', 'c', 'd']);
  await renewed;
  expect(list.entries()).toEqual(['new', 'a', 'B', 'c']);
  await list.loadMore();
  expect([list.entries().at(-1), list.hasMore()]).toEqual(['e', false]);
});
