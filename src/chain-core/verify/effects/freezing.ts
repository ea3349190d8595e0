import { ensure } from '#chain-core/model/errors/refusals';
import type { Possession } from '../helper-logic-verifier';
import type { Judgment } from '../judgment';

/** Refuses to freeze an account that has more than the main asset: it would lose the rest. */
export async function checkFreezable(judgment: Judgment, address: string): Promise<void> {
  await checkOtherAssets(judgment, address);
  await checkPossessions(judgment, address);
}

export async function checkOtherAssets({ verifiers, book }: Judgment, address: string): Promise<void> {
  const holdings = await book.holdings(address);
  await verifiers.helperLogicVerifier.isPossessAssetExceptChainAsset(address, holdings, book);
}

/** @param ignored a kind of possession that the account may have. */
export async function checkPossessions(
  { verifiers, book, config }: Judgment,
  address: string,
  ignored?: Possession,
): Promise<void> {
  await verifiers.helperLogicVerifier.isChainAssetPossessor(address, config, book, ignored);
}

/** Returns the account's balance in the main asset, after the fee. Refuses one below `least`. */
export async function checkMainBalance(
  judgment: Judgment,
  address: string,
  least: string,
  words = 'Min account asset',
): Promise<bigint> {
  const left = await judgment.book.balance(address, judgment.mainAsset);
  ensure(left >= BigInt(least), 'ASSET_NOT_ENOUGH', {
    reason: `No enough asset, ${words} ${least}, remain Assets: ${left}`,
    errorId: judgment.errorId('CHAIN_ASSET_NOT_ENOUGH'),
  });
  return left;
}
