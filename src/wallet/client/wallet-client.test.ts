/*
 * Checks how request addresses are built, how refusals become errors and how typed amounts are
 * cut, all without a network. `client` joins the real services to a made-up environment, and the
 * tests of refusals replace the global `fetch` before they send anything.
 */
import '@angular/compiler';
import { Injector } from '@angular/core';
import { afterEach, expect, test, vi } from 'vitest';
import { Environment } from '#shell/framework/environment';
import { FETCH_CACHE, FetchCacheTools } from '#shell/framework/fetch-cache';
import { FetchError, FetchService } from '#shell/framework/fetch-service';
import { getValueByDecimalsRange } from './typed-amount';
import { FeeError, VariableUrl, WalletFetchService } from './wallet-fetch-service';

// Without this, a stubbed `fetch` would stay in place for the tests that follow.
afterEach(() => void vi.unstubAllGlobals());

/**
 * Each call makes a new injector with its own cache, so no reply carries over between tests.
 */
function client(environment: object): WalletFetchService {
  return Injector.create({
    providers: [
      { provide: Environment, useValue: environment },
      { provide: FETCH_CACHE, useValue: new FetchCacheTools({ GET: {}, POST: {} }) },
      { provide: FetchService, useClass: FetchService, deps: [] },
      { provide: WalletFetchService, useClass: WalletFetchService, deps: [] },
    ],
  }).get(WalletFetchService);
}

test('uses the given server, or that of the build', () => {
  const servers = { SERVER_URL: 'http://api', DEV_WALLET_SERVER_URL: 'http://api:4000' };
  expect(String(client(servers).APP_URL('/wallet/x'))).toBe('http://api/wallet/x');
  expect(String(client({ ...servers, development: true }).APP_URL('/x'))).toBe('http://api:4000/x');
  // A server named by the caller wins, so the environment may be empty here.
  expect(String(client({}).APP_URL('/x', 'http://other'))).toBe('http://other/x');
  expect(() => client({}).APP_URL('/x')).toThrow('environment missing wallet server url configguration');
});

// The fee is multiplied by 12/10 and rounded to the nearest unit: 7 gives 8.4 and so 8, 13 gives
// 15.6 and so 16. The last one is text, because a number cannot hold 2^53 + 1 exactly.
test.each([
  [15, '18'],
  [7, '8'],
  [13, '16'],
  [25, '30'],
  ['9007199254740993', '10808639105689192'],
])('raises a minimum fee of %s to %s', async (minFee, raised) => {
  const reply = { success: false, error: { message: 'fee is not enough', code: 5 }, minFee };
  vi.stubGlobal('fetch', async () => Response.json(reply, { status: 400 }));
  const server = client({ SERVER_URL: 'http://api' });
  const refusal = await server.post(server.APP_URL('/x')).catch((error: unknown) => error);
  expect(refusal).toBeInstanceOf(FeeError);
  expect(refusal).toMatchObject({ errorMessage: 'fee is not enough', code: 5, minFee: raised });
});

// "x" is no decimal number, so the original error passes through.
test('turns no other refusal into a fee error', async () => {
  vi.stubGlobal('fetch', async () =>
    Response.json({ success: false, error: { message: 'no' }, minFee: 'x' }),
  );
  const server = client({ SERVER_URL: 'http://api' });
  const refusal = await server.get(server.APP_URL('/x')).catch((error: unknown) => error);
  expect(refusal).toBeInstanceOf(FetchError);
  expect(refusal).not.toBeInstanceOf(FeeError);
});

test('escapes values in paths', () => {
  const url = new VariableUrl('/api/v2/address/{{address}}');
  expect(url.getUrl({ address: 'x' }, { page: 1, pageSize: 10 })).toBe(
    '/api/v2/address/x?page=1&pageSize=10&',
  );
  // The value holds `$&`, which a replacement given as text would expand to the placeholder; a
  // replacement function keeps it literal.
  expect(url.getUrl({ address: '../../$&?a=b' })).toBe('/api/v2/address/..%2F..%2F%24%26%3Fa%3Db');
});

// Text is read up to the first character that does not fit, so "1e5" gives "1", while the number
// 1e-7 is written out first.
test.each([
  ['12.345678912', 8, '12.34567891'],
  ['12.3abc', 8, '12.3'],
  ['-5', 8, '5'],
  [' 7 ', 8, '7'],
  ['1.5', 0, '1.'],
  ['.5', 8, '.5'],
  ['.', 8, ''],
  ['1e5', 8, '1'],
  ['0x1F', 8, '0'],
  ['Infinity', 8, ''],
  [1e-7, 8, '0.0000001'],
  [NaN, 8, ''],
])('the amount %s with %i decimals is %s', (typed, decimals, amount) => {
  expect(getValueByDecimalsRange(typed, decimals)).toBe(amount);
});
