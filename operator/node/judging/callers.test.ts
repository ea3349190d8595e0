/*
 * Calls the verifiers of transaction types directly, or through a story's verdict, and checks what
 * they accept, refuse or change. The tests start from a funded chain or a story, create signed
 * transactions and, where a case needs it, replace a module that the core looks up or run earlier
 * steps into blocks first. Results are compared as text: a promise that resolves counts as
 * 'accepted', one that rejects as its error message, so one comparison covers both. Most checks
 * look for only part of a message.
 */
import { expect, it } from 'vitest';
import type { AccountInfo, TransactionGetterHelper } from '#chain-core/host/host-modules';
import { MacroInputType } from '#chain-core/model/transactions/composite-models';
import { NetType } from '#chain-core/model/config/chain-config';
import type { Transaction } from '#chain-core/model/transactions/transaction';
import type { HomeChainVerifier } from '#chain-core/verify/calling-forms';
import { fundedChain } from '../testing/funded-chain';
import { Story, type Step } from './story';

// Hosts of home chains call the verifiers of transaction types with other arguments than hosts of other chains.

const outcome = (work: Promise<unknown>) =>
  work.then(
    () => 'accepted',
    (error: Error) => error.message,
  );

it('applies valid transactions of the home chain to the accounts that the host passes', async () => {
  const chain = await fundedChain('homeChain');
  const { core, height, config } = chain.node;
  // Starts empty and is passed to every call below, so whatever the verifier loads or changes
  // stays in it. The later payments are therefore judged by what the earlier ones left, although
  // no block is made.
  const accounts: Record<string, AccountInfo> = {};
  const pay = async (from: 'alice' | 'bob', to: 'alice' | 'bob' | 'carol', amount: bigint) => {
    const made = await chain.create(from, 'TRANSFER_ASSET', chain.coins(amount), {
      recipientId: chain.accounts[to].address,
      timestamp: Number(amount % 1000n),
    });
    // The cast through never replaces the declared signature with the one this kind of host uses,
    // so the compiler no longer compares these arguments with the real method.
    const verifier = core.transactionLogicVerifier.getTransactionLogicVerifier('TRANSFER_ASSET') as never as {
      verify(transaction: Transaction, height: number, accounts: object): Promise<true>;
    };
    return outcome(verifier.verify(made, height + 1, accounts));
  };
  const balances = () =>
    (['alice', 'bob', 'carol'] as const).map((name) => {
      // An account that no accepted payment has touched is missing here and gives undefined, not
      // zero.
      const { assets } = accounts[chain.accounts[name].address] ?? {};
      return assets?.[config.magic]?.[config.assetType]?.assetNumber;
    });
  // What each account starts with. Alice sends all - fee and pays the fee, which leaves exactly 0;
  // Bob then has all + all - fee.
  const all = 10n ** 14n;
  const fee = 100_000n;
  expect(await pay('alice', 'bob', all - fee)).toBe('accepted');
  // With 0 left, even one unit is refused. The balances after it show that a refusal changes
  // nothing, and Carol is still undefined because nobody has paid her.
  expect(await pay('alice', 'bob', 1n)).toContain('not enough');
  expect(balances()).toEqual([0n, 2n * all - fee, undefined]);
  expect(await pay('bob', 'carol', all + 1n)).toBe('accepted');
  // Bob had 2 * all - fee and loses all + 1 and another fee, which leaves all - 2 * fee - 1. Carol
  // adds all + 1 to her own all.
  expect(balances()).toEqual([0n, all - 2n * fee - 1n, 2n * all + 1n]);
});

it('clears the cached promises and macros when a host of the home chain asks for it', async () => {
  const { core, host } = (await fundedChain('homeChain')).node;
  // Something has to be in the cache first, or the undefined below would prove nothing.
  await host.memoryCache.setCache('promise', {});
  const verifier = core.transactionLogicVerifier.getTransactionLogicVerifier('PROMISE');
  await (verifier as HomeChainVerifier<'PROMISE'>).clearCache();
  expect(await host.memoryCache.getCache('promise')).toBeUndefined();
});

