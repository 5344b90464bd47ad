import { setImmediate } from "node:timers/promises";
import { expect, test, vi } from "vitest";
import { LEGACY_MODEL_CONFIG_ID } from "@/domain/models/settings-migration";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import { SecureKeyStore } from "@/storage/models/key-store";
import { modelConfig } from "../../../tests/support/models/configs";
import { loadStartupCredentials } from "./startup-credentials";

const OLD_ENTRY = "quillmere.openai-compatible.api-key.v1";
const NEW_ENTRY = `quillmere.model-api-key.v1.${LEGACY_MODEL_CONFIG_ID}`;

function deviceWithLegacyKey() {
  const disk = new MemoryDisk();
  disk.secrets.set(OLD_ENTRY, "old");
  const { secrets } = memoryPlatform({ disk });
  return {
    secrets,
    entries: () => Object.fromEntries(disk.secrets),
    start: (id = LEGACY_MODEL_CONFIG_ID) =>
      loadStartupCredentials([modelConfig(id)], new SecureKeyStore(secrets)),
  };
}

test("reads four keys at a time, and warns in the order of the models", async () => {
  let reading = 0;
  let most = 0;
  async function get(name: string) {
    most = Math.max(most, ++reading);
    await setImmediate();
    if (name.endsWith("a")) await setImmediate();
    reading -= 1;
    if (/[ab]$/.test(name)) throw new Error("locked");
    return name.endsWith("c") ? null : "key";
  }
  const keys = new SecureKeyStore({ ...memoryPlatform().secrets, get });
  expect(
    await loadStartupCredentials(
      [..."abcdef"].map((id) => modelConfig(id)),
      keys,
    ),
  ).toEqual({
    configured: { a: false, b: false, c: false, d: true, e: true, f: true },
    warnings: ["无法读取“a”的 API Key，请重新保存。", "无法读取“b”的 API Key，请重新保存。"],
  });
  expect(most).toBe(4);
});

test("the legacy key moves only to the legacy model, and never over a newer key", async () => {
  const { secrets, entries, start } = deviceWithLegacyKey();
  await start("other");
  await secrets.set(NEW_ENTRY, "newer");
  await start();
  expect(entries()).toEqual({ [OLD_ENTRY]: "old", [NEW_ENTRY]: "newer" });

  await secrets.delete(NEW_ENTRY);
  expect(await start()).toEqual({ configured: { [LEGACY_MODEL_CONFIG_ID]: true }, warnings: [] });
  expect(entries()).toEqual({ [NEW_ENTRY]: "old" });
});

test.each(["fails", "is garbled"])(
  "a migration whose write %s is finished by the next start",
  async (way) => {
    const { secrets, entries, start } = deviceWithLegacyKey();
    const { set } = secrets;
    vi.spyOn(secrets, "set").mockImplementationOnce((name) =>
      way === "fails" ? Promise.reject(new Error("full")) : set(name, "garbled"),
    );
    expect((await start()).warnings).toEqual([
      "旧 API Key 暂未完成迁移，请在“自定义模型”页重新保存。",
    ]);
    await start();
    expect(entries()).toEqual({ [NEW_ENTRY]: "old" });
  },
);
