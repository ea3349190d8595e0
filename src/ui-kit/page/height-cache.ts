import { Injectable } from '@angular/core';
import type { IDBPDatabase } from 'idb';

const STORE = 'common-page-height';

/** The heights of pages' headers and footers, by page and part, as measured in this run or an earlier one. */
@Injectable({ providedIn: 'root' })
export class CommonPageHeightCache {
  private readonly heights = new Map<string, string>();
  private readonly database = openCache();

  constructor() {
    // Without its store, the cache lasts for this run.
    this.load().catch(() => {});
  }

  getCacheHeight(key: string): string {
    return this.heights.get(key) ?? '0px';
  }

  setCacheHeight(key: string, height: string): void {
    if (this.heights.get(key) === height) return;
    this.heights.set(key, height);
    this.database.then((database) => database.put(STORE, height, key)).catch(() => {});
  }

  private async load(): Promise<void> {
    const database = await this.database;
    const [keys, heights] = await Promise.all([database.getAllKeys(STORE), database.getAll(STORE)]);
    keys.forEach((key, index) => {
      if (!this.heights.has(key as string)) this.heights.set(key as string, heights[index] as string);
    });
  }
}

async function openCache(): Promise<IDBPDatabase> {
  const { openDB } = await import('idb');
  return openDB('cache', undefined, { upgrade: (fresh) => void fresh.createObjectStore(STORE) });
}
