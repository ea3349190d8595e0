/*
 * Judges events that change an account's own record or register an alias, a chain or a migration.
 * An effect reads the present state from the judgment's book, refuses through `ensure` where a
 * condition fails, and then writes the new state into the same book. Account fields go through
 * `changeAccount`; the other records are written under the name and arguments of the lookup that
 * finds them. Checks come before writes, so a refused event leaves nothing of its own in the book.
 */
import type { KnownChain } from '#chain-core/host/host-modules';
import { ensure } from '#chain-core/model/errors/refusals';
import { FROZEN_STATES } from '#chain-core/model/statuses';
import { encodeBinaryToHex } from '#toolkit/bytes';
import type { Judgment } from '../judgment';
import type { EffectsOf } from './effect';
import { checkMainBalance, checkOtherAssets, checkPossessions } from './freezing';

/** Effects on accounts and votes, and the registration of other chains and of migrations. */
export const accountEffects = {
  /** Refuses to freeze an account twice, whatever the reasons. */
  async frozenAccount({ address, accountStatus }, { book }) {
    // An account that the book doesn't know, or one without a status, is judged as status 0.
    const { accountStatus: status = 0 } = (await book.getAccountInfo(address)) ?? {};
    ensure(!FROZEN_STATES.includes(status), 'ACCOUNT_FROZEN', { address, status });
    await book.changeAccount(address, { accountStatus });
  },

  async setSecondPublicKey({ address, secondPublicKeyBuffer }, { book }) {
    // The key arrives as bytes, but the account record holds it as hex text.
    await book.changeAccount(address, { secondPublicKey: encodeBinaryToHex(secondPublicKeyBuffer) });
  },

  async setUsername({ address, alias }, judgment) {
    const { book } = judgment;
    const errorId = judgment.errorId('USERNAME_ALREADY_EXIST');
    ensure(!(await book.getAlias(alias)), 'USERNAME_ALREADY_EXIST', { errorId });
    const hasName = (await book.getAccountInfo(address))?.username;
    const hasNameId = judgment.errorId('ACCOUNT_ALREADY_HAVE_USERNAME');
    ensure(!hasName, 'ACCOUNT_ALREADY_HAVE_USERNAME', { errorId: hasNameId });
    // Both directions are needed: this write makes the alias taken for the next `getAlias`, and
    // the one below makes the account refuse a second name.
    book.write('getAlias', [alias], { address });
    await book.changeAccount(address, { username: alias });
  },

  // Delegates and votes

  async registerToDelegate({ address }, judgment) {
    // An unknown account gives undefined here and passes as not yet a delegate.
    const isDelegate = (await judgment.book.getAccountInfo(address))?.isDelegate;
    const errorId = judgment.errorId('ACCOUNT_ALREADY_DELEGATE');
    ensure(!isDelegate, 'ACCOUNT_IS_ALREADY_AN_DELEGATE', { address, errorId });
    await judgment.book.changeAccount(address, { isDelegate: true });
  },
  acceptVote: ({ address }, judgment) => setAcceptance(judgment, address, true),
  rejectVote: ({ address }, judgment) => setAcceptance(judgment, address, false),

  /** An account votes with the equity that it had in the round before. */
  async voteEquity({ address, equity }, judgment) {
    const { book, config, transaction, generation, round } = judgment;
    const { equityInfo } = (await book.getAccountInfo(address)) ?? {};
    // Equity recorded for another round counts as zero. In round 8, a record of round 7 with 500
    // gives 500, but a record of round 6 gives 0.
    const before = equityInfo?.round === round - 1 ? BigInt(equityInfo.equity) : 0n;
    // The equity of the event is signed, and a negative one spends: 500 and -200 leave 300, while
    // 500 and -600 give -100, which is refused.
    const left = before + BigInt(equity);
    ensure(left >= 0n, 'ACCOUNT_REMAIN_EQUITY_NOT_ENOUGH', {
      reason: `Transaction signature: ${transaction.signature} address: ${address} hodingEquity: ${before} spendEquity: ${equity}`,
      errorId: judgment.errorId('ACCOUNT_REMAIN_EQUITY_NOT_ENOUGH'),
    });
    const words = generation === 'dunmore' ? undefined : 'vote account need min remain asset';
    await checkMainBalance(judgment, address, config.voteMinChainAsset, words);
    // The rest is filed under the round before, not the current one. A second vote in the same
    // round therefore finds the reduced rest.
    await book.changeAccount(address, { equityInfo: { round: round - 1, equity: String(left) } });
  },

  // Other chains

  async registerChain({ address, genesisBlock }, judgment) {
    const { book, config, generation } = judgment;
    const least = config.registerChainMinChainAsset;
    await checkOtherAssets(judgment, address);
    // The same checks run on both paths, but `homeChain` leaves the main balance for last. The
    // order decides which refusal an account gets if it fails more than one.
    if (generation !== 'homeChain') await checkMainBalance(judgment, address, least);
    await checkPossessions(judgment, address);
    if (generation === 'homeChain') await checkMainBalance(judgment, address, least);

    const chain = genesisBlock as KnownChain['genesisBlock'] & { readonly assetType: string };
    const { magic, chainName, assetType } = chain;
    // Chain names and asset types share the `getCurrency` lookup, so a new chain can't take a word
    // that an earlier asset type or chain name uses. The names are looked up before the writes
    // below, so one chain may use the same word for both.
    const names = [
      ['Magic', magic, 'getMagic', 'MAGIC_ALREADY_EXIST'],
      ['ChainName', chainName, 'getCurrency', 'CHAINNAME_ALREADY_EXIST'],
      ['AssetType', assetType, 'getCurrency', 'ASSETTYPE_ALREADY_EXIST'],
    ] as const;
    for (const [word, name, lookup, errorId] of names) {
      ensure(!(await book[lookup](name)), 'ALREADY_EXIST', {
        prop: `${word} ${name}`,
        target: 'blockChain',
        errorId: judgment.errorId(errorId),
      });
    }
    const isKnown = await book.getChain(magic);
    ensure(!isKnown, 'ALREADY_EXIST', { prop: `Chain with magic ${magic}`, target: 'blockChain' });
    for (const [, name, lookup] of names) book.write(lookup, [name], { address });
    book.write('getChain', [magic], { genesisBlock: chain });
  },

  async migrateCertificate({ migrateCertificateId }, { book }) {
    const isUsed = await book.getMigrateCertificate(migrateCertificateId);
    ensure(!isUsed, 'ASSET_IS_ALREADY_MIGRATION', { migrateCertificateId });
    book.write('getMigrateCertificate', [migrateCertificateId], { migrateCertificateId });
  },
} satisfies EffectsOf<
  | 'frozenAccount'
  | 'setSecondPublicKey'
  | 'setUsername'
  | 'registerToDelegate'
  | 'acceptVote'
  | 'rejectVote'
  | 'voteEquity'
  | 'registerChain'
  | 'migrateCertificate'
>;

async function setAcceptance(judgment: Judgment, address: string, accepts: boolean): Promise<void> {
  // A missing `isAcceptVote` counts as false. A new delegate can therefore accept votes at once,
  // but its rejection is refused until it has accepted.
  const { isDelegate, isAcceptVote = false } = (await judgment.book.getAccountInfo(address)) ?? {};
  const notDelegate = judgment.errorId('ACCOUNT_IS_NOT_AN_DELEGATE');
  ensure(isDelegate, 'ACCOUNT_IS_NOT_AN_DELEGATE', { address, errorId: notDelegate });
  const refusal = accepts ? 'DELEGATE_IS_ALREADY_ACCEPT_VOTE' : 'DELEGATE_IS_ALREADY_REJECT_VOTE';
  ensure(isAcceptVote !== accepts, refusal, { address, errorId: judgment.errorId(refusal) });
  await judgment.book.changeAccount(address, { isAcceptVote: accepts });
}
