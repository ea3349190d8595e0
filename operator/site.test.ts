/*
 * Sends real HTTP requests to `siteServer` over a temporary folder. A file named "secret" lies
 * beside the served folder, so a path that climbed out would find it. `ask` reads the port from
 * the running server and therefore works only after `beforeAll`.
 */
import { once } from 'node:events';
import { mkdir, mkdtemp, rm, writeFile } from 'node:fs/promises';
import { createServer, request, type IncomingMessage, type OutgoingHttpHeaders } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { siteServer } from './site';

const folder = await mkdtemp(join(tmpdir(), 'site-'));
const server = createServer((question, answer) => void siteServer(join(folder, 'site'))(question, answer));

beforeAll(async () => {
  await mkdir(join(folder, 'site'));
  await writeFile(join(folder, 'site/index.html'), 'page');
  await writeFile(join(folder, 'secret'), 'secret');
  // Port 0 lets the system choose a free port, so parallel runs do not collide.
  await once(server.listen(0, 'localhost'), 'listening');
});
afterAll(async () => {
  server.close();
  await rm(folder, { recursive: true });
});

test.each([
  ['/?query', 200],
  ['//', 200],
  ['/index.html', 200],
  ['/site', 404],
  ['/../secret', 404],
  ['/%2e%2e/secret', 404],
  ['/../secret%zz', 404],
  ['/a%00b', 404],
])('answers %s with %d', async (path, status) => {
  expect((await ask(path)).statusCode).toBe(status);
  // A browser that opens a page's own address gets the app.
  expect((await ask(path, { accept: 'text/html,*/*' })).statusCode).toBe(200);
});

test('sends a file again only when it has changed', async () => {
  const { etag } = (await ask('/')).headers;
  expect((await ask('/', { 'if-none-match': etag })).statusCode).toBe(304);
  // The new text has 8 bytes instead of 4, so the tag changes even if both writes get the same
  // time.
  await writeFile(join(folder, 'site/index.html'), 'new page');
  expect((await ask('/', { 'if-none-match': etag })).statusCode).toBe(200);
});

/**
 * Passes the path on as written; a URL parser would resolve ".." before sending. `resume` discards
 * the body, so that the connection does not stay busy.
 */
async function ask(path: string, headers: OutgoingHttpHeaders = {}): Promise<IncomingMessage> {
  const { port } = server.address() as AddressInfo;
  const [answer] = await once(request({ port, host: 'localhost', path, headers }).end(), 'response');
  return (answer as IncomingMessage).resume();
}
