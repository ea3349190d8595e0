/*
 * Runs `FetchService` against a real HTTP server on the local machine, so that `fetch`, time
 * limits and reply parsing are the platform's own. A test sets `reply`, calls the service and then
 * checks the outcome or the list in `requests`, which is emptied before each test. `client` builds
 * a service with a cache of its own, so no answer passes from one test to another.
 */
import '@angular/compiler';
import { Injector } from '@angular/core';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { afterAll, afterEach, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { Environment } from './environment';
import { FETCH_CACHE, FetchCacheTools } from './fetch-cache';
import { ApiUrl, FetchService } from './fetch-service';

let server: Server;
let origin: string;
/** The server's next reply. */
let reply: { status?: number; text: string; delay?: number };
/** The method, address, body and authorisation of each request that has arrived. */
let requests: string[] = [];

beforeAll(async () => {
  server = createServer((request, response) => {
    let body = '';
    request.on('data', (chunk) => (body += chunk));
    request.on('end', () => {
      // Empty parts are dropped: a GET without authorisation is recorded as just `GET /trend`.
      requests.push(
        [request.method, request.url, body, request.headers.authorization].filter(Boolean).join(' '),
      );
      const { status = 200, text, delay = 0 } = reply;
      setTimeout(() => response.writeHead(status).end(text), delay);
    });
  });
  // Port 0 lets the system pick a free port, so `origin` is known only once the server listens.
  await new Promise<void>((resolve) => server.listen(0, '127.0.0.1', resolve));
  origin = `http://127.0.0.1:${(server.address() as AddressInfo).port}`;
});
afterAll(() => server.close());
beforeEach(() => (requests = []));
afterEach(() => void vi.useRealTimers());

function client(): FetchService {
  // Rules go by path without the query. `/x` and `/slow` have none, so their answers are never
  // kept.
  const rules = { GET: { '/trend': 'once', '/gas': 'time' }, POST: { '/balance': 'time' } } as const;
  return Injector.create({
    providers: [
      { provide: Environment, useValue: { SERVER_URL: origin } },
      { provide: FETCH_CACHE, useValue: new FetchCacheTools(rules) },
      { provide: FetchService, useClass: FetchService, deps: [] },
    ],
  }).get(FetchService);
}

// Success needs the boolean `true`; the text "true" is refused. A `result` of null is still a
// result, while a success without `result` yields the whole envelope. Where `reply` is undefined,
// the operator has not refused, and the request may have taken effect.
test.each<[text: string, outcome: unknown]>([
  ['{"success":true,"result":{"a":1}}', { a: 1 }],
  ['{"success":true,"result":null}', null],
  ['{"success":true,"height":7}', { success: true, height: 7 }],
  ['{"success":"true","message":"odd"}', { message: 'odd' }],
  [
    '{"success":false,"error":{"message":"invite code is error","code":10200}}',
    { message: 'invite code is error', code: 10200 },
  ],
  ['{"success":false,"message":"busy","code":5}', { message: 'busy', code: 5, reply: { success: false } }],
  ['{"error":{"message":"low fee"},"minFee":7}', { message: 'low fee', reply: { minFee: 7 } }],
  // A gateway has stopped waiting: the operator may still carry out the request.
  ['{"message":"Endpoint request timed out"}', { message: 'Endpoint request timed out', reply: undefined }],
  ['{"status":504,"error":"Gateway Timeout"}', { reply: undefined }],
  ['[1]', { message: '[1]' }],
  ['null', { message: 'null' }],
  ['<html>', { name: 'SyntaxError' }],
])('reads the reply %s, whatever its status', async (text, outcome) => {
  reply = { status: 500, text };
  const fetching = client();
  // Turns a rejection into a value, so that one test body serves both kinds of row.
  const answer = await fetching.get(fetching.APP_URL('/x')).catch((error: Error) => error);
  if (answer instanceof Error) expect(answer).toMatchObject(outcome as object);
  else expect(answer).toEqual(outcome);
});

test('fails if the answer is late or the server cannot be reached', async () => {
  reply = { text: '{"success":true}', delay: 200 };
  const fetching = client();
  const url = fetching.APP_URL('/slow');
  await expect(fetching.post(url, {}, {}, 50)).rejects.toMatchObject({
    errorMessage: 'time out',
    reply: undefined,
  });
  // With 0 no abort signal is set, so the same reply after 200 ms arrives.
  await expect(fetching.post(url, {}, {}, 0)).resolves.toBeTruthy();
  await expect(fetching.get(new ApiUrl('/x', 'http://127.0.0.1:1'))).rejects.toThrow('network not connected');
});

test('keeps answers as long as the rules say, only for the same request', async () => {
  // Only the clock is faked: the server's `setTimeout` must go on running.
  vi.useFakeTimers({ toFake: ['Date'] });
  const fetching = client();
  const ask = async (...calls: (() => Promise<unknown>)[]) => {
    requests = [];
    // One after the other, because an answer is saved only when it has arrived; parallel calls
    // would all be sent.
    for (const call of calls) await call();
    return requests.length;
  };
  const trend = (query?: object) => () => fetching.get<{ n: number }>(fetching.APP_URL('/trend'), query);
  const balance = (body: object) => () => fetching.post(fetching.APP_URL('/balance'), body);

  // A refusal throws before anything is saved, so the next call asks the server again.
  reply = { text: '{"success":false,"message":"later"}' };
  await expect(trend()()).rejects.toThrow('later');
  reply = { text: '{"success":true,"result":{"n":1}}' };
  expect(await ask(trend(), trend(), trend({ page: 2 }), trend({ page: 2 }))).toBe(2);
  expect(await ask(balance({ address: 'a' }), balance({ address: 'a' }), balance({ address: 'b' }))).toBe(2);
  (await trend()()).n = 99; // pages may change their copy
  expect(await trend()()).toEqual({ n: 1 });
  vi.advanceTimersByTime(30_000);
  // At exactly 30 seconds the balance is stale and is fetched again; the trend, kept "once", is
  // not.
  expect(await ask(trend(), balance({ address: 'a' }))).toBe(1);
  vi.setSystemTime(Date.now() - 3_600_000); // the user sets the clock back
  // The balance's time now lies an hour ahead, which must not count as recent.
  expect(await ask(trend(), balance({ address: 'a' }))).toBe(1);
});

test('makes headers only for requests that are really sent', async () => {
  reply = { text: '{"success":true,"result":1}' };
  const fetching = client();
  const token = vi.fn(async () => ({ Authorization: 'Bearer t' }));
  const url = fetching.APP_URL('/gas');
  await fetching.get(url, { a: 'b c', none: undefined }, token);
  // The header function leaves no trace in the cache key, so this call finds the first answer.
  await fetching.get(url, { a: 'b c', none: undefined }, token);
  expect(requests).toEqual(['GET /gas?a=b+c Bearer t']);
  expect(token).toHaveBeenCalledOnce();
});

test('sends one request to another server, and the next one to the usual server', async () => {
  reply = { text: '{"success":true,"result":1}' };
  const url = new ApiUrl('/trend', 'http://127.0.0.1:1');
  const fetching = client();
  await fetching.get(url.disposableServerUrl(origin));
  expect(requests).toEqual(['GET /trend']);
  // The key contains the full address, so the answer kept from the other server is not used here.
  await expect(fetching.get(url)).rejects.toThrow('network not connected');
});
