/** Something loaded on first use: its members can be called at once, and answer when it is there. */
export type Lazy<T> = T extends (...args: infer Args) => infer Result
  ? (...args: Args) => Promise<Awaited<Result>>
  : { readonly [Member in keyof T]: Lazy<T[Member]> };

type Members = Record<PropertyKey, unknown>;

/** Loads at the first call of any member. `onReady` may put the loaded object in the place of this stand-in. */
export function createLazyProxy<T extends object>(
  load: () => Promise<T>,
  onReady: (loaded: T) => void = () => {},
): Lazy<T> {
  let loading: Promise<T> | undefined;
  const start = async () => {
    const loaded = await load();
    onReady(loaded);
    return loaded;
  };
  const standIn = (path: readonly PropertyKey[]): unknown =>
    new Proxy(() => {}, {
      // A promise that answers with a stand-in asks for `then`.
      get: (_, member) => (member === 'then' ? undefined : standIn([...path, member])),
      apply: async (_, __, args: unknown[]) => {
        let holder: unknown;
        let member: unknown = await (loading ??= start());
        for (const name of path) [holder, member] = [member, (member as Members)[name]];
        return (member as (...args: unknown[]) => unknown).apply(holder, args);
      },
    });
  return standIn([]) as Lazy<T>;
}
