/*
 * Covers the order of hooks, the refusal of hooks that an object lacks, and waiting for a state.
 * The classes register methods through decorators on their prototypes, while the first test adds
 * functions to a single object; one run merges both.
 */
import { expect, test } from 'vitest';
import { addLifecycleHooks, hookDecorator, LAST, LifecycleSubject, runLifecycleHooks } from './lifecycle';

const OnInit = hookDecorator('ngOnInit');

class Base {
  ran: string[] = [];
  ngOnInit(): void {
    runLifecycleHooks(this, 'ngOnInit');
  }
  @OnInit() first(): void {
    this.ran.push('base first');
  }
  @OnInit(0) early(): void {
    this.ran.push('base early');
  }
}
class Page extends Base {
  /**
   * Needs no decorator: the base class registered the name 'first', which is looked up on the
   * object at each run.
   */
  override first(): void {
    this.ran.push('override');
  }
  @OnInit() own(): void {
    this.ran.push('own');
  }
}

test('runs hooks by order, then from the object up to the base class, with overrides', () => {
  const page = new Page();
  addLifecycleHooks(page, 'ngOnInit', () => page.ran.push('last'), LAST);
  const remove = addLifecycleHooks(page, 'ngOnInit', () => page.ran.push('removed'));
  addLifecycleHooks(page, 'ngOnInit', function () {
    this.ran.push('object');
  });
  remove();
  page.ngOnInit();
  // Order 0 comes first and `LAST` comes last. The three hooks of order 1 keep the sequence in
  // which the levels were walked: object, `Page`, `Base`.
  expect(page.ran).toEqual(['base early', 'object', 'own', 'override', 'last']);

  const plain = new Base();
  plain.ngOnInit();
  expect(plain.ran).toEqual(['base early', 'base first']);
});

test('refuses a hook that the object never runs', () => {
  expect(() => addLifecycleHooks(new Page(), 'ngOnReady', 'own')).toThrow(
    "fail to as lifecycleTarget, miss 'ngOnReady'",
  );
});

test('waiting for a state ends with a later one, too', async () => {
  const lifecycle$ = new LifecycleSubject();
  const ready = lifecycle$.afterByName('on_ready');
  lifecycle$.nextByName('on_init');
  lifecycle$.nextByName('on_destroy');
  lifecycle$.complete();
  await expect(ready).resolves.toBe(Infinity);
  // After completion no value would arrive any more, so this relies on the state already reached.
  await expect(lifecycle$.afterByName('on_init')).resolves.toBe(Infinity);
});
