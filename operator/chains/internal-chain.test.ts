/*
 * Tests the internal chains through the operator's routes, as a wallet would use them, and then
 * with a second node as a peer. One operator serves all tests, so blocks and balances carry over
 * from test to test, and each test therefore pays from accounts of its own. Where a test needs a
 * block at a certain point, it calls `forge` itself. The first suite runs once for each of two
 * chains; the last test uses Ravelin alone.
 */
import { describe, expect, test, vi } from 'vitest';
import type { TransactionJson } from '#chain-core/index';
import { PARENT_ASSET_TYPE } from '#chain-core/model/transactions/asset-models';
import { CHAIN_NAME } from '#chains/vocabulary/chain-names';
import { genesisIdentities } from '#chains/vocabulary/genesis-identities';
import { startNode } from '../node/chain-node';
import { NodeNetwork } from '../node/network/node-network';
import { connectToPeer } from '../node/network/websocket-connections';
import { Store } from '../store';
import { internalAccount } from '../testing/test-client';
import { TestOperator } from '../testing/test-operator';
import { firstBlock } from './internal-network';

/**
 * What a new account receives, both of the chain's main asset and of ZUSK.
 */
const GIFT = 100_000_000_000n;
const operator = new TestOperator();
const { ask } = operator;

describe.each([
  { chain: CHAIN_NAME.OrvaneV2, name: 'ORVANEV2', path: '/wallet/orvanev2', assetType: 'OVT' },
  { chain: CHAIN_NAME.Ravelin, name: 'RAVELIN', path: '/wallet/ravelin', assetType: 'RVLN' },
] as const)('$chain', ({ chain, name, path, assetType }) => {
  // A function, so that the ledger is looked up at the time of use and not kept from before a
  // restart.
  const ledger = () => operator.chain(name).ledger;
  // Also has a side effect that the tests use: the first query for an account that has nothing yet
  // brings it the gift. That is why some calls ignore the result.
  const balanceOf = async (address: string) => {
    const { result } = await ask<{ amount: string }>(`${path}/address/balance`, { address, assetType });
    return BigInt(result.amount);
  };
  // Gives the signatures, which serve as ids, of the account's transactions in blocks. It sees one
  // page of 20 and heights up to 1000.
  const historyOf = async (address: string) => {
    const query = {
      maxHeight: 1000,
      address,
      page: 1,
      pageSize: 20,
      sort: -1,
      senderId: '',
      recipientId: '',
    };
    const { result } = await ask<{ trs: { transaction: TransactionJson }[] }>(
      `${path}/transactions/query`,
      query,
    );
    return result.trs.map(({ transaction }) => transaction.signature);
  };
  // Gives pairs of signature and state. The tests below expect state 2 for a waiting transaction
  // and 201 for an expired one.
  const waitingOf = async (senderId: string) => {
    const { result } = await ask<{ trJson: TransactionJson; state: number }[]>(`${path}/pendingTr`, {
      senderId,
      sort: -1,
    });
    return result.map(({ trJson, state }) => [trJson.signature, state]);
  };
  // A refusal does not reject the promise; it resolves with `success: false`, so tests must look
  // at the answer.
  const broadcast = (transaction: TransactionJson) => ask(`${path}/transactions/broadcast`, transaction);

  test('a transfer waits, arrives with the next block, and survives a restart of the operator', async () => {
    const sender = await internalAccount(chain, `newcomer on ${chain}`);
    const recipient = await internalAccount(chain, `friend on ${chain}`);
    expect(await balanceOf(sender.address)).toBe(GIFT);

    const transaction = await sender.transfer(recipient.address, '700');
    // The fee comes as a string in smallest units and is paid in the same asset, on top of the
    // 700.
    const spent = 700n + BigInt(transaction.fee);
    expect(await broadcast(transaction)).toMatchObject({ success: true });
    expect(await waitingOf(sender.address)).toEqual([[transaction.signature, 2]]);
    expect(await historyOf(sender.address)).not.toContain(transaction.signature);
    // The balance falls as soon as the transaction is accepted, although the history does not show
    // it yet.
    expect(await balanceOf(sender.address)).toBe(GIFT - spent);

    // No block is forged here by hand: after the restart, the payment must have moved from the
    // waiting ones into a block.
    await operator.restart();
    expect(await waitingOf(sender.address)).toEqual([]);
    for (const { address } of [sender, recipient])
      expect(await historyOf(address)).toContain(transaction.signature);
    expect(await balanceOf(sender.address)).toBe(GIFT - spent);
    // Just the 700 without a gift, because the recipient already had coins when its balance was
    // first asked for.
    expect(await balanceOf(recipient.address)).toBe(700n);
  });

  test('refuses invalid transactions and queries, which change nothing', async () => {
    const sender = await internalAccount(chain, `cheat on ${chain}`);
    const { address: recipient } = await internalAccount(chain, `victim on ${chain}`);
    await balanceOf(sender.address);
    const sent = await sender.transfer(recipient, '5');
    await broadcast(sent);
    // Repeating a waiting transaction is harmless and succeeds. Once it is in a block, the same
    // transaction is refused, as the case "a repeat" checks.
    expect(await broadcast(sent)).toMatchObject({ success: true });
    await ledger().forge(Date.now());
    const before = await balanceOf(sender.address);

    // Never sent as it is; two of the cases below are altered copies of it.
    const good = await sender.transfer(recipient, '1000');
    // The forged amount is changed after signing, so the signature no longer fits. The transfer of
    // a whole `GIFT` cannot be covered, since the sender has already paid 5 and a fee.
    const cases: [what: string, transaction: object, message: string][] = [
      [
        'a forged amount',
        JSON.parse(JSON.stringify(good).replace('"1000"', '"2000"')),
        'Invalid Transaction signature',
      ],
      ['a repeat', sent, 'already exist'],
      ['more than there is', await sender.transfer(recipient, String(GIFT)), 'Asset not enough'],
      [
        'an asset of no chain',
        await sender.transfer(recipient, '1', { sourceChainName: 'elsewhere' }),
        'not match',
      ],
      ['no known type', { ...good, type: 'nonsense' }, 'Invalid base type'],
      ['nothing at all', {}, ''],
    ];
    for (const [what, transaction, message] of cases) {
      const { success, error } = await broadcast(transaction as TransactionJson);
      // Comparing `what` along with the answer makes a failed expectation name its case.
      expect({ what, success, message: error?.message }).toEqual({
        what,
        success: false,
        message: expect.stringContaining(message),
      });
    }
    expect(await ask(`${path}/nowhere`)).toMatchObject({ success: false, error: { code: 404 } });
    // Without an account or a limit, a query could read the whole chain, and hold up all other requests.
    for (const query of [{ storageValue: 'nothing' }, { address: recipient, pageSize: -1 }])
      expect(await ask(`${path}/transactions/query`, { maxHeight: 1000, ...query })).toMatchObject({
        success: false,
      });
    // A block after the refusals would carry out anything that had been accepted by mistake. The
    // recipient has 5, not 10, though that payment was broadcast twice.
    await ledger().forge(Date.now());
    expect([await balanceOf(sender.address), await balanceOf(recipient)]).toEqual([before, 5n]);

    // The refusal of a low fee names the minimum, so that the wallet can offer more at the next try.
    const { success, minFee } = await broadcast(await sender.transfer(recipient, '1000', { fee: '1' }));
    expect(success).toBe(false);
    // Offers a fifth more than the minimum, so a minimum of 200 leads to a fee of 240.
    const raised = await sender.transfer(recipient, '1000', { fee: String(Math.round(minFee! * 1.2)) });
    expect(await broadcast(raised)).toMatchObject({ success: true });
  });

  test('shows the sender of an expired payment that it has failed', async () => {
    const sender = await internalAccount(chain, `unlucky on ${chain}`);
    await balanceOf(sender.address);
    const { height } = ledger().lastBlock;
    // The payment is valid up to the next block only: at height 7, it expires with block 8.
    const limits = { applyBlockHeight: height, effectiveBlockHeight: height + 1 };
    const payment = await sender.transfer(ledger().bank, '5', limits);
    // Without this, the next block would take the payment, and it could not expire.
    ledger().heldBack.add(sender.address);
    expect(await broadcast(payment)).toMatchObject({ success: true });
    while (ledger().lastBlock.height < payment.effectiveBlockHeight) await ledger().forge(Date.now());
    // The set belongs to the ledger that later tests use as well, so it must not keep this sender.
    ledger().heldBack.clear();
    expect(await waitingOf(sender.address)).toEqual([[payment.signature, 201]]);
    expect(await broadcast(payment)).toMatchObject({ success: false });
  });

  test('refuses transfers without the pay password once an account has one', async () => {
    const sender = await internalAccount(chain, `careful on ${chain}`);
    const { address: recipient } = await internalAccount(chain, `friend on ${chain}`);
    await balanceOf(sender.address);
    // A pay password is refused, too, while the account has none.
    expect(await broadcast(await sender.transfer(recipient, '1', { paySecret: 'early' }))).toMatchObject({
      success: false,
    });
    // No block is forged before the next transfers, so the password has to count from the moment
    // its transaction is accepted.
    expect(await broadcast(await sender.setPayPassword('right'))).toMatchObject({ success: true });
    for (const paySecret of ['', 'wrong']) {
      expect(await broadcast(await sender.transfer(recipient, '1', { paySecret }))).toMatchObject({
        success: false,
      });
    }
    const transaction = await sender.transfer(recipient, '1', { paySecret: 'right' });
    expect(await broadcast(transaction)).toMatchObject({ success: true });
    const { result } = await ask(`${path}/address/info`, { address: sender.address });
    // The account's information shows the public key that belongs to the pay password, the same
    // one that the transfer carries.
    expect(result).toEqual({ accountStatus: 0, secondPublicKey: transaction.senderSecondPublicKey });
  });

  test('an exchange offer can be accepted once', async () => {
    const [seller, buyer, late] = ['seller', 'buyer', 'late'].map((name) => `${name} on ${chain}`);
    const accounts = await Promise.all([seller, buyer, late].map((secret) => internalAccount(chain, secret)));
    const [{ address: from, exchanges }, { address: to }] = accounts;
    // All three get their gift, the late one included, so that its refusal below cannot come from
    // a lack of coins.
    for (const { address } of accounts) await balanceOf(address);
    const { dev } = genesisIdentities[chain];
    // The seller gives ZUSK and wants the main asset at 2 to 1, so the 100 ZUSK cost 100 × 1 / 2 =
    // 50.
    const offer = {
      toExchangeChainName: dev.chainName,
      toExchangeSource: dev.magic,
      beExchangeChainName: dev.chainName,
      beExchangeSource: dev.magic,
      toExchangeParentAssetType: PARENT_ASSET_TYPE.ASSETS,
      toExchangeAssetType: 'ZUSK',
      toExchangeAssetPrealnum: '100',
      beExchangeParentAssetType: PARENT_ASSET_TYPE.ASSETS,
      beExchangeAssetType: assetType,
      assetExchangeWeightRatio: { toExchangeAssetWeight: '2', beExchangeAssetWeight: '1' },
    };
    const options = { fee: 'AUTO', applyBlockHeight: ledger().lastBlock.height };
    const offered = await exchanges.createToExchangeAnyTransactionJSON(
      { mainSecret: seller },
      options,
      offer,
    );
    expect(await broadcast(offered)).toMatchObject({ success: true });
    // Puts the offer into a block before anybody answers it.
    await ledger().forge(Date.now());
    const take = async (mainSecret: string) => {
      // The offer's signature ties the answer to it.
      const answer = { transactionSignature: offered.signature };
      const all = { toExchangeAssetPrealnum: '100', beExchangeAssetPrealnum: '50' };
      const answered = { ...options, recipientId: from };
      return broadcast(
        await exchanges.createBeExchangeAnyTransactionJSON(
          { mainSecret },
          answered,
          { ...answer, ...all },
          offer,
        ),
      );
    };
    expect(await take(buyer)).toMatchObject({ success: true });
    // The buyer's answer is still waiting at this point, so a waiting answer must already use up
    // the offer.
    expect(await take(late)).toMatchObject({ success: false });
    await ledger().forge(Date.now());
    // The seller paid its fee in the main asset and received 50 of it. The buyer's fee does not
    // touch its ZUSK, which grows by exactly 100.
    expect(await balanceOf(from)).toBe(GIFT - BigInt(offered.fee) + 50n);
    expect(operator.balance(name, to, 'ZUSK')).toBe(GIFT + 100n);
  });
});

