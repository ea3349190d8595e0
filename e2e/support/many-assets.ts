import type { Page } from '@playwright/test';

/** Stores assets as strangers can send them, each with a picture: "GIFT0", "GIFT1" … The next start shows them. */
export const giveAssets = (page: Page, count: number) =>
  page.evaluate(
    (count) =>
      new Promise((resolve) => {
        const opening = indexedDB.open('wallet-idb');
        opening.onsuccess = () => {
          const transaction = opening.result.transaction('chainAddress', 'readwrite');
          const table = transaction.objectStore('chainAddress');
          const reading = table.getAll();
          reading.onsuccess = () => {
            for (const info of reading.result) {
              const gifts = Array.from({ length: count }, (_, index) => {
                const picture = `<svg xmlns="http://www.w3.org/2000/svg"><circle r="${index + 10}"/></svg>`;
                const logoUrl = `data:image/svg+xml,${encodeURIComponent(picture)}`;
                return { assetType: `GIFT${index}`, decimals: 8, amount: '1', logoUrl };
              });
              table.put(
                { ...info, assets: [...info.assets, ...gifts], isCustomAssets: true },
                info.addressKey,
              );
            }
          };
          transaction.oncomplete = resolve;
          opening.result.close();
        };
      }),
    count,
  );
