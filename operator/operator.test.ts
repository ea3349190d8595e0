/*
 * Exercises the operator over HTTP through the client that `askAt` returns. One operator runs
 * inside the test process on a port that the system chooses, and the first tests share it together
 * with its chains, devices and switches, so a test that changes shared state has to put it back.
 * The tests about a killed process and a full disk start operators of their own in subfolders of
 * `data`, where they can do no damage to the shared one.
 */
import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { Wallet } from 'ethers';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { customer } from './testing/customer';
import { askAt, internalAccount, type Ask } from './testing/test-client';
import { startOperator, type Operator } from './operator';
import { Store } from './store';
import type { Switches } from './switches';

const data = mkdtempSync(join(tmpdir(), 'operator-'));
let operator: Operator;
let ask: Ask;
/** Operators that run in processes of their own. They must be killed, or they would run on after the tests. */
const children: ChildProcess[] = [];

beforeAll(async () => {
  // With an hour between the timers' runs, a test sees only the blocks made at the start or caused
  // by its own requests.
  operator = await startOperator({ port: 0, site: 'dist', data, forgeInterval: 3600 });
  ask = askAt(operator.port);
});
afterAll(async () => {
  for (const child of children) child.kill('SIGKILL');
  // The operator closes its store in `stop`, so this has to finish before the folder with the
  // database is deleted.
  await operator.stop();
  rmSync(data, { recursive: true });
});

test('a device gets a token and coins for the addresses that it has signed for, and can be invited once', async () => {
  const [guest, host] = [await customer(ask, 'guest'), await customer(ask, 'host')];
  expect(guest.expiredTime).toBeGreaterThan(Date.now());
  const [{ address }] = guest.authInfos;
  const { result: assets } = await ask('/wallet/chainData/multiGetAssetInfo', {
    queryParams: [
      { chainName: 'RAVELIN', address, assetType: 'RVLN' },
      { chainName: 'ETH', address: guest.authInfos[1].address },
    ],
  });
  // Shows that the faucet has already paid: 100000000000 with 8 decimals is 1000 RVLN, and 10^19
  // with 18 decimals is 10 ETH. The answers come in the order of the queries.
  expect(assets).toMatchObject([
    { amount: '100000000000', decimals: 8 },
    { amount: String(10n ** 19n), decimals: 18 },
  ]);

  const bind = (superiorCode: string) =>
    ask('/payment/invite/addSuperiorCode', { myCode: guest.code, superiorCode }, guest.headers);
  // The order of these four calls counts. The two refused codes, an unknown one and the guest's
  // own, must leave the guest without a superior, or the host's code would be refused at its first
  // use too.
  expect(await bind('NOBODY')).toMatchObject({ error: { code: 10200 } });
  expect(await bind(guest.code)).toMatchObject({ error: { code: 10204 } });
  expect(await bind(host.code)).toMatchObject({ result: { data: { superiorCode: host.code } } });
  expect(await bind(host.code)).toMatchObject({ error: { code: 10202 } });
  const superior = `/payment/invite/superiorCode?inviteCode=${guest.code}`;
  expect(await ask(superior, undefined, guest.headers)).toMatchObject({
    result: { superiorInfo: { inviteCode: host.code } },
  });
  // Without a token the error is 10100. Below, the host does send a valid token, but asks about
  // the guest's code, which gives 10203 instead.
  expect(await ask(superior)).toMatchObject({ error: { code: 10100 } });
  const range = `/payment/swap/range?inviteCode=${guest.code}&assetType=BNB&chainName=BSC`;
  for (const path of [superior, range])
    expect(await ask(path, undefined, host.headers)).toMatchObject({ error: { code: 10203 } });

  // A device that has lost its token can still find its invite code and addresses.
  const byDevice = (deviceId: string) => ask(`/payment/invite/getInviteCodeByDevice?deviceId=${deviceId}`);
  expect([await byDevice('guest'), await byDevice('new')]).toMatchObject([
    { result: guest.code },
    { result: null },
  ]);
  expect(await ask(`/payment/invite/addressByCode?inviteCode=${guest.code}`)).toMatchObject({
    result: guest.authInfos.map((info) => info.address),
  });

  const authorise = (deviceId: string, authorisation: object) =>
    ask('/payment/verify/token', { deviceId, authInfos: [authorisation] });
  const notSigned = { error: { code: 10103 } };
  // The device id is part of the signed text, as in `guest:ETH-…` below. The guest's genuine
  // signature therefore proves nothing for a device with another id.
  expect(await authorise('thief', guest.authInfos[0])).toMatchObject(notSigned);

  // A text that was signed for another app must not pass as an authorisation, with an invented device id and public
  // key.
  const late = Wallet.createRandom();
  const { address: lateAddress } = late;
  const signed = async (text: string) => ({
    chainId: 'ETH',
    address: lateAddress,
    signature: await late.signMessage(text),
  });
  // Joined as device, chain, address and public key, the device id `Account` and the key `Thank
  // you` would give exactly this text, so the signature itself is valid for it.
  const login = await signed(`Account:ETH-${lateAddress}-Thank you`);
  expect(await authorise('Account', { ...login, publicKey: 'Thank you' })).toMatchObject({ success: false });

  // An older token is not valid for addresses that the device signs with later.
  expect(await authorise('guest', await signed(`guest:ETH-${lateAddress}`))).toMatchObject({ success: true });
  const { result } = await ask<{ addressCode: object }>('/payment/invite/myCode', undefined, guest.headers);
  // Compares with `toEqual`, because `toMatchObject` would overlook an additional entry for the
  // later address.
  expect(result.addressCode).toEqual(guest.addressCode);
});