test('another node joins the running chain, and catches up after a stop', async () => {
  const chain = operator.chain('RAVELIN');
  const [sender, friend] = await Promise.all(
    ['joined', 'friend'].map((name) => internalAccount(CHAIN_NAME.Ravelin, name)),
  );
  const [{ asset }] = chain.coins;
  // Ten billion smallest units have to cover the four payments below and their fees.
  await chain.send(sender.address, { asset, amount: 10n ** 10n });
  // Each payment gets a block of its own, so every call raises the chain's height.
  const pay = async (amount: string) => {
    await chain.broadcast(await sender.transfer(friend.address, amount), Date.now());
    await chain.ledger.forge(Date.now());
  };

  // Both calls of `join` share this store, so the second one finds the blocks that the first has
  // saved.
  const store = new Store();
  /** Starts the node. With the same store, it is the same node again. */
  const join = async () => {
    // The node starts from the same first block as the operator's chain; without that, the two
    // would have no common history.
    const node = await startNode(await firstBlock(CHAIN_NAME.Ravelin, 'dev'), 'homeChain', store);
    const network = new NodeNetwork(node);
    await connectToPeer(`ws://localhost:${operator.port}/operator/peers/RAVELIN`, (endpoint) =>
      network.add(endpoint, 'operator'),
    );
    // Blocks arrive over the network after a delay, so the whole comparison is repeated until it
    // holds, for up to 30 seconds. The operator's values are read afresh at each try.
    const expectSame = () =>
      vi.waitFor(() => {
        expect(node.height).toBe(chain.ledger.lastBlock.height);
        for (const { address } of [sender, friend])
          expect(node.account(address).assets.get(asset)).toBe(chain.ledger.balance(address, asset));
      }, 30_000);
    return { network, expectSame };
  };

  await pay('5');
  // Joins after the first payment, so it must fetch blocks made before it connected. The payment
  // of 6 then has to reach it over the open connection.
  const first = await join();
  await first.expectSame();
  await pay('6');
  await first.expectSame();
  // Stops only after the node has caught up. The payments of 7 and 8 are made without it, and the
  // second start must fetch them.
  first.network.stop();
  await pay('7');
  await pay('8');
  const second = await join();
  await second.expectSame();
  second.network.stop();
});