it('checks a transaction with the accounts that a host with delegates passes, and leaves them unchanged', async () => {
  const chain = await fundedChain('general');
  const { core, height, host } = chain.node;
  const made = await chain.create('alice', 'TRANSFER_ASSET', chain.coins(5n), {
    recipientId: chain.accounts.bob.address,
  });
  const verifier = core.transactionLogicVerifier.getTransactionLogicVerifier('TRANSFER_ASSET') as never as {
    verify(transaction: Transaction, height: number, accounts: object): Promise<true>;
  };
  const [sender, recipient] = await Promise.all(
    (['alice', 'bob'] as const).map((name) =>
      host.accountGetterHelper.getAccountInfoAndAssets(chain.accounts[name].address, height),
    ),
  );
  // A deep copy, because a comparison with the same object would also succeed if the verifier had
  // changed it.
  const before = structuredClone(sender);
  expect(await outcome(verifier.verify(made, height + 1, { sender, recipient }))).toBe('accepted');
  expect(sender).toEqual(before);
  // A new object with no assets, so that the sender loaded above keeps its own.
  const poor = { ...sender, accountAssets: {} };
  expect(await outcome(verifier.verify(made, height + 1, { sender: poor, recipient }))).toContain(
    'not enough',
  );
  expect(await outcome(verifier.verify(made, height + 1, { recipient }))).toContain('sender');
});

it('lists the names that carried transactions claim, and limits the new delegates of a round', async () => {
  const story = await Story.begin('general');
  const { chain, create } = story;
  const { transactionLogicVerifier: verifiers } = chain.node.core;
  const dapp = { ...chain.source, parentAssetType: 1, assetType: 'ABCDEFG8', amount: '1' };
  const passOn: Step = { key: 'TRANSFER_ANY', by: 'alice', to: 'bob', record: dapp };
  const name: Step = { key: 'USERNAME', by: 'bob', record: { alias: 'bobby' } };
  const transactions = await Promise.all([passOn, name].map((step) => create(step)));
  const both = await create({ key: 'MULTIPLE', by: 'carol', record: { transactions } });
  // The outer transaction claims no name itself: the list comes from the carried ones, in their
  // order, first the DApp's id and then the alias.
  const locks = verifiers.getTransactionLogicVerifierFromType(both.type).getLockData(both);
  expect(locks).toEqual(['ABCDEFG8', 'bobby']);

  const delegating = verifiers.getTransactionLogicVerifier('DELEGATE');
  // The stub answers just the one question the check asks, which is how many new delegates there
  // are already. With 9 there is room for another, with 10 there is none.
  const quota = (count: number) =>
    outcome(delegating.checkRegisterDelegateQuota(9, { getNumberOfNewDelegate: () => count } as never));
  expect([await quota(9), await quota(10)]).toEqual(['accepted', expect.stringContaining('full')]);
});

it('names the transactions that the chain already has when it refuses them', async () => {
  for (const generation of ['general', 'homeChain'] as const) {
    const { chain, create, verdict } = await Story.begin(generation);
    const pay = await create({ key: 'TRANSFER_ASSET', by: 'alice', to: 'bob', record: chain.coins(5n) });
    const both = await create({ key: 'MULTIPLE', by: 'carol', record: { transactions: [pay] } });
    await chain.forge(both);
    const [inner, outer] = [pay.signature, both.signature];
    // The two generations word this differently: the general one cuts each signature to eight
    // characters and puts the outer one first, the home chain shows them whole, in brackets, with
    // the inner one first.
    const shown =
      generation === 'general' ? `${outer.slice(0, 8)},${inner.slice(0, 8)}` : `[${inner},${outer}]`;
    expect(await verdict(both)).toContain(`signatures ${shown} in blockChain already exist`);
  }
});

