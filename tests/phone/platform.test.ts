import { readFile } from "node:fs/promises";
import { fileURLToPath } from "node:url";
import { describe, expect, jest, test } from "@jest/globals";
import type { FileFlusher } from "@/platform/phone/files";
import type { Platform } from "@/platform/platform";
import { testBinaryFiles, testDeviceFiles, testDigests } from "../support/disk/device-contract";
import { emptyStorageForEachTest } from "./support/phone";

const mockFetch = jest.fn<(url: string, init: object) => Promise<unknown>>();
jest.mock("expo/fetch", () => ({ fetch: mockFetch }));

emptyStorageForEachTest();

/** Loaded anew, since the file library reads the documents folder when it loads. */
function startPlatform(): Platform {
  jest.resetModules();
  return require("@/platform/device-platform").devicePlatform();
}

testDeviceFiles("on the phone", async () => ({ files: startPlatform().files }));
testBinaryFiles(
  "on the phone",
  async () => startPlatform(),
  (uri) => readFile(fileURLToPath(uri)),
);
testDigests("on the phone", async () => startPlatform().digests);

describe("the phone's platform", () => {
  test("flushes by addresses, and goes without where our module is missing", async () => {
    const { modules } = globalThis.expo;
    const flusher = modules.QuillmereFileFlusher as unknown as FileFlusher;
    const flush = jest.spyOn(flusher, "flush");
    const { files } = startPlatform();
    await files.writeText("稿/a #1.md", "文");
    await files.flush(["稿/a #1.md"]);
    expect(flush.mock.calls[0]?.[0]).toEqual([expect.stringMatching(/\/%E7%A8%BF\/a%20%231\.md$/)]);
    await expect(files.flush(["none.md"])).rejects.toThrow();

    Object.assign(modules, { QuillmereFileFlusher: undefined }); // as in Expo Go
    await files.flush(["none.md"]);
    Object.assign(modules, { QuillmereFileFlusher: flusher });
  });

  test("notes and secrets outlive the app until they are deleted", async () => {
    const first = startPlatform();
    first.notes.write("unsaved", "他推开门。");
    await first.secrets.set("model.a", "key");

    const { notes, secrets } = startPlatform();
    expect([notes.read("unsaved"), await secrets.get("model.a")]).toEqual(["他推开门。", "key"]);
    notes.delete("unsaved");
    notes.delete("unsaved");
    await secrets.delete("model.a");
    expect([notes.read("unsaved"), await secrets.get("model.a")]).toEqual([null, null]);
  });

  test("a request has no cookies, cache or redirects, and an abort fails its body", async () => {
    mockFetch.mockResolvedValue({ status: 200, body: new ReadableStream() });
    const controller = new AbortController();
    const { body } = await startPlatform().fetch("https://a.test", { signal: controller.signal });
    expect(mockFetch.mock.calls[0]?.[1]).toMatchObject({
      credentials: "omit",
      redirect: "error",
      headers: { "Cache-Control": "no-store" },
    });
    const reading = body?.getReader().read();
    controller.abort();
    await expect(reading).rejects.toThrow(/aborted/);
  });
});
