/*
 * Answers POST requests about the entities in the chains' registers. Each route picks its chain by
 * the magic in the request's context and refuses the request if that chain has no register. The
 * routes that list an address's entities go through `ownedBy`, which first waits for a gift of
 * entities to that address; the detail route looks up one id and issues nothing. `exhibitOf` then
 * adds the name, picture, type and edition size, which are worked out anew for each answer. The
 * only state kept between requests is the map of gifts under way.
 */
import { createHash } from 'node:crypto';
import { EasyMap } from '#toolkit/collections';
import type { OperatorChain } from './chains/chain';
import type { Entity, EntityRegister } from './chains/entities';
import { demand, filled, paged, post, text, whole, type RequestContext, type Route } from './routes';

/** The wallet's codes for a single item, and for an item of an edition. */
const TYPE = { single: 1, edition: 2 };

/** Routes of the digital-property server: the entities of the internal chains, with names and pictures. */
export function propertyRoutes(chains: readonly OperatorChain[]): Route[] {
  // Holds only gifts that are still under way, by chain name and owner, so that simultaneous
  // requests for one address wait for the same promise.
  const gifts = new Map<string, Promise<void>>();

  const registerOf = ({ magic }: RequestContext) => {
    const chain = chains.find(({ entities }) => entities?.magic === magic);
    // Tests `entities` and not just `chain`: if the request has no magic, the search can match a
    // chain without a register, because undefined equals undefined.
    demand(chain?.entities, `No chain has the magic ${magic}`);
    return { chain, register: chain.entities };
  };

  /** Issues a few entities to a new address, as the faucet gives coins. */
  const welcome = async ({ name }: OperatorChain, register: EntityRegister, owner: string) => {
    const key = `${name} ${owner}`;
    let gift = gifts.get(key);
    if (!gift) {
      // The names depend only on the owner, so a repeated call asks for the same three: "heron",
      // "otter" and "finch", each followed by the same 12 hex digits.
      const mark = createHash('sha256').update(owner).digest('hex').slice(0, 12);
      const names = ['heron', 'otter', 'finch'].map((name) => name + mark);
      // `finally` also removes a failed gift, so the next request tries again. There must be no
      // `await` between the lookup and `set`, or two requests could both start a gift.
      gift = register.issue(owner, names).finally(() => gifts.delete(key));
      gifts.set(key, gift);
    }
    await gift;
  };

  const ownedBy = async (address: string, keyword: string, context: RequestContext) => {
    const { chain, register } = registerOf(context);
    const owner = chain.addressOf(address);
    demand(owner, `No address of this chain: ${address}`);
    // Must finish before the register is read below, so that the first answer already contains the
    // gift.
    await welcome(chain, register, owner);
    const wanted = keyword.trim().toLowerCase();
    const owned = await register.ownedBy(owner);
    // Made anew for each request, so an issue's size is never carried over to a later one.
    const editions = new EasyMap((issueId: string) => register.sizeOfIssue(issueId));
    return owned
      .filter(({ id }) => id.includes(wanted))
      .map((entity) => exhibitOf(entity, editions.forceGet(entity.issueId)));
  };

  const page = { address: filled, page: whole, pageSize: whole, 'keyword?': text };
  return [
    post('/center/collection/address', page, async ({ address, page, pageSize, keyword = '' }, context) => {
      const owned = await ownedBy(address, keyword, context);
      // A set keeps the order of insertion, so the collections appear in the order of their first
      // entity in `owned`.
      const factories = [...new Set(owned.map(({ factoryId }) => factoryId))];
      const collections = factories.map((factoryId) => {
        const ofFactory = owned.filter((entity) => entity.factoryId === factoryId);
        // `ofFactory` is never empty, because each factory id was taken from `owned`. Its first
        // entity lends the collection its picture. With a keyword, `dpAmount` counts only the
        // entities that match.
        const [{ id: entityId, pic, quantity }] = ofFactory;
        return { factoryId, name: factoryId, dpAmount: ofFactory.length, entityId, pic, quantity };
      });
      // Pages count from 1. With 25 collections, page 3 of size 10 ends at 30: it holds the items
      // from index 20 to 24, and `hasMore` is false.
      return paged('dataList', collections, page, pageSize);
    }),
    post(
      '/center/dpSet/address/collection/page',
      { ...page, factoryId: filled },
      async ({ address, factoryId, page, pageSize, keyword = '' }, context) => {
        const owned = await ownedBy(address, keyword, context);
        // Filters before paging, so that `total` and `hasMore` refer to this collection alone.
        const entities = owned
          .filter((entity) => entity.factoryId === factoryId)
          .map(({ id: entityId, name, pic, type, quantity }) => ({ entityId, name, pic, type, quantity }));
        return paged('dataList', entities, page, pageSize);
      },
    ),
    post('/center/dp/address/detail', { entityId: filled }, async ({ entityId }, context) => {
      const { register } = registerOf(context);
      const found = await register.find(entityId);
      demand(found, `No such entity: ${entityId}`);
      const entity = exhibitOf(found, register.sizeOfIssue(found.issueId));
      const { issuedAt, ownedAt } = register.datesOf(entity);
      return {
        entityId,
        dpName: entity.name,
        dpType: entity.type,
        pic: entity.pic,
        collectionName: entity.factoryId,
        creator: entity.creator,
        owner: entity.owner,
        network: register.chainName,
        issueAt: issuedAt,
        ownAt: ownedAt,
        signature: entity.issueId,
      };
    }),
    // Lists the ids of the address's entities: those of one entity's edition, or all.
    post(
      '/center/dp/entityId',
      { address: filled, 'entityId?': filled },
      async ({ address, entityId }, context) => {
        const owned = await ownedBy(address, '', context);
        // Stays undefined if the address does not own `entityId`; the filter then matches nothing
        // and the answer is an empty list. An empty `entityId` counts as absent and gives all ids.
        const edition = owned.find(({ id }) => id === entityId)?.issueId;
        return owned.filter(({ issueId }) => !entityId || issueId === edition).map(({ id }) => id);
      },
    ),
  ];
}