it('limits how deep promises can be nested, and how much one transaction can release', async () => {
  const story = await Story.begin('general');
  const { chain, create, signature } = story;
  const promise = (n: number, record: Step['record']): Step => ({
    key: 'PROMISE',
    by: 'alice',
    to: 'bob',
    as: `promise ${n}`,
    record,
  });
  const resolve = (n: number): Step => ({
    key: 'PROMISE_RESOLVE',
    by: 'bob',
    to: 'alice',
    record: { promiseId: signature(`promise ${n}`) },
  });
  const pay: Step = { key: 'TRANSFER_ASSET', by: 'alice', to: 'bob', record: chain.coins(5n) };
  await story.run([promise(1, async () => ({ transaction: await create(pay) }))]);
  // Each promise carries the transaction that resolves the one before, so promise 7 leads through
  // six others to the payment in promise 1. The steps must run one after another, since a resolve
  // needs the signature of a promise that has already been made.
  for (let n = 2; n < 8; n++) {
    const inner = await create(resolve(n - 1));
    await story.run([promise(n, { transaction: inner })]);
  }
  // The timestamps differ so that the 101 resolves of the same promise are different transactions
  // with their own signatures.
  const resolves = Array.from({ length: 101 }, (_, timestamp) =>
    create({ ...resolve(1), changes: { timestamp } }),
  );
  const many = await create({
    key: 'MULTIPLE',
    by: 'carol',
    record: { transactions: await Promise.all(resolves) },
  });
  expect(await story.verdict(many)).toContain('released in transactions');
  // This limit counts what is inside the released transactions: three resolves of a promise with
  // 700 payments come to 2100 payments, though only three promises are released.
  const payments = Array.from({ length: 700 }, (_, timestamp) => create({ ...pay, changes: { timestamp } }));
  const crowd = await create({
    key: 'MULTIPLE',
    by: 'alice',
    record: { transactions: await Promise.all(payments) },
  });
  await story.run([{ ...promise(0, { transaction: crowd }), changes: { fee: '1000000000' } }]);
  const three = [1, 2, 3].map((timestamp) => create({ ...resolve(0), changes: { timestamp } }));
  const transactions = await Promise.all(three);
  expect(
    await story.verdict(await create({ key: 'MULTIPLE', by: 'carol', record: { transactions } })),
  ).toContain('number in transactions');
  // Here size matters, not number: five releases of a remark with 350,000 characters make
  // 1,750,000 bytes of remarks alone.
  const long = await create({
    ...pay,
    changes: { remark: { text: ' '.repeat(350_000) }, fee: '1000000000' },
  });
  await story.run([{ ...promise(8, { transaction: long }), changes: { fee: '1000000000' } }]);
  const five = [1, 2, 3, 4, 5].map((timestamp) => create({ ...resolve(8), changes: { timestamp } }));
  const longOnes = { transactions: await Promise.all(five) };
  expect(await story.verdict(await create({ key: 'MULTIPLE', by: 'carol', record: longOnes }))).toContain(
    'released bytes in transactions',
  );
  // The input replaces the fee of the template, so each call below yields a complete payment.
  // Eleven calls are refused like too many resolved promises, because what a macro generates
  // counts as released too.
  const inputs = [{ name: 'fee', keyPath: 'fee', type: MacroInputType.TEXT }];
  await story.run([
    { key: 'MACRO', by: 'bob', record: async () => ({ inputs, template: await create(pay) }) },
  ]);
  const call = { macroId: signature('MACRO'), inputs: { fee: '10000000' } };
  const calls = Array.from({ length: 11 }, (_, timestamp) =>
    create({ key: 'MACRO_CALL', by: 'alice', record: call, changes: { timestamp } }),
  );
  const record = async () => ({ transactions: await Promise.all(calls) });
  expect(await story.verdict(await create({ key: 'MULTIPLE', by: 'carol', record }))).toContain('released');
  const last = await create(resolve(7));
  expect(await story.verdict(last)).toBe('accepted');
  // Resolving promise 7 is still accepted, but a promise around that same resolve is one level too
  // deep.
  const deeper = await create(promise(9, { transaction: last }));
  expect(await story.verdict(deeper)).toContain('depth in transactions');
  await chain.forge(last);
});

