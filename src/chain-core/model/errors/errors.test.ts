/*
 * Checks the error tables, the numbering of refusal conditions and the switching of message
 * languages. The table tests compare fixed keys, codes and counts with the real lists, so adding
 * or removing a code means updating the counts here. The language tests mostly run on a small
 * table of their own and watch the messages of its `ExceptionCode` objects change in place.
 */
import { describe, expect, it } from 'vitest';
import { ExceptionCode } from '#toolkit/exceptions';
import { ModuleStroge } from '#toolkit/module-store';
import { ErrorCodeTable, errorCodeLists, type ErrorKey } from './error-codes';
import { ErrorCodeI18NService, ErrorCodeLanguage, errorTranslations } from './error-language';
import { chineseErrorTemplates } from './error-templates-zh';
import { TransactionErrorId } from './transaction-error-ids';

describe('error codes', () => {
  it('keep their codes when others are added', () => {
    const codes: Partial<Record<ErrorKey, string>> = {
      PARAM_LOST: '001-00001',
      ALREADY_EXPIRED: '001-00066',
      PROP_LOSE: '001-11001',
      ASSET_NOT_ENOUGH: '001-11028',
      CERTIFICATE_ALREADY_DESTROY: '001-11081',
      GENESIS_BLOCK_NOT_MATCH: '001-12007',
      FAILED_TO_GET_BLOCKS_BY_RANGE: '000-12008',
      REFUSE_RESPONSE_CLOSE_BLOB: '001-22022',
      FAIL_TO_DOWNLOAD_BLOB: '001-23002',
    };
    for (const [key, code] of Object.entries(codes)) expect(ErrorCodeTable[key as ErrorKey].code).toBe(code);
  });

  it('differ between the generations', () => {
    const { general, homeChain, dunmore } = errorCodeLists;
    // These are numbers of keys, so an added or removed entry fails here even if its code is
    // unique.
    expect([general, homeChain].map((list) => Object.keys(list).length)).toEqual([179, 169]);
    expect([general.VOTE_RECENTLY?.code, homeChain.VOTE_RECENTLY]).toEqual(['001-11062', undefined]);
    expect(homeChain.GENESIS_GENERATOR_NOT_ENOUGH?.code).toBe(general.GENESIS_DELEGATE_NOT_ENOUGH?.code);
    // Both lists have this code, but under differently spelled keys, so a lookup must use the
    // spelling of its own generation.
    expect([dunmore.ENTITY_ALREADY_DESTORY?.code, dunmore.ENTITY_ALREADY_DESTROY]).toEqual([
      general.ENTITY_ALREADY_DESTROY?.code,
      undefined,
    ]);
    for (const list of Object.values(errorCodeLists)) {
      const codes = Object.values(list).map(({ code }) => code);
      // A set drops duplicates: two keys with one code in the same list would make it smaller than
      // the array.
      expect(new Set(codes).size).toBe(codes.length);
    }
  });

  it('name the same values in both languages', () => {
    // Sorting lets a translation put its placeholders in another order. Repeated ones are kept, so
    // each must occur equally often in both languages.
    const names = (template: string) => [...template.matchAll(/\{\w+\}/g)].map(([name]) => name).sort();
    const differing = Object.entries(ErrorCodeTable).filter(
      ([key, { message }]) => `${names(message)}` !== `${names(chineseErrorTemplates[key as ErrorKey])}`,
    );
    expect(differing).toEqual([]);
  });
});

it('numbers the error ids without gaps in each generation', () => {
  const { general, homeChain, dunmore } = TransactionErrorId;
  expect([general, homeChain, dunmore].map((ids) => Object.keys(ids).length)).toEqual([50, 41, 47]);
  expect([general, homeChain, dunmore].map((ids) => ids.TRANSACTION_FEE_NOT_ENOUGH)).toEqual([10, 10, 10]);
  // The home chain lacks `MUSET_VOTE_FOR_DAPP_POSSESSOR`, number 11 in the general list, so the
  // next condition moves from 12 to 11 there.
  expect([general, homeChain, dunmore].map((ids) => ids.TRANSACTION_ASSET_DEBT)).toEqual([12, 11, 12]);
  expect([general, homeChain, dunmore].map((ids) => ids.ACCOUNT_NOT_DAPPID_POSSESSOR)).toEqual([44, 35, 44]);
  expect([general.CERTIFICATE_NOT_EXIST, homeChain.CERTIFICATE_NOT_EXIST]).toEqual([48, 39]);
});

describe('the language of errors', () => {
  // `b` has no Chinese text on purpose: its message must stay "two" after the switch.
  const translations = { 'en_US.UTF-8': { a: 'one', b: 'two' }, 'zh_CN.UTF-8': { a: '一' } };
  // Builds new objects on each call, because a language change rewrites their messages and would
  // leak into other tests.
  const table = () => ({ A: new ExceptionCode('a', 'one'), B: new ExceptionCode('b', 'two') });
  const texts = (codes: Readonly<Record<string, ExceptionCode>>) =>
    Object.values(codes).map(({ message }) => message);

  it('changes the texts of every list, and back', () => {
    const service = new ErrorCodeI18NService();
    const codes = table();
    service.addErrorCodeList('core', table(), translations);
    // Adding a list under a used name replaces the earlier one, as the identity check below shows.
    service.addErrorCodeList('core', codes, translations);
    expect(service.getErrorCodeList('core')).toBe(codes);
    service.setLanguage(ErrorCodeLanguage.CHINESE);
    expect(texts(codes)).toEqual(['一', 'two']);
    expect(() => service.setLanguage('fr_FR.UTF-8')).toThrow('Invalid lang type fr_FR.UTF-8');
    // A refused language leaves the messages as they were.
    expect(texts(codes)).toEqual(['一', 'two']);
    service.setLanguage(ErrorCodeLanguage.ENGLISH);
    expect(texts(codes)).toEqual(['one', 'two']);
    expect(() => service.getErrorCodeList('other')).toThrow('Failed to get error code list by other');
  });

  it('stays that of the first service that was made for a module map', () => {
    const map = new ModuleStroge();
    const service = ErrorCodeI18NService.from(ErrorCodeLanguage.CHINESE, map);
    expect(texts(service.formatErrorCodeList(table(), translations))).toEqual(['一', 'two']);
    // The map already holds a service, so the second call returns that one despite asking for
    // English.
    expect(ErrorCodeI18NService.from(ErrorCodeLanguage.ENGLISH, map)).toBe(service);
  });

  it('has the texts of each generation', () => {
    const english = errorTranslations.homeChain['en_US.UTF-8'];
    expect(english['001-00035']).toContain('generator');
    expect(errorTranslations.general['en_US.UTF-8']['001-00035']).toContain('delegate');
  });
});
