import { expect, test } from "vitest";
import { syncedDevices, syncItem } from "../../../tests/support/sync/devices";

test("a work that can't be read is an issue, and waits for no upload", async () => {
  const { a } = await syncedDevices(syncItem("book", "雨", { "a.md": "一" }));
  a.items.clear();
  a.unreadable.push({ key: "book:雨", title: "雨", message: "此作品结构不兼容。" });
  const { items, issues } = await a.service.status();
  expect(issues).toMatchObject([{ key: "book:雨", reason: "unsupported" }]);
  expect(items).toMatchObject([{ key: "book:雨", dirty: false, remoteDirty: false }]);
});
