import type { Page } from "playwright-core";

/** Gives the page its disk back as it was. */
type Restore = () => Promise<void>;

/** Every write of the page fails for want of room. */
export async function fillDisk(page: Page): Promise<Restore> {
  await page.evaluate(() => {
    const { put } = IDBObjectStore.prototype;
    IDBObjectStore.prototype.put = () => {
      throw new DOMException("No room", "QuotaExceededError");
    };
    window.addEventListener("room again", () => {
      IDBObjectStore.prototype.put = put;
    });
  });
  return () => page.evaluate(() => void window.dispatchEvent(new Event("room again")));
}

/** Every read and write of the page waits, behind a transaction that never runs out of work. */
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
      const askOn = () => isHeld && store.get("nothing").addEventListener("success", askOn);
      askOn();
      opening.result.close(); // once the transaction is over
    }
  });
  return () => page.evaluate(() => void window.dispatchEvent(new Event("disk free")));
}
