/*
 * Tests that the usage ledger loses no record and counts none twice when records overlap, a write
 * fails or the file is damaged. The tests count requests through a query, which first brings the
 * waiting records into the file. So a query after a failed write shows both that the record was
 * kept and that repeating the write does no harm.
 */
import { expect, test, vi } from "vitest";
import { recordModelUsage } from "@/domain/models/usage-records";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { testEveryFault } from "../../../tests/support/disk/faults";
import { usageRecord } from "../../../tests/support/models/configs";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { putWorks, workspaceOn } from "../../../tests/support/storage/workspace";
import { FileModelUsageLedger, MODEL_USAGE_FILE_NAME } from "./usage-ledger";

/**
 * The clock stands still, so results don't depend on the day of the run. Each call makes a new
 * ledger, which knows earlier records only from the device's files.
 */
function ledgerOn(device: Platform) {
  const files = storageOn(device);
  const ledger = new FileModelUsageLedger({ ...files, now: () => "2026-03-10T13:00:00.000Z" });
  const requests = async () => (await ledger.query("all", [])).totals.requests;
  return { ...files, ledger, requests };
}

async function newLedger() {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return ledgerOn(device);
}

test("records that arrive during a write are written together, before the next query", async () => {
  const { ledger, writer, requests } = await newLedger();
  // Taken before the spy is in place, so the call inside the mock reaches the real write and isn't
  // counted.
  const write = writer.write.bind(writer);
  const writes = vi.spyOn(writer, "write").mockImplementationOnce((path, text) => {
    for (const id of ["2", "3", "3"]) recordModelUsage(ledger, usageRecord(id));
    return write(path, text);
  });
  await ledger.record(usageRecord("1"));
  // Records 1, 2 and 3 count, the repeated 3 doesn't. The two writes are one for record 1 and one
  // for all that came meanwhile.
  expect(await requests()).toBe(3);
  expect(writes).toHaveBeenCalledTimes(2);
});

test.each(["before", "after"])(
  "a write that fails %s it replaced the file is repeated, and counts once",
  async (when) => {
    const { ledger, writer, requests } = await newLedger();
    const write = writer.write.bind(writer);
    vi.spyOn(writer, "write").mockImplementationOnce(async (path, text) => {
      // Here the file already has the record when the failure is reported, so the repeated write
      // must not add it again.
      if (when === "after") await write(path, text);
      throw new Error("The disk failed.");
    });
    await expect(ledger.record(usageRecord("1"))).rejects.toThrow("模型用量暂时无法保存");
    expect(await requests()).toBe(1);
  },
);

test("a damaged file stays as it is, and the records wait until it can be read", async () => {
  const { ledger, backend, requests } = await newLedger();
  await backend.write(MODEL_USAGE_FILE_NAME, "{");
  recordModelUsage(ledger, usageRecord("1"));
  await expect(requests()).rejects.toThrow("模型用量记录无法读取，已停止更新以保护原有数据。");
  // Starting afresh over the damaged file would destroy whatever usage could still be saved from
  // it.
  expect(await textsIn(backend)).toEqual({ [MODEL_USAGE_FILE_NAME]: "{" });
  await backend.delete(MODEL_USAGE_FILE_NAME);
  expect(await requests()).toBe(1);
});

test("an invalid record is refused and blocks no other", async () => {
  const { ledger, requests } = await newLedger();
  await expect(ledger.record(usageRecord(""))).rejects.toThrow();
  // Were the refused record still waiting, it would make this write fail too.
  await ledger.record(usageRecord("1"));
  expect(await requests()).toBe(1);
});

testEveryFault("recording loses no earlier usage and leaves no temporary file", {
  async before(device) {
    await putWorks(device);
    await ledgerOn(device).ledger.record(usageRecord("1"));
  },
  // A new ledger on the same device, so record 1 can only come from the file.
  run: (device) => ledgerOn(device).ledger.record(usageRecord("2")),
  async after(device, confirmed) {
    await workspaceOn(device).bootstrap();
    const { backend, requests } = ledgerOn(device);
    // A recording that reported success must be there, which makes 2. One that failed may have
    // reached the file or not, so 1 and 2 are both right, but 0 would mean that the earlier record
    // was lost.
    expect(confirmed ? [2] : [1, 2]).toContain(await requests());
    expect((await backend.list("")).filter(({ name }) => name.includes(".tmp"))).toEqual([]);
  },
});
