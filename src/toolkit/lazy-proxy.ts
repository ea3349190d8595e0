import { loadOnce } from './call-once';

/** The functions of an object, at any depth; each answers later. */
export type Lazy<T> = T extends (...args: infer Args) => infer Result
  ? (...args: Args) => Promise<Awaited<Result>>
  : T extends object
    ? { readonly [Name in keyof T]: Lazy<T[Name]> }
    : never;

/** By whoever waits for a value or writes it as JSON: no members of the object. */
const ASKED_OF_ANYTHING: readonly PropertyKey[] = ['then', 'toJSON'];

/**
 * Stands in for an object that is loaded at the first call of one of its functions. `onLoaded` may put the object itself
 * in its place. Only the known members can be read at once.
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
