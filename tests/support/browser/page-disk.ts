import type { Page } from "playwright-core";

/** Undoes the injected fault. */
type Restore = () => Promise<void>;

/** Makes every write of the page fail with a quota error. */
export async function fillDisk(page: Page): Promise<Restore> {
  await page.evaluate(() => {
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = () => {
      throw new DOMException("The disk is full.", "QuotaExceededError");
    };
    window.addEventListener("restore writes", () => {
      IDBObjectStore.prototype.put = put;
    });
  });
  return () => page.evaluate(() => void window.dispatchEvent(new Event("restore writes")));
}

/** Blocks every read and write of the page behind a transaction that never ends. */
export async function holdDisk(page: Page): Promise<Restore> {
  await page.evaluate(async () => {
    let isHeld = true;
    window.addEventListener("disk free", () => {
      isHeld = false;
    });
    for (const { name = "" } of await indexedDB.databases()) {
      const opening = indexedDB.open(name);
      await new Promise((opened) => opening.addEventListener("success", opened));
      const stores = [...opening.result.objectStoreNames];
      const store = opening.result.transaction(stores, "readwrite").objectStore(stores[0] ?? "");
      const keepAlive = () => isHeld && store.get("nothing").addEventListener("success", keepAlive);
      keepAlive();
      opening.result.close(); // once the transaction is over
    }
  });
  return () => page.evaluate(() => void window.dispatchEvent(new Event("disk free")));
}
