/*
 * Runs the invitation rewards, their withdrawal and the promotion's tiers against a test operator.
 * The first test is one long story: its steps build on the balances that earlier ones left, so
 * their order matters. It binds three customers in a chain, lets the last one pay, and then
 * withdraws the middle one's reward through failures, a late payout and two requests at once. The
 * second test reads a tier's date from the rule and asks for the tier on either side of it.
 */
import { expect, test, vi } from 'vitest';
import { Refusal } from '../routes';
import { customer } from '../testing/customer';
import type { Ask } from '../testing/test-client';
import { TestOperator } from '../testing/test-operator';

const operator = new TestOperator();
const { ask } = operator;
type Customer = Awaited<ReturnType<typeof customer>>;

/** Sends requests for which the operator's clock shows another time. */
const at =
  (time: string | number): Ask =>
  (path, body, headers) =>
    ask(path, body, { 'operator-switches': JSON.stringify({ time }), ...(headers as object) });
const resultFor = async <T>(by: Customer, path: string, clock = ask) =>
  (await clock<T>(`/payment/${path}`, undefined, by.headers)).result;

test('a mint rewards both inviters once, and they can withdraw no more than that', async () => {
  const [first, second, guest] = await Promise.all(
    ['first', 'second', 'guest'].map((id) => customer(ask, id)),
  );
  const bind = (by: Customer, { code: superiorCode }: Customer) =>
    ask('/payment/invite/addSuperiorCode', { myCode: by.code, superiorCode }, by.headers);
  expect(await bind(guest, second)).toMatchObject({ success: true });
  expect(await bind(second, first)).toMatchObject({ success: true });
  // The guest's chain of inviters already ends at the first customer, so this binding would close
  // a circle.
  expect(await bind(first, guest)).toMatchObject({ error: { code: 10204 } });

  const { treasury } = operator.chain('TRON');
  const fromTrJson = await guest.pay({ chain: 'TRON', coin: 'USDT', amount: 100_000_000n, to: treasury });
  const toTrInfo = { chainName: 'RAVELIN', address: guest.address('RAVELIN') };
  const bonusOf = (by: Customer, clock?: Ask) =>
    resultFor<object>(by, `invite/myBonus?inviteCode=${by.code}`, clock);
  await ask('/payment/recharge', { fromTrJson, toTrInfo }, guest.headers);
  // The reward is not there yet, because it is booked for a completed order and not for an
  // accepted one.
  expect(await bonusOf(second)).toMatchObject({ totalBonus: '0' });
  await operator.pass(4);
  // The order is worth 10000000000 units of ZUSK: 20 percent is 2000000000 for the direct inviter,
  // and 10 percent is 1000000000 for the inviter above.
  expect(await bonusOf(second)).toMatchObject({ totalBonus: '2000000000', yesterdayBonus: '0' });
  expect(await bonusOf(first)).toMatchObject({ totalBonus: '1000000000', withdrawable: '1000000000' });
  // A token is valid for two hours only, so the next day needs a new one.
  const tomorrow = at('+86400000');
  expect(await bonusOf(await customer(tomorrow, 'second'), tomorrow)).toMatchObject({
    yesterdayBonus: '2000000000',
  });

  const levels = await resultFor(first, `invite/inviteLevelRewardInfo?inviteCode=${first.code}`);
  expect(levels).toMatchObject([
    { level: 1, depositNum: 0, reward: '0' },
    { level: 2, depositNum: 1, addressNum: 1, reward: '1000000000' },
  ]);
  expect(await resultFor(first, 'invite/getInviteTopList')).toMatchObject([
    { rank: 1, inviteCode: second.code },
    { rank: 2, inviteCode: first.code },
  ]);

  const held = () => operator.balance('RAVELIN', second.address('RAVELIN'), 'ZUSK');
  const had = held();
  const withdraw = (by: Customer, amount: string, headers = {}) => {
    const toTrInfo = { chainName: 'RAVELIN', address: by.address('RAVELIN') };
    const body = { inviteCode: second.code, amount, toTrInfo };
    return ask('/payment/withdraw', body, { ...by.headers, ...headers });
  };
  expect(await withdraw(guest, '100000000')).toMatchObject({ error: { code: 10203 } });
  // One unit more than the whole reward is refused, and so is a single unit, which lies below the
  // minimum.
  expect(await withdraw(second, '2000000001')).toMatchObject({ error: { code: 10401 } });
  expect(await withdraw(second, '1')).toMatchObject({ error: { code: 10402 } });
  // An amount whose payout has failed can be withdrawn again.
  const failing = { 'operator-switches': JSON.stringify({ order: 'payoutFails' }) };
  await withdraw(second, '2000000000', failing);
  await operator.pass(2);
  expect(await bonusOf(second)).toMatchObject({ withdrawable: '2000000000' });
  // The amount counts as withdrawn if the payout arrives after all.
  const chain = operator.chain('RAVELIN');
  const errors = vi.spyOn(console, 'error').mockReturnValue();
  // The first broadcast breaks off with an error and the next two are refused, so the order ends
  // as failed although its payout can still be sent.
  const broken = vi.spyOn(chain, 'broadcast').mockRejectedValueOnce(new Error('The line is broken'));
  for (let refusals = 0; refusals < 2; refusals++) broken.mockRejectedValueOnce(new Refusal('Not now'));
  await withdraw(second, '100000000');
  await operator.pass(2);
  expect(await bonusOf(second)).toMatchObject({ withdrawable: '2000000000' });
  // The arguments are taken before the mock is restored, so that the very same payout can be
  // broadcast afterwards.
  const [payout] = broken.mock.calls;
  for (const mock of [broken, errors]) mock.mockRestore();
  await chain.broadcast(...payout);
  expect(await bonusOf(second)).toMatchObject({ withdrawable: '1900000000' });
  // 1900000000 is left, enough for one of the two requests but not for both.
  const answers = await Promise.all([withdraw(second, '1500000000'), withdraw(second, '1500000000')]);
  expect(answers.filter(({ success }) => success)).toHaveLength(1);
  await operator.pass(2);
  expect(await bonusOf(second)).toMatchObject({ withdrawn: '1600000000', withdrawable: '400000000' });
  expect(held() - had).toBe(1_600_000_000n);
  // The latest order comes first. The payout that arrived late counts as withdrawn, yet its order
  // is still listed like the other failed one.
  const records = await resultFor(second, `withdraw/records?inviteCode=${second.code}&page=1&pageSize=20`);
  expect(records).toMatchObject({
    dataList: [
      { state: 2, orderState: 3 },
      { state: 3, orderState: 201 },
      { state: 3, orderState: 201 },
    ],
  });
});

test('the next tier of the promotion begins on its date', async () => {
  const visitor = await customer(ask, 'visitor');
  const { depositTimeRule } = await resultFor<{ depositTimeRule: { startDate: string }[] }>(
    visitor,
    'recharge/rule',
  );
  const begin = new Date(depositTimeRule[1].startDate).getTime();
  const tierAt = async (time: number) => {
    // The time is part of the name, so each call makes a customer of its own, whose token is
    // issued at that time.
    const later = await customer(at(time), `visitor at ${time}`);
    return (await resultFor<{ depositId: number }>(later, 'recharge/currentrule', at(time))).depositId;
  };
  expect([await tierAt(begin - 1000), await tierAt(begin)]).toEqual([1, 2]);
});
