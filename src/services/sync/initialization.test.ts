import { describe, expect, it } from "vitest";
import { INITIALIZATION_REFUSALS as REFUSALS } from "@/domain/sync/errors";
import { joinedDevices, SyncDevice, syncItem } from "../../../tests/support/sync/devices";

const STORY = "book:雪夜";
const story = syncItem(
  "book",
  "雪夜",
  { "1.md": "一" },
  { linkedSkillIdsByKind: { plot: ["文风"] } },
);
const library = syncItem("skill-library", "文风");
const local = syncItem("book", "本机的");

async function setUp() {
  const devices = await joinedDevices(story, library);
  const { a, b } = devices;
  b.add(local);
  return { ...devices, preview: () => b.service.previewInitialization(a.metadata?.deviceId ?? "") };
}
type Change = (scene: Awaited<ReturnType<typeof setUp>>) => unknown;

describe("initialising from another device", () => {
  it("replaces everything after the confirmation, and leaves nothing to merge", async () => {
    const { storage, b, preview } = await setUp();
    const third = await new SyncDevice("丙", storage).join();
    third.add(syncItem("book", "删掉的"));
    await third.sync();
    third.items.delete("book:删掉的");
    await third.sync();

    const shown = await preview();
    expect(shown).toMatchObject({
      deviceName: "甲",
      itemCount: 2,
      fileCount: 3,
      localItemCount: 1,
    });
    expect([...b.items.values()]).toEqual([local]);
    const status = await b.service.initializeFromRemote(shown.token);
    expect(status.progress.title).toBe("本机已初始化，已与“甲”本次上传的 2 项内容一致");
    expect(status.items).toMatchObject(Array(2).fill({ dirty: false, remoteDirty: false }));
    expect([...b.items.values()]).toEqual([story, library]);
    expect(b.packs.size).toBe(0);
    expect((await b.service.sync()).progress.title).toBe("检查完成，没有需要传输的修改");
    await expect(b.service.initializeFromRemote(shown.token)).rejects.toThrow(REFUSALS.expired);
  });

  it("refuses this device as the source", async () => {
    const { a } = await setUp();
    const preview = a.service.previewInitialization(a.metadata?.deviceId ?? "");
    await expect(preview).rejects.toThrow(REFUSALS.noSource);
  });

  it.each<[string, Change]>([
    [`${REFUSALS.unmerged}来源设备缺少“本机的”的最新版本`, ({ b }) => b.sync("upload")],
    [
      REFUSALS.emptySource,
      async ({ a }) => {
        a.items.delete(STORY);
        await a.sync();
        a.items.clear();
        await a.sync();
      },
    ],
    [
      REFUSALS.incomplete,
      ({ storage }) => storage.paths(/objects/).map((path) => storage.files.delete(path)),
    ],
    [
      "网盘请求过于频繁，请稍后重试。",
      ({ storage }) => {
        storage.before = ({ path }) => {
          if (path.includes("objects")) throw new Error("网盘请求过于频繁，请稍后重试。");
        };
      },
    ],
    [
      REFUSALS.missingLibraries,
      async ({ a }) => {
        a.unreadable.push({ key: STORY, title: "雪夜", message: "读不了" });
        a.items.clear();
        await a.sync();
      },
    ],
  ])("ends the preview with %s", async (message, change) => {
    const scene = await setUp();
    await change(scene);
    await expect(scene.preview()).rejects.toThrow(message);
    expect((await scene.b.service.status()).progress.phase).toBe("failed");
    expect([...scene.b.items.values()]).toEqual([local]);
  });

  it.each<[string, Change]>([
    [REFUSALS.expired, ({ b }) => Object.assign(b, { time: b.time + 600_000 })],
    [REFUSALS.expired, ({ preview }) => preview()],
    [REFUSALS.localChanged, ({ b }) => b.write("book:本机的", "1.md", "刚写的")],
    [REFUSALS.localChanged, ({ b }) => b.service.join(null)],
    [
      REFUSALS.remoteChanged,
      ({ a }) => {
        a.write(STORY, "1.md", "二");
        return a.sync();
      },
    ],
  ])("refuses the confirmation with %s", async (message, change) => {
    const scene = await setUp();
    const { token } = await scene.preview();
    await change(scene);
    await expect(scene.b.service.initializeFromRemote(token)).rejects.toThrow(message);
    expect([...scene.b.items.keys()]).toEqual(["book:本机的"]);
  });

  it("reports success when the recovery completes a replacement that failed", async () => {
    const { b, preview } = await setUp();
    const { token } = await preview();
    const { workspace } = b.options;
    const { replace } = workspace.initialization;
    workspace.initialization.replace = async (...swap) => {
      workspace.recover = () => replace(...swap);
      throw new Error("disk");
    };
    expect((await b.service.initializeFromRemote(token)).progress.phase).toBe("complete");
  });
});