interface Exhibit extends Entity {
  readonly name: string;
  readonly pic: string;
  readonly type: number;
  /** How many items the edition has. */
  readonly quantity: number;
}

/**
 * An entity as the wallet shows it. An id that begins with "m_" marks an edition: entities that one transaction has
 * issued together.
 */
function exhibitOf(entity: Entity, quantity: number): Exhibit {
  // The id "m_x_heron1" gives the name "heron1" and type 2. An id without "_" is its own name and
  // gets type 1.
  return {
    ...entity,
    name: entity.id.split('_').at(-1)!,
    pic: pictureOf(entity),
    type: entity.id.startsWith('m_') ? TYPE.edition : TYPE.single,
    quantity,
  };
}

/** A picture made from a hash of the id: two colours and a turned square. */
function pictureOf({ id }: Entity): string {
  // The first three bytes of the hash, each from 0 to 255. Times 1.4, the hue reaches at most 357
  // degrees, nearly the full circle. The corner radius goes up to 25.5, where the square has
  // become a circle.
  const [hue, turn, size] = createHash('sha256').update(id).digest();
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" viewBox="0 0 100 100">
    <rect width="100" height="100" fill="hsl(${hue * 1.4} 60% 80%)"/>
    <rect x="25" y="25" width="50" height="50" rx="${size / 10}" fill="hsl(${hue * 1.4 + 140} 55% 45%)"
      transform="rotate(${turn} 50 50)"/></svg>`;
  // The SVG contains "%", "#" or quotes that would break a data address if they were not encoded.
  return `data:image/svg+xml,${encodeURIComponent(svg)}`;
}
