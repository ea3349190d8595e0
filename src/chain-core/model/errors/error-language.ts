import type { ExceptionCode } from '#toolkit/exceptions';
import { Injectable, ModuleStroge, Resolve } from '#toolkit/module-store';
import type { Generation, PerGeneration } from '../generation';
import { errorCodeLists, type ErrorCodeList, type ErrorKey } from './error-codes';
import { chineseErrorTemplates } from './error-templates-zh';

export enum ErrorCodeLanguage {
  CHINESE = 'zh_CN.UTF-8',
  ENGLISH = 'en_US.UTF-8',
}

/** For each language, the templates by error code. */
export type ErrorCodeTranslations = Readonly<Record<string, Readonly<Record<string, string>>>>;

type CodeTable = Readonly<Record<string, ExceptionCode>>;

/**
 * Translates errors by changing the messages of the error codes in its lists. Later errors with these codes use the new
 * language.
 */
@Injectable('errorCodeI18NService', { dependencies: [{ key: 'errorCodeLang', optional: true }] })
export class ErrorCodeI18NService {
  private language: string;
  private readonly lists = new Map<string, { table: CodeTable; translations: ErrorCodeTranslations }>();

  constructor(language: string = ErrorCodeLanguage.ENGLISH) {
    this.language = checkedLanguage(language);
  }

  /** Returns the service of the module map. If there is none yet, makes one with this language. */
  static from(language: string, moduleMap = new ModuleStroge()): ErrorCodeI18NService {
    return Resolve(
      ErrorCodeI18NService,
      moduleMap.installMask(new ModuleStroge([['errorCodeLang', language]])),
    );
  }

  addErrorCodeList(key: string, table: CodeTable, translations: ErrorCodeTranslations): void {
    this.lists.set(key, { table: this.formatErrorCodeList(table, translations), translations });
  }

  getErrorCodeList(key: string): CodeTable {
    const list = this.lists.get(key);
    if (!list) throw new Error(`Failed to get error code list by ${key}`);
    return list.table;
  }

  /** A code without a translation keeps its message. */
  formatErrorCodeList<T extends CodeTable>(table: T, translations: ErrorCodeTranslations): T {
    const templates = translations[this.language];
    if (!templates) console.debug(`Translated error code list not found, language ${this.language}`);
    for (const entry of Object.values(table)) entry.message = templates?.[entry.code] || entry.message;
    return table;
  }

  setLanguage(language: string): void {
    if (language === this.language) return;
    this.language = checkedLanguage(language);
    for (const { table, translations } of this.lists.values()) this.formatErrorCodeList(table, translations);
  }
}

/** The service of one core, which knows the errors of its generation. */
@Injectable('errorCodeI18NService', {
  dependencies: [{ key: 'errorCodeLang', optional: true }, 'config'],
})
export class CoreErrorCodeI18NService extends ErrorCodeI18NService {
  constructor(language: string | undefined, { generation }: { readonly generation: Generation }) {
    super(language);
    this.addErrorCodeList('ORVANE-CORE', errorCodeLists[generation.name], errorTranslations[generation.name]);
  }
}

function checkedLanguage(language: string): string {
  if (!Object.values<string>(ErrorCodeLanguage).includes(language)) {
    throw new Error(`Invalid lang type ${language}`);
  }
  return language;
}

/**
 * The translations of each generation's errors. Made at start, before `setLanguage` can change the codes' English
 * messages.
 */
export const errorTranslations: PerGeneration<ErrorCodeTranslations> = {
  general: translationsOf(errorCodeLists.general),
  homeChain: translationsOf(errorCodeLists.homeChain),
  dunmore: translationsOf(errorCodeLists.dunmore),
};

function translationsOf(list: ErrorCodeList): ErrorCodeTranslations {
  const entries = Object.entries(list);
  return {
    [ErrorCodeLanguage.ENGLISH]: Object.fromEntries(entries.map(([, { code, message }]) => [code, message])),
    [ErrorCodeLanguage.CHINESE]: Object.fromEntries(
      entries.map(([key, { code }]) => [code, chineseErrorTemplates[key as ErrorKey]]),
    ),
  };
}