it('still accepts grabs in early blocks of Dunmore that do not match their gift', async () => {
  const story = await Story.begin('dunmore');
  const { chain, create } = story;
  const { core, config, host } = chain.node;
  const gift = { ...chain.coins(300n), cipherPublicKeys: [], totalGrabableTimes: 3, giftDistributionRule: 0 };
  await story.run([{ key: 'GIFT_ASSET', by: 'alice', as: 'gift', record: gift }]);
  const getter = host.transactionGetterHelper;
  const everywhere = { start: 1, end: 1000 };
  // Ignores the range of heights that the caller asks for. The heights judged below lie far beyond
  // the few blocks of this chain, and the gift in its early block must still be found.
  const atAnyAge: Partial<TransactionGetterHelper> = {
    getTransactionAndBlockSignatureBySignature: (signature) =>
      getter.getTransactionAndBlockSignatureBySignature(signature, everywhere),
  };
  core.moduleMap.set('transactionGetterHelper', { ...getter, ...atAnyAge });
  const judge = async (height: number) => {
    const heights = { applyBlockHeight: height, effectiveBlockHeight: height };
    const grab: Step = {
      key: 'GRAB_ASSET',
      by: 'bob',
      to: 'alice',
      // The copied gift claims 2 grabs where the real one has 3. The amount fits the false claim:
      // 300 / 2 = 150, not 300 / 3 = 100.
      record: async ({ copy, signatures }) => ({
        ...(await signatures('gift')),
        amount: '150',
        giftAsset: { ...copy('gift'), totalGrabableTimes: 2 },
      }),
    };
    return outcome(core.transactionLogicVerifier.judge(await create(grab, {}, heights), height));
  };
  // Set only after the gift is in a block, so that just the judging below runs with the main net's
  // rules.
  Object.defineProperty(config, 'netType', { value: NetType.MAINNET });
  expect(await judge(509_001)).toContain('not match');
  // 509,000 is the last height at which the mismatch is tolerated. The check excludes only this
  // one message, so a refusal for another reason would pass.
  expect(await judge(509_000)).not.toContain('not match');
});

// The id names height 120. The first check wants it to be at least the current height, so 100 and
// 120 pass and 121 fails; the second wants both to be equal, so only 120 passes.
it.each([
  [100, 'accepted', 'should be 100'],
  [120, 'accepted', 'accepted'],
  [121, 'greater than or equals to 121', 'should be 121'],
])(
  'checks the height in a certificate id, also in carried transactions: at %i',
  async (height, isSince, isFrom) => {
    const { chain, create } = await Story.begin('general');
    const certificate = { ...chain.source, certificateId: '120:diploma', type: 2 };
    const issue = await create({ key: 'ISSUE_CERTIFICATE', by: 'alice', to: 'bob', record: certificate });
    const both = await create({ key: 'MULTIPLE', by: 'carol', record: { transactions: [issue] } });
    const { transactionLogicVerifier: verifiers } = chain.node.core;
    for (const transaction of [issue, both]) {
      const verifier = verifiers.getTransactionLogicVerifierFromType(transaction.type);
      // The async wrapper turns an error thrown at once into a rejected promise, which is the only
      // kind that can be read as text here.
      const since = async () => verifier.checkCertificateOnChainHeight(transaction, height);
      const from = async () => verifier.isCertificateOnChainHeight(transaction, height);
      expect(await outcome(since())).toContain(isSince);
      expect(await outcome(from())).toContain(isFrom);
      // An id without a height in front has nothing to compare and passes at every height in the
      // table.
      expect(() => verifier.checkOnChainHeight('diploma', height)).not.toThrow();
    }
  },
);

it.each(['general', 'dunmore'] as const)(
  'lets the host check its custom transactions on a %s chain',
  async (generation) => {
    const story = await Story.begin(generation);
    const { chain, create, verdict, address } = story;
    const { core } = chain.node;
    const own: Step = { key: 'CUSTOM', by: 'alice', record: { type: 'mine' } };
    // The functions below read both variables when they are called, so assigning them later
    // changes the host's answers without setting the module again.
    let [isGood, amount] = [false, '-5'];
    core.moduleMap.set('customTransactionCenter', {
      verify: async () => ({ ret: true, message: '' }),
      logicVerify: async () => ({ ret: isGood }),
      apply: async () => [
        [
          'asset',
          { address: address('alice'), assetInfo: core.config, amount, sourceAmount: amount.slice(1) },
        ],
      ],
    });
    expect(await verdict(await create(own))).toContain('invalid');
    isGood = true;
    await story.run([own]);
    // Twenty nines are far more than Alice has. The host still approves, so the refusal comes from
    // checking the changes that apply returns against her balance.
    amount = `-${'9'.repeat(20)}`;
    expect(await verdict(await create(own))).toContain('not enough');
  },
);
