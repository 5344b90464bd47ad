/*
 * Runs simulated devices that share one storage and checks what their status, check, preview and
 * sync report. The first test makes a work unreadable on one device. The second gives two devices
 * the same name and follows the suffix that tells them apart through each place where a name is
 * shown.
 */
import { expect, test } from "vitest";
import { SyncDevice, syncedDevices, syncItem } from "../../../tests/support/sync/devices";

test("a work that can't be read is an issue, and waits for no upload", async () => {
  const { a } = await syncedDevices(syncItem("book", "雨", { "a.md": "一" }));
  // The item leaves the listing while its baseline stays. Without the unreadable entry, that would
  // look like a deletion made here.
  a.items.clear();
  a.unreadable.push({ key: "book:雨", title: "雨", message: "此作品结构不兼容。" });
  const { items, issues } = await a.service.status();
  expect(issues).toMatchObject([{ key: "book:雨", reason: "unsupported" }]);
  expect(items).toMatchObject([{ key: "book:雨", dirty: false, remoteDirty: false }]);
});

test("devices of one name can be told apart, in the same way on each of them", async () => {
  const { storage, a, b } = await syncedDevices(syncItem("book", "雨", { "a.md": "一" }));
  const nameOf = ({ metadata }: SyncDevice) =>
    `甲 尾号${metadata?.deviceId.slice(-4).toUpperCase()}`;
  const twin = await new SyncDevice("甲", storage).join();
  expect((await twin.service.check()).devices.map(({ name }) => name)).toContain(nameOf(a));
  await twin.sync();
  const names = [nameOf(a), "乙", nameOf(twin)].sort();
  for (const device of [a, b, twin]) {
    const { devices } = await device.service.check();
    expect(devices.map(({ name }) => name).sort()).toEqual(names);
  }
  const preview = await b.service.previewInitialization(twin.metadata?.deviceId ?? "");
  expect(preview.deviceName).toBe(nameOf(twin));

  // Deleting just the objects that this sync adds lets b find the twin's new revision but not its
  // text, so the message has to name the twin.
  const known = storage.paths(/objects/);
  twin.write("book:雨", "a.md", "二");
  await twin.sync();
  for (const path of storage.paths(/objects/))
    if (!known.includes(path)) storage.files.delete(path);
  expect((await b.sync()).issues[0]?.message).toContain(`请先在“${nameOf(twin)}”上同步一次`);
  // What the other devices read is the name that the author gave.
  expect(twin.metadata?.published?.deviceName).toBe("甲");
});
