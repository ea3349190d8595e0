/*
 * Runs the real AuthorizedFetchService and InviteCodes against a simulated operator that replaces
 * the global `fetch`, with fake-indexeddb in place of the browser's database. Tests steer the
 * operator by changing its fields, then check the answers and often the number of tokens issued.
 * The services are created once and shared, so `beforeEach` resets the operator and stores a dirty
 * record, which makes the first request of a test ask for a token.
 */
import '@angular/localize/init';
import 'fake-indexeddb/auto';
import { beforeEach, expect, test, vi } from 'vitest';
import { rootInjector } from '#wallet/testing/root-injector';
import { NamedDialogs } from '#shell/framework/dialogs';
import { KyvoDataStorageService } from '#wallet/stores/store-services';
import { WalletService } from '#wallet/services/wallet-service';
import { AuthorizedFetchService } from './authorized-fetch-service';
import { InviteCodes } from './invite-codes';

const HOUR = 3_600_000;
const authInfos = [{ chainId: 'TRON', address: 'a', signature: 'signed' }];
/** Dialogs that stay open. */
const dialogs = { openDialogByName: vi.fn(() => new Promise(() => {})) };
// Vitest moves this call above the imports, so the mock is in place when the service loads the
// plugin. The identifier has to equal the key under which the tests store the record.
vi.mock('@capacitor/device', () => ({ Device: { getId: async () => ({ identifier: 'phone' }) } }));

/** An operator that accepts only the last token that it has issued. */
const operator = {
  token: '',
  issued: 0,
  lifetime: HOUR,
  refuses: undefined as { code: number; message: string } | undefined,
  result: 'fine' as unknown,
};
/**
 * Each token replaces the one before it, which is refused from then on. A refused token request
 * leaves `token` and `issued` unchanged.
 */
const answer = (init: RequestInit, path: string): unknown => {
  if (path.endsWith('/payment/verify/token')) {
    if (operator.refuses) return { success: false, error: operator.refuses };
    operator.token = `token ${++operator.issued}`;
    return { success: true, result: { token: operator.token, expiredTime: Date.now() + operator.lifetime } };
  }
  const isKnown = new Headers(init.headers).get('authorization') === `Bearer ${operator.token}`;
  return isKnown
    ? { success: true, result: operator.result }
    : { success: false, error: { code: 10100, message: 'no' } };
};

const services = rootInjector(
  { provide: NamedDialogs, useValue: dialogs },
  { provide: WalletService, useValue: {} },
);
const client = services.get(AuthorizedFetchService);
const stored = services.get(KyvoDataStorageService);
const ask = () => client.get(client.APP_URL('/payment/invite/myCode'));

beforeEach(async () => {
  Object.assign(operator, { token: '', issued: 0, lifetime: HOUR, refuses: undefined, result: 'fine' });
  dialogs.openDialogByName.mockClear();
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => Response.json(answer(init, url)));
  await stored.saveAuthorized('phone', { deviceId: 'phone', authInfos, dirty: true });
});

test('requests at the same time cause one token request, and later ones none', async () => {
  expect(await Promise.all([ask(), ask(), ask()])).toEqual(['fine', 'fine', 'fine']);
  expect(await ask()).toBe('fine');
  expect(operator.issued).toBe(1);
  expect(await client.getVerifyToken()).toMatchObject({ authInfos, token: 'token 1', dirty: false });
});

// The operator grants one hour, but a clock two hours ahead sees a token that expired an hour ago.
// The service remembers it as `untimedToken` and keeps using it; otherwise, the three requests
// would cause three renewals.
test('keeps the token of a phone whose clock is two hours fast', async () => {
  operator.lifetime = -HOUR;
  for (let request = 0; request < 3; request++) expect(await ask()).toBe('fine');
  expect(operator.issued).toBe(1);
});

// The first case is noticed on the phone, before the request is sent. In the second, the stored
// record still looks valid, so the request is refused, the record is marked dirty and the request
// is repeated with token 2.
test.each([
  [
    'has expired',
    async () => void (await stored.saveAuthorized('phone', { ...(await known()), expiredTime: 1 })),
  ],
  ['was forgotten by the operator', async () => void (operator.token = 'another')],
])('renews a token that %s', async (_, spoil) => {
  await ask();
  await spoil();
  expect(await ask()).toBe('fine');
  expect(operator.issued).toBe(2);
});
const known = async () => (await stored.getAuthorized('phone'))!;

test('stores nothing if a token is refused after the user has signed out', async () => {
  await ask();
  operator.token = 'another';
  vi.stubGlobal('fetch', async (url: string, init: RequestInit) => {
    // The record disappears while the request is under way, so `send` finds nothing to renew and
    // passes on the operator's refusal.
    await stored.deleteAllAuthorized();
    return Response.json(answer(init, url));
  });
  await expect(ask()).rejects.toThrow('no');
  expect(await stored.getAuthorized('phone')).toBeUndefined();
});

test('asks the user only once to verify their identity if the operator does not recognise the device', async () => {
  operator.refuses = { code: 10201, message: 'can not auth' };
  const refusals = await Promise.allSettled([ask(), ask()]);
  // The operator's own message does not arrive here: `getVerifyToken` returns undefined after
  // asking the user, and `bearer` then throws its own error.
  for (const refusal of refusals) expect(refusal).toHaveProperty('reason.message', 'verify token error');
  expect(dialogs.openDialogByName).toHaveBeenCalledWith('identityVerification');
  await expect(client.getVerifyToken(false)).rejects.toMatchObject({ code: 10201 });
  const handler = vi.fn();
  expect(await client.getVerifyToken(handler)).toBeUndefined();
  expect(handler).toHaveBeenCalledOnce();
  expect(dialogs.openDialogByName).toHaveBeenCalledOnce();
});

test('tries to renew the token again with the next request if it has failed', async () => {
  operator.refuses = { code: 10000, message: 'system is too busy, please try again later' };
  const outcomes = await Promise.allSettled([ask(), ask()]);
  expect(outcomes.map((outcome) => (outcome as PromiseRejectedResult).reason.message)).toEqual([
    operator.refuses.message,
    operator.refuses.message,
  ]);
  // The failed renewal has left the record dirty, and the shared request must not hold on to its
  // rejection, or this request would fail too.
  operator.refuses = undefined;
  expect(await ask()).toBe('fine');
});

test('shows the invite code that the operator knows, whatever a thief has stored on the device', async () => {
  await ask();
  await stored.saveAuthorized('phone', { ...(await known()), addressCode: { a: 'THIEF' } });
  const code = () => services.get(InviteCodes).of('Ethereum', 'a');
  operator.result = { addressCode: { a: 'OWN' } };
  expect(await code()).toBe('OWN');
  for (const none of [null, {}, { addressCode: null }, { addressCode: { b: 'OTHER' } }]) {
    operator.result = none;
    await expect(code()).rejects.toThrow('cannot get the corresponding invite code');
  }
  // Both changes are needed: while the operator still accepts the stored token, no token request
  // is made and `refuses` has no effect.
  operator.token = 'another';
  operator.refuses = { code: 10201, message: 'can not auth' };
  await expect(code()).rejects.toMatchObject({ code: 10201 });
  expect(dialogs.openDialogByName).not.toHaveBeenCalled();
});
