/*
 * Joins two instances in memory, so that what one posts reaches the other, and checks requests,
 * errors and notices from the app's side. The list of posted records shows what went over the
 * wire.
 */
import { expect, it, vi } from 'vitest';
import { CommunicationDuplex, DuplexError } from './communication-duplex';

/** Two fake windows that record what they post. */
function openWindows() {
  const posted: unknown[] = [];
  const takers: ((data: unknown) => void)[] = [];
  // `other` is an index into `takers`, which fills in the order of creation. `app` must therefore
  // be opened first: it is 0 and posts to 1.
  const open = (other: number) =>
    new CommunicationDuplex(
      (record) => {
        // Copied at once, as a real window does, so that later changes do not show.
        posted.push(structuredClone(record));
        queueMicrotask(() => takers[other]!(structuredClone(record)));
      },
      (take) => void takers.push(take),
    );
  return { app: open(1), host: open(0), posted, tellApp: (data: unknown) => takers[0]!(data) };
}

it('returns the answer of the other window, or throws its error', async () => {
  const { app, host, posted, tellApp } = openWindows();
  host.registryCMD('getEnv', async () => ({ theme: 'dark' }));
  host.registryCMD('pay', () => {
    throw Object.assign(new Error('no money'), { code: '@@POOR', details: { left: 1 } });
  });
  expect(await Promise.all([app.request('getEnv'), app.request('getEnv')])).toEqual(
    Array(2).fill({ theme: 'dark' }),
  );
  // Answers carry no `req_id` and drop out, which leaves the two requests.
  const ids = posted.flatMap((record) => (record as { req_id?: string }).req_id ?? []);
  expect(ids.map((id) => id.slice(-2))).toEqual(['-0', '-1']);

  const refusal = app.request('pay', 5);
  await expect(refusal).rejects.toBeInstanceOf(DuplexError);
  await expect(refusal).rejects.toMatchObject({
    message: 'POOR no money',
    code: 'POOR',
    details: { left: 1 },
  });
  // None of these may throw, not even a second answer to a finished request.
  for (const stray of [undefined, 'text', {}, { res_id: 'nobody', success: true }, { res_id: ids[0] }])
    tellApp(stray);
});

it('sends notices, which get no answer', async () => {
  const { app, host, posted } = openWindows();
  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  const heard = vi.fn();
  host.registryCMD('bootstrap', heard);
  app.sendMessage('bootstrap', { start: true });
  app.sendMessage('unknown');
  // This notice was sent last, so the first has arrived by then.
  await vi.waitFor(() => expect(warn).toHaveBeenCalledWith('CMD not found:', 'unknown'));
  expect(heard).toHaveBeenCalledWith({ start: true });
  expect(posted).toEqual([{ cmd: 'bootstrap', message: { start: true } }, { cmd: 'unknown' }]);
});
