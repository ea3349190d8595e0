/*
 * Checks lists that are filled by position, the mapping from one list to another, and the pool of
 * parallel tasks. The list tests play producer and consumer in turn: a reader starts, runs until
 * it has to wait, and then the test pushes, ends or fails the list. Much depends on that order,
 * because requests and calculations start only when somebody waits for them. The pool tests use
 * short sleeps of different lengths to fix the order in which tasks complete.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { PromiseOut, sleep } from './deferred';
import { OrderedResultList, ParallelPool, mapOrderedResultList } from './result-streams';

/**
 * A timer fires only after the pending promise callbacks, so by then the readers have run as far
 * as they can.
 */
const settled = () => new Promise((resolve) => setTimeout(resolve));

async function read<T>(list: AsyncIterable<T>, count = Infinity): Promise<T[]> {
  const items: T[] = [];
  // Leaving the loop also closes the iterator, so a read with a count ends an ordered list, or the
  // current run of a pool.
  for await (const item of list) if (items.push(item) >= count) break;
  return items;
}

describe('OrderedResultList', () => {
  it('accepts one item per position', () => {
    const list = new OrderedResultList<string>();
    list.push('');
    list.push('b');
    // Leaves a gap at 2 to 4. The next push without an index goes to 2, and the first free
    // position becomes 3.
    list.push('f', 5);
    list.push('c');
    expect([list.list.length, list.min_next_index]).toEqual([6, 3]);
    expect([list.canPush(2), list.canPush(5), list.canPush(7)]).toEqual([false, false, true]);
    expect(() => list.push('x', 1)).toThrow(new RangeError('push into wrong index:1, should be 3'));
    expect(() => list.push('x', 5)).toThrow(new TypeError('index:5 already have value'));
  });

  it('tells the producer what its readers wait for', async () => {
    const list = new OrderedResultList<number>();
    const asked: unknown[] = [];
    // The reader picks up its change promise before it asks, so a push from within this handler
    // still wakes it.
    list.on('requestItem', (index, next) => [asked.push(index), list.push(index * 10), next()]);
    list.on('requestAll', (_, next) => [asked.push('all'), next()]);
    expect(await read(list, 2)).toEqual([0, 10]);
    expect([asked, list.requestProcess, list.is_done]).toEqual([[0, 1], 1, true]);
    // Stopping after two items ended and froze the list, so storing at position 2 throws.
    expect(() => list.push(2)).toThrow(TypeError);

    const awaited = new OrderedResultList<number>();
    awaited.on('requestAll', () => asked.push('all'));
    // An async function that returns the list calls its "then" in a later microtask, hence the
    // wait before the check.
    const whole = (async () => awaited)();
    await settled();
    expect([asked.at(-1), awaited.requestProcess]).toEqual(['all', Infinity]);
    awaited.push(1);
    void awaited.done();
    expect([await whole, await awaited]).toEqual([[1], [1]]);
  });

  it('ends its readers after the last item, and rejects them after a failure', async () => {
    const [complete, failed] = [new OrderedResultList<number>(), new OrderedResultList<number>()];
    const waiting = [read(complete), read(failed)];
    const error = new Error('broken');
    await settled();
    complete.push(1);
    void complete.resolve();
    failed.push(1);
    failed.throw(error);
    expect(await waiting[0]).toEqual([1]);
    await expect(waiting[1]).rejects.toBe(error);
    // A late reader still gets the stored 1 first, and fails when it asks for position 1.
    await expect(read(failed)).rejects.toBe(error);
    await expect(failed).rejects.toBe(error);
  });

  it('calculates an item when a reader reaches it, and waits for it before it ends', async () => {
    const list = new OrderedResultList<number>();
    const calculation = vi.fn(async () => 7);
    const reader = read(list);
    await settled();
    // The reader waits for position 0, so the calculation for position 1 must not start yet.
    list.pushCalc(calculation, 1);
    expect(calculation).not.toHaveBeenCalled();
    const end = list.done();
    expect(Object.isFrozen(list.list)).toBe(false);
    // Must follow done() without an await between them: a reader that woke to an empty position 0
    // with no calculation would take the list as complete.
    list.push(6);
    await end;
    expect(await reader).toEqual([6, 7]);
    expect(calculation).toHaveBeenCalledOnce();
  });

  it('includes an item that is still being calculated when it ends, and calculates it only once', async () => {
    const list = new OrderedResultList<number>();
    const item = new PromiseOut<number>();
    const calculation = vi.fn(() => item.promise);
    list.pushCalc(calculation);
    const readers = [read(list), read(list)];
    await settled();
    // Position 0 is still empty here, but its pending calculation keeps both readers waiting
    // instead of ending them.
    void list.done();
    await settled();
    item.resolve(7);
    expect(await Promise.all(readers)).toEqual([[7], [7]]);
    expect(await list).toEqual([7]);
    expect(calculation).toHaveBeenCalledOnce();
  });

  it('calculates all items if the whole list is awaited', async () => {
    const list = new OrderedResultList<number>();
    const whole = (async () => list)();
    await settled();
    list.pushCalc(() => 1);
    // The index is needed: a waiting calculation doesn't move the first free position, so a push
    // without one would hit the taken 0 and throw.
    list.push(2, 1);
    // Starts the calculation, because somebody already awaits the whole list.
    void list.done();
    expect(await whole).toEqual([1, 2]);
  });

  it('fails if a calculation fails after `done`', async () => {
    const list = new OrderedResultList<number>();
    list.pushCalc(() => Promise.reject('broken'));
    list.pushCalc(() => new Promise(() => {}), 1); // still runs when the other fails
    // The calculation at 1 never settles, so done() can only finish because its loop also stops
    // once the list is rejected.
    const waiting = [read(list), (async () => list)(), list.done()];
    const failed = { status: 'rejected', reason: 'broken' };
    expect(await Promise.allSettled(waiting)).toEqual([failed, failed, failed]);
    await expect(read(list)).rejects.toBe('broken');
  });

  it('rejects waiting readers when a request fails', async () => {
    const list = new OrderedResultList<number>();
    list.on('requestItem', () => Promise.reject('no producer'));
    await expect(read(list)).rejects.toBe('no producer');
    // A failed request rejects only the readers waiting now; the list stays open for a producer.
    expect(list.is_done).toBe(false);
  });
});

