/*
 * Checks for two generations of chain that a forwarded call reaches the host's getter with its
 * arguments intact, that a getter placed after those arguments takes over, and that the call
 * throws when there is neither.
 */
import { expect, it } from 'vitest';
import { sampleModules } from '#chain-core/blocks/testing/sample-chain';
import { Resolve } from '#toolkit/module-store';
import { AccountHelper } from './account-helper';
import type { AccountGetterHelper } from './host-modules';

/**
 * The fake answers with its own name and the arguments it received, so a result shows both who was
 * asked and that the extra getter was cut off.
 */
const getterNamed = (name: string) =>
  ({ getAccountInfo: (...args: unknown[]) => [name, ...args] }) as unknown as AccountGetterHelper;

it.each([
  ['general', ['a']],
  ['homeChain', ['a', 7]],
] as const)('asks the host of a %s chain, or the getter after the arguments', (generation, args) => {
  const host = { accountGetterHelper: getterNamed('host') };
  const { getAccountInfo } = Resolve(AccountHelper, sampleModules(generation, { host }));
  const ask = getAccountInfo as (...args: unknown[]) => unknown;
  expect(ask(...args)).toEqual(['host', ...args]);
  expect(ask(...args, getterNamed('other'))).toEqual(['other', ...args]);
  const { getAccountInfo: askNobody } = Resolve(AccountHelper, sampleModules(generation));
  expect(() => askNobody('a')).toThrow('accountGetterHelper in moduleStroge not exist');
});
