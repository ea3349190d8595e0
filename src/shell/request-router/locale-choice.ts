import { openDB, type IDBPDatabase } from 'idb';

/** The locales that the app is built in. */
export type LocaleId = 'en-US' | 'zh-Hans' | 'zh-Hant';

/** The file "metadata.json": what has been deployed. */
export interface AppMetadata {
  readonly version: string;
  /** The file names of each locale's folder. */
  readonly locales: Readonly<Record<string, readonly string[]>>;
}

/** Finds the locale for a language tag. Case matters: saved and system tags both have their canonical spelling. */
export function resolveLocale(tag: string): LocaleId {
  if (tag.startsWith('zh-CN') || tag.startsWith('zh-Hans')) return 'zh-Hans';
  return tag.startsWith('zh') ? 'zh-Hant' : 'en-US';
}

export function isDeployed(metadata: AppMetadata, locale: string): boolean {
  return Object.hasOwn(metadata.locales, locale);
}

export async function readMetadata(): Promise<AppMetadata> {
  const reply = await fetch('/metadata.json', { cache: 'no-cache' });
  if (!reply.ok) throw new Error(`metadata.json answered ${reply.status}`);
  return (await reply.json()) as AppMetadata;
}

/** The folder with the files of a locale. */
export const folderOf = (locale: LocaleId): string => `/locales/${locale}/`;

/**
 * Sets the locale's folder as the page's base. Packed apps find their files by it. In browsers, a cache could otherwise
 * return another language's file of the same name.
 */
export function withBase(entryPage: string, locale: LocaleId): string {
  return entryPage.replace('<base href="/"', `<base href="${folderOf(locale)}"`);
}

const STORE = 'preference';

/** The language that the user has chosen: the exact tag, not the locale that it led to. */
export const savedLanguage = {
  read: () => withSettings((db) => db.get(STORE, 'lang') as Promise<string | undefined>),
  write: (tag: string) => withSettings((db) => db.put(STORE, tag, 'lang')),
};

/** Packed apps keep the chosen language in the local storage under this key: slow phones open databases slowly. */
export const PACKED_LANGUAGE = 'PACKED_APP_LANGUAGE';

async function withSettings<T>(use: (db: IDBPDatabase) => Promise<T>): Promise<T> {
  const db = await openDB('settings', undefined, {
    upgrade: (fresh) => void fresh.createObjectStore(STORE),
  });
  try {
    return await use(db);
  } finally {
    db.close();
  }
}
