import type { Page } from '@playwright/test';
import { inDatabase } from './stored-values';

/** Stores assets as strangers can send them, each with a picture: "GIFT0", "GIFT1" … The next start shows them. */
export const giveAssets = (page: Page, count: number) =>
  inDatabase(
    page,
    'wallet-idb',
    async (database, count) => {
      const gifts = Array.from({ length: count }, (_, index) => {
        const picture = `<svg xmlns="http://www.w3.org/2000/svg"><circle r="${index + 10}"/></svg>`;
        const logoUrl = `data:image/svg+xml,${encodeURIComponent(picture)}`;
        return { assetType: `GIFT${index}`, decimals: 8, amount: '1', logoUrl };
      });
      const { store, done } = database.transaction('chainAddress', 'readwrite');
      for await (const cursor of store) {
        const assets = [...cursor.value.assets, ...gifts];
        await cursor.update({ ...cursor.value, assets, isCustomAssets: true });
      }
      await done;
    },
    count,
  );
