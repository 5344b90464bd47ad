/*
 * Runs the file writer, the validated JSON reader and the backup of damaged files against
 * in-memory devices. Some devices are wrapped so that they fail, log their calls or store
 * something other than what they were given. The checks then look at what is really stored
 * afterwards, not only at what a call returned or threw.
 */
import * as v from "valibot";
import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles } from "@/platform/platform";
import { faultyFiles, testEveryFault } from "../../../tests/support/disk/faults";
import { storageOn, textsIn } from "../../../tests/support/storage/files";
import { CorruptFileBackup } from "./corrupt-file-backup";
import { readValidatedJson } from "./validated-json";

testEveryFault("a chapter holds its old text or its new one, whole", {
  before: (device) => storageOn(device).writer.write("book/chapter.md", "旧旧旧旧"),
  run: (device) => storageOn(device).writer.write("book/chapter.md", "新新新新新新"),
  // Once the write is confirmed, only the new text will do. Before that either text is fine, but a
  // mixture, a part or an empty file fails.
  after: async (device, confirmed) => {
    const text = await storageOn(device).backend.read("book/chapter.md");
    expect(confirmed ? ["新新新新新新"] : ["旧旧旧旧", "新新新新新新"]).toContain(text);
  },
});

test("saving a chapter takes no step that it can spare", async () => {
  const device = await claimedDevice();
  const files = faultyFiles(device.files);
  await storageOn({ ...device, files }).writer.write("book/chapter.md", "文");
  // The operation id is cut out of the temporary name, so that the expected steps do not depend on
  // it.
  const steps = files.calls.map((call) => call.replaceAll(/\.tmp-operation_\w+/g, ".tmp"));
  // The order matters: the temporary file is flushed and read back before the move, so an
  // unverified text never replaces the old one. The second flush keeps the move itself through a
  // power cut.
  expect(steps).toEqual([
    "writeText quillmere-v1/book/chapter.md.tmp",
    "flush quillmere-v1/book/chapter.md.tmp",
    "readText quillmere-v1/book/chapter.md.tmp",
    "move quillmere-v1/book/chapter.md.tmp quillmere-v1/book/chapter.md",
    "flush quillmere-v1/book/chapter.md",
    "readText quillmere-v1/book/chapter.md",
  ]);
});

test("a text that the device cannot keep is refused, and says why", async () => {
  const device = await claimedDevice();
  const keepsOnly = (kept: (text: string) => string): DeviceFiles => ({
    ...faultyFiles(device.files),
    // Only writing alters the text; reading gives back what was stored, so the comparison after
    // the write has to notice the difference.
    writeText: (file, text) => device.files.writeText(file, kept(text)),
  });
  await storageOn(device).writer.write("a.md", "旧");
  const cases = [
    ["lone-surrogate", "好\ud83d", (text: string) => text.toWellFormed()],
    ["truncated", "好的", (text: string) => text.slice(0, 1)],
    ["bom", "\ufeff好", (text: string) => text.replace("\ufeff", "")],
    ["carriage-return", "好\r\n", (text: string) => text.replace("\r", "")],
    ["control", "好\n的", (text: string) => text.replace("\n", "\r\n")],
    ["nul", "好\0的", (text: string) => text.replace("\0", " ")],
    ["other", "好的", (text: string) => text.replace("的", "地")],
  ] as const;
  for (const [mismatch, text, kept] of cases) {
    const { writer } = storageOn({ ...device, files: keepsOnly(kept) });
    await expect(writer.write("a.md", text)).rejects.toMatchObject({
      name: "WriteVerificationError",
      message: "a.md 写入校验失败。",
      mismatch,
    });
  }
  // Each refusal came before the move, so the old text is untouched, and no temporary file is left
  // in the listing.
  expect(await textsIn(storageOn(device).backend)).toEqual({ "a.md": "旧" });
});

test("a record is stored only when it can be opened again", async () => {
  const { backend, writer } = storageOn(await claimedDevice());
  const schema = v.strictObject({ words: v.number() });
  expect(await writer.writeJson("a.json", { words: 3 }, schema)).toEqual({ words: 3 });
  expect(await backend.read("a.json")).toBe('{\n  "words": 3\n}\n');
  // The string fails the schema at once. Infinity is a number to valibot, but JSON cannot hold it,
  // so it would not come back as one.
  for (const words of ["3", Number.POSITIVE_INFINITY]) {
    await expect(writer.writeJson("a.json", { words }, schema)).rejects.toThrow();
  }
  expect(await readValidatedJson(backend, "a.json", schema)).toEqual({ words: 3 });

  // Written through the backend, past the writer's checks. The last text would be a valid record
  // but for the byte order mark before it.
  for (const text of ["", "{", '{"words":"3"}', '\ufeff{"words":3}']) {
    await backend.write("a.json", text);
    await expect(readValidatedJson(backend, "a.json", schema)).rejects.toMatchObject({
      name: "InvalidWorkspaceJsonError",
      path: "a.json",
    });
  }
});

test("damaged files are set aside side by side, also by two starts in one instant", async () => {
  const { backend } = storageOn(await claimedDevice());
  // Months count from 0, so 11 is December. The clock stands still, so that the names can differ
  // only in their last number.
  const clock = { now: () => Date.UTC(2026, 11, 17, 15, 52, 34, 123), elapsed: () => 0 };
  const first = new CorruptFileBackup({ backend, clock });
  const next = new CorruptFileBackup({ backend, clock });
  // `next` is a second instance, yet it must get 3: counting within one instance would not be
  // enough.
  for (const [text, backup] of [
    ["{", first],
    ["}", first],
    ["[", next],
  ] as const) {
    await backend.write("a.json", text);
    await backup.move("a.json");
  }
  expect(await textsIn(backend)).toEqual({
    "a.json.corrupt-2026-12-17T15-52-34-123Z-1": "{",
    "a.json.corrupt-2026-12-17T15-52-34-123Z-2": "}",
    "a.json.corrupt-2026-12-17T15-52-34-123Z-3": "[",
  });
});

async function claimedDevice() {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}
