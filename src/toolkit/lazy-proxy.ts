import { loadOnce } from './call-once';

/** The functions of an object, at any depth, each of which now returns a promise. */
export type Lazy<T> = T extends (...args: infer Args) => infer Result
  ? (...args: Args) => Promise<Awaited<Result>>
  : T extends object
    ? { readonly [Name in keyof T]: Lazy<T[Name]> }
    : never;

/** `await` and `JSON.stringify` look for these members in any object, so they must read as undefined. */
const ASKED_OF_ANYTHING: readonly PropertyKey[] = ['then', 'toJSON'];

/**
 * Returns a proxy for an object that is loaded at the first call of one of its functions. `onLoaded` can put the object
 * in the place of the proxy. Only the members in `known` can be read without a call.
 */
export function createLazyProxy<T extends object, Known extends Partial<T> = object>(
  load: () => Promise<T>,
  onLoaded?: (loaded: T) => void,
  known?: Known,
): Lazy<Omit<T, keyof Known>> & Known {
  const loaded = loadOnce(async () => {
    const object = await load();
    onLoaded?.(object);
    return object;
  });
  const memberAt = (path: readonly PropertyKey[]): object =>
    new Proxy(() => undefined, {
      get(_, name) {
        if (known && !path.length && Object.hasOwn(known, name)) return Reflect.get(known, name) as unknown;
        return typeof name === 'symbol' || ASKED_OF_ANYTHING.includes(name)
          ? undefined
          : memberAt([...path, name]);
      },
      async apply(_target, _receiver, args: unknown[]) {
        let owner: unknown;
        let member: unknown = await loaded();
        for (const name of path) [owner, member] = [member, (member as Record<PropertyKey, unknown>)[name]];
        return (member as (...args: unknown[]) => unknown).apply(owner, args);
      },
    });
  return memberAt([]) as Lazy<Omit<T, keyof Known>> & Known;
}