test('switches affect only their own client and paths, or all clients', async () => {
  const path = '/wallet/eth/trans/prep';
  const body = { from: `0x${'1'.repeat(40)}` };
  // Sends the same request each time, with switches that travel in a header or a cookie and so
  // concern this one request. The cookie needs URI encoding for the JSON, and stands behind
  // another cookie to show that the operator finds it by name.
  const troubled = (switches: Switches, as: 'header' | 'cookie' = 'header') => {
    const json = JSON.stringify(switches);
    const headers = new Headers(as === 'header' ? { 'operator-switches': json } : undefined);
    if (as === 'cookie') headers.set('cookie', `a=b; operator-switches=${encodeURIComponent(json)}`);
    return ask<{ gasPrice: string; txCount: number }>(path, body, headers);
  };
  const refuse = { message: 'closed today', code: 10403 };
  expect(await troubled({ refuse })).toEqual({ success: false, error: refuse });
  expect(await troubled({ refuse }, 'cookie')).toEqual({ success: false, error: refuse });
  // The path of the request begins with `/wallet/`, so a refusal for `/payment/` leaves it alone.
  expect(await troubled({ refuse, paths: '/payment/' })).toMatchObject({ success: true });
  // Overrides are laid over the real answer: `gasPrice` is replaced, `txCount` stays 0, and the
  // dot in `deep.er` leads into a nested object.
  expect(await troubled({ result: { gasPrice: '1', 'deep.er': 2 } })).toMatchObject({
    result: { gasPrice: '1', txCount: 0, deep: { er: 2 } },
  });
  // Here the override changes the request before the route reads it, so the route itself fails on
  // the sender `nobody`.
  expect(await troubled({ request: { from: 'nobody' } })).toMatchObject({ success: false });
  await expect(troubled({ offline: true })).rejects.toThrow();
  const started = performance.now();
  await troubled({ slow: 80 });
  // Allows a millisecond less than 80, because a timer can fire slightly early when measured with
  // this clock.
  expect(performance.now() - started).toBeGreaterThan(79);

  // Switches set at the desk apply to clients that send none themselves. The empty object
  // afterwards must get through despite the refusal, and it also restores the shared operator for
  // the following tests.
  await ask('/desk/switches', { refuse });
  expect(await ask(path, body)).toMatchObject({ success: false });
  await ask('/desk/switches', {});
  expect(await ask(path, body)).toMatchObject({ success: true });
});