describe('mapOrderedResultList', () => {
  it('maps the source only until one item passes the filter, for each requested item', async () => {
    const [source, target] = [new OrderedResultList<number>(), new OrderedResultList<string>()];
    const mapping = vi.fn((item: number) => ({ filter: item % 2 === 0, map: `<${item}>` }));
    mapOrderedResultList(source, target, mapping);
    for (const item of [1, 2, 3, 4, 6]) source.push(item);
    // Gives the mapping the chance to start too early; it should wait for the first request.
    await settled();
    expect(mapping).not.toHaveBeenCalled();
    // Uses the iterator directly, because leaving a loop would end the target and, with it, the
    // source.
    const reader = target[Symbol.asyncIterator]();
    expect(await reader.next()).toEqual({ done: false, value: '<2>' });
    await settled();
    // Item 1 was filtered out and 2 answered the request, so 3 stays unmapped until somebody asks
    // again.
    expect(mapping).toHaveBeenCalledTimes(2);
    void source.done();
    expect(await target).toEqual(['<2>', '<4>', '<6>']);
  });

  it('ends or fails both lists together', async () => {
    const lists = () => [new OrderedResultList<number>(), new OrderedResultList<number>()] as const;
    const [source, target] = lists();
    mapOrderedResultList(source, target, (item) => ({ filter: true, multi: true, maps: [item, -item] }));
    source.push(1);
    expect(await read(target, 2)).toEqual([1, -1]);
    expect(source.is_done).toBe(true);
    const [some, none] = lists();
    // Item 1 passes the filter but gives no results. The mapping must go on to 2 without a new
    // request, since the reader asks only once for position 0.
    mapOrderedResultList(some, none, (item) => ({ filter: true, multi: true, maps: item > 1 ? [item] : [] }));
    for (const item of [1, 2]) some.push(item);
    expect(await read(none, 1)).toEqual([2]);
    const [failing, other] = lists();
    mapOrderedResultList(failing, other, () => {
      throw new Error('broken');
    });
    failing.push(1);
    // Awaiting the target requests everything, which starts the mapping and so the failure.
    await expect(other).rejects.toThrow('broken');
    await expect(failing).rejects.toThrow('broken');
  });
});

describe('ParallelPool', () => {
  // With fake timers, tasks end in their order, even if a busy machine finds several due at once.
  beforeEach(() => void vi.useFakeTimers({ shouldAdvanceTime: true }));
  afterEach(() => void vi.useRealTimers());

  it('delivers results as they complete, even to a slow consumer, and keeps to its limit', async () => {
    const pool = new ParallelPool<string>(2);
    let [running, most] = [0, 0];
    for (const [name, ms] of [
      ['first', 50],
      ['second', 10],
      ['third', 15],
    ] as const) {
      void pool.addTaskExecutor(async () => {
        most = Math.max(most, ++running);
        await sleep(ms);
        running--;
        return name;
      });
    }
    // With two slots, the third task starts when the second ends at about 10 ms and ends at about
    // 25, still before the first at 50.
    expect(await read(pool.yieldResults())).toEqual(['second', 'third', 'first']);
    expect([most, pool.isDone]).toEqual([2, true]);

    const [late, soon] = [30, 1].map((ms) => pool.addTaskExecutor(() => sleep(ms, () => String(ms))));
    void pool.addTaskExecutor(async () => 'last');
    const results = pool.yieldResults();
    await results.next();
    // Outlasts the 30 ms task, so its result has to be kept while nobody reads.
    await Promise.all([late, soon, sleep(40)]);
    // The last task starts only now, although a slot was free since the first result: the run
    // pauses until the next read.
    expect(await read(results)).toEqual(['30', 'last']);
  });

  it('reports a failure, and can run again after a failed or abandoned run', async () => {
    const pool = new ParallelPool<number>();
    const onError = vi.fn();
    const failing = pool.addTaskExecutor(() => Promise.reject('broken'));
    for (const result of [1, 2, 3]) void pool.addTaskExecutor(() => sleep(result, () => result));
    await expect(pool.doAll({ onError })).rejects.toBe('broken');
    await expect(failing).rejects.toBe('broken');
    expect(onError).toHaveBeenCalledExactlyOnceWith('broken');
    // The task with result 1 was started by the failed run, so its outcome only frees a slot and 2
    // is the first result.
    expect(await pool.doRace()).toBe(2);
    // The task with result 3 belongs to the abandoned race, so its outcome is dropped, too.
    expect(await pool.doAll()).toEqual([]);
    void pool.addTaskExecutor(() => Promise.reject('ignored'));
    void pool.addTaskExecutor(() => 4);
    expect(await pool.doAll({ ignoreError: true })).toEqual([4]);
  });

  it('runs nothing with a limit of 0', async () => {
    const pool = new ParallelPool<number>(0);
    void pool.addTaskExecutor(() => 1);
    // No task can start and none is running, so the run ends at once and the task stays queued.
    expect([await pool.doAll(), pool.hasTask]).toEqual([[], true]);
  });
});
