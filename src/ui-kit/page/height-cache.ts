import { Injectable } from '@angular/core';

/** The heights of pages' headers and footers, by page and part, as measured in this run or an earlier one. */
@Injectable({ providedIn: 'root' })
export class CommonPageHeightCache {
  private readonly heights = new Map<string, string>();
  private readonly store = openStore();

  constructor() {
    // If the stored heights cannot be read, the cache only has those of this run.
    this.load().catch(() => {});
  }

  getCacheHeight(key: string): string {
    return this.heights.get(key) ?? '0px';
  }

  setCacheHeight(key: string, height: string): void {
    if (this.heights.get(key) === height) return;
    this.heights.set(key, height);
    this.store.then((store) => store.set(key, height)).catch(() => {});
  }

  private async load(): Promise<void> {
    for (const [key, height] of await (await this.store).all()) {
      if (!this.heights.has(key)) this.heights.set(key, height);
    }
  }
}

async function openStore() {
  const { KeyValueStore } = await import('#shell/framework/key-value-store');
  return new KeyValueStore<string>('cache', 'common-page-height');
}