test('allows requests from the origins of the packed apps, and from no other site', async () => {
  const url = `http://localhost:${operator.port}/operator/wallet/eth/trans/prep`;
  for (const [origin, allowed] of [
    ['https://localhost', 'https://localhost'],
    ['capacitor://localhost', 'capacitor://localhost'],
    ['https://elsewhere.example', null],
  ] as const) {
    // Node's `fetch` does not enforce the browser's rules on origins, so the test sends the
    // preflight itself and compares the headers. A foreign origin has to give `[false, null,
    // null]`.
    const preflight = await fetch(url, { method: 'OPTIONS', headers: { origin } });
    const answer = await fetch(url, { method: 'POST', headers: { origin }, body: '{}' });
    const origins = [preflight, answer].map(({ headers }) => headers.get('access-control-allow-origin'));
    expect([preflight.ok, ...origins]).toEqual([allowed !== null, allowed, allowed]);
  }
});

test('an accepted transfer survives a killed operator, even if its answer never came', async () => {
  const folder = join(data, 'killed');
  // Both starts use the same folder and omit `--fresh`, so the second process finds what the first
  // one has stored.
  const start = async () => {
    const args = [
      '--import',
      'tsx',
      'operator/main.ts',
      '--port',
      '0',
      '--data',
      folder,
      '--forge-interval',
      '3600',
    ];
    const child = spawn(process.execPath, args, { stdio: ['ignore', 'pipe', 'inherit'] });
    children.push(child);
    // The port is known only to the child, which prints its address. The first output also tells
    // that requests can begin.
    const [line] = await once(child.stdout, 'data');
    return { child, ask: askAt(Number(/localhost:(\d+)/.exec(String(line))![1])) };
  };
  const { address, transfer } = await internalAccount(CHAIN_NAME.Ravelin, 'unlucky');
  const first = await start();
  // A question about the balance makes the faucet give coins to the address. Without it, the
  // sender could not pay for the transfer.
  await first.ask('/wallet/ravelin/address/balance', { address, assetType: 'RVLN' });
  const { address: friend } = await internalAccount(CHAIN_NAME.Ravelin, 'friend');
  const headers = { 'operator-switches': JSON.stringify({ silent: true }) };
  const transaction = await transfer(friend, '9');
  // Not awaited, because with `silent` no answer comes. The test learns from the list of pending
  // transactions that the operator has accepted the transfer, and kills the process only then.
  const answer = first.ask('/wallet/ravelin/transactions/broadcast', transaction, headers);
  const waiting = async () =>
    (await first.ask<object[]>('/wallet/ravelin/pendingTr', { senderId: address })).result;
  await expect.poll(waiting).toMatchObject([{ trJson: transaction }]);
  first.child.kill('SIGKILL');
  // The broken connection must reject the request. The expectation is attached right after the
  // kill, so that the rejection does not go unhandled.
  await expect(answer).rejects.toThrow();

  const second = await start();
  const query = { maxHeight: 100, signature: transaction.signature };
  // At its start, the operator makes a block on an internal chain where a transaction waits, so
  // this query need not wait for the hourly timer.
  const { result } = await second.ask('/wallet/ravelin/transactions/query', query);
  expect(result).toMatchObject({ trs: [{ transaction }] });
});

test('continues after a full disk, and draws invite codes at random', async () => {
  const folder = join(data, 'full');
  const { port, stop } = await startOperator({ port: 0, site: 'dist', data: folder, forgeInterval: 0.05 });
  const complain = vi.spyOn(console, 'error').mockReturnValue();
  // Replaced on the prototype, and only after the start, so that the running operator's existing
  // store fails from now on.
  const write = vi.spyOn(Store.prototype, 'atomically').mockImplementation(() => {
    throw new Error('database or disk is full');
  });
  // More than 20 attempts, with 50 milliseconds between a timer's runs, show that the timers go on
  // after a failed write.
  await vi.waitFor(() => expect(write.mock.calls.length).toBeGreaterThan(20));
  write.mockRestore();
  expect(complain).toHaveBeenCalled();
  complain.mockRestore();
  const question = { from: `0x${'1'.repeat(40)}` };
  expect(await askAt(port)('/wallet/eth/trans/prep', question)).toMatchObject({ success: true });

  // If invite codes were calculated from addresses, a thief could search for an address with somebody else's code.
  const [here, elsewhere] = [await customer(askAt(port), 'guest'), await customer(ask, 'guest')];
  expect(here.code).not.toBe(elsewhere.code);
  // Has to close the database before `afterAll` deletes the folder around it.
  await stop();
});
