/*
 * Asks a test operator for the collections and entities of one address and follows the ids in the
 * answers down to a single entity. It runs once for each chain in `genesisIdentities`, with the
 * chain's `magic` sent in the headers. The test creates no entities itself; they come with the
 * first requests and must not multiply with later ones.
 */
import { expect, test } from 'vitest';
import { genesisIdentities, type InternalChain } from '#chains/vocabulary/genesis-identities';
import { internalAccount } from './testing/test-client';
import { TestOperator } from './testing/test-operator';

const operator = new TestOperator();

interface Page<T> {
  readonly dataList: readonly T[];
  readonly hasMore: boolean;
}

test.each(Object.keys(genesisIdentities) as InternalChain[])(
  'lists the entities of an address on %s, page by page, and shows their details',
  async (chain) => {
    const { magic } = genesisIdentities[chain].dev;
    const { address } = await internalAccount(chain, 'collector');
    const post = async <T>(path: string, body: object) => {
      const answer = await operator.ask<T>(`/center/${path}`, body, { magic });
      expect(answer).toMatchObject({ success: true });
      return answer.result;
    };
    const wanted = { address, page: 1, pageSize: 20, keyword: '' };
    // Two first requests at the same time must not give the entities twice, so the amount has to
    // be 3 all the same.
    const [collections] = await Promise.all([
      post<Page<{ factoryId: string }>>('collection/address', wanted),
      post('collection/address', wanted),
    ]);
    expect(collections).toMatchObject({ dataList: [{ dpAmount: 3 }], hasMore: false });
    const [{ factoryId }] = collections.dataList;
    // Later requests give no more entities, even after a new block, when the same gift would be another transaction.
    await operator.forge();
    const path = 'dpSet/address/collection/page';
    // Two of the three entities fit on the page, so `hasMore` is true.
    const page = await post<Page<{ entityId: string }>>(path, { ...wanted, factoryId, pageSize: 2 });
    expect(page).toMatchObject({ dataList: [{ type: 2, quantity: 3 }, {}], hasMore: true });
    // The spaces around the keyword and its capital letter must not prevent a match.
    expect(await post(path, { ...wanted, factoryId, keyword: ' Otter ' })).toMatchObject({
      dataList: [{ name: expect.stringContaining('otter') }],
    });
    const [{ entityId }] = page.dataList;
    expect(await post('dp/address/detail', { entityId })).toMatchObject({
      entityId,
      owner: address,
      dpType: 2,
    });
  },
);
