import { describe, expect, it } from "vitest";
import type { SyncConfig } from "@/domain/sync/config";
import type { SyncStatus } from "@/domain/sync/status";
import {
  MemorySyncStorage,
  SyncDevice,
  syncConfig,
  syncedDevices,
  syncItem,
} from "../../../tests/support/sync/devices";

const story = syncItem("book", "雪夜", { "1.md": "一" });

async function synced() {
  const devices = await syncedDevices(story);
  const config = syncConfig({ ...devices.a.metadata?.config });
  return { ...devices, config };
}

describe("connecting", () => {
  it("gives the device one id, and tries again after a failed first load", async () => {
    const device = new SyncDevice("甲", new MemorySyncStorage());
    const { read } = device.options.metadata;
    device.options.metadata.read = () => Promise.reject(new Error("disk"));
    await expect(device.service.status()).rejects.toThrow("disk");
    device.options.metadata.read = read;
    const statuses = await Promise.all([device.service.status(), device.service.status()]);
    expect(new Set(statuses.map(({ deviceId }) => deviceId)).size).toBe(1);
    await expect(device.sync()).rejects.toThrow("请先连接并选择同步空间。");
    await expect(device.service.join(null)).rejects.toThrow("请先连接网盘。");
  });

  it("gives a phone that took over another's files an id of its own", async () => {
    const { storage, a, b, config } = await synced();
    const next = new SyncDevice("新手机", storage);
    next.metadata = a.metadata;
    next.add(...a.items.values());
    await next.service.connect({ ...config, deviceName: "新手机" }, "secret");
    a.write("book:雪夜", "旧.md", "旧手机");
    next.write("book:雪夜", "新.md", "新手机");
    for (const device of [a, next, a, b]) expect((await device.sync()).issues).toEqual([]);
    const ids = [a, b, next].map(({ metadata }) => metadata?.deviceId);
    expect(new Set(ids).size).toBe(3);
    for (const device of [a, b, next]) {
      const files = { "旧.md": "旧手机", "新.md": "新手机" };
      expect(device.items.get("book:雪夜")?.files).toMatchObject(files);
    }
  });

  it("takes a new password when the device can't read the saved one", async () => {
    const { a, config } = await synced();
    const id = a.metadata?.deviceId;
    a.options.credentials.get = () => Promise.reject(new Error("locked"));
    expect((await a.service.status()).credentialSaved).toBe(false);
    await expect(a.sync()).rejects.toThrow("请在连接设置中重新填写应用密码。");
    await a.service.connect(config, "secret");
    expect(a.metadata?.deviceId).toBe(id);
  });

  it.each([{ endpoint: "https://other.example.com/" }, { username: "other" }])(
    "never sends the saved password after a change of %o",
    async (change) => {
      const { storage, a, config } = await synced();
      await expect(a.service.connect({ ...config, ...change }, "")).rejects.toThrow(
        "请填写应用密码。",
      );
      expect(storage.requests).toEqual([]);
    },
  );

  it("keeps the sync state for the same folder, and only id and history for another", async () => {
    const { a, config } = await synced();
    const before = a.metadata;
    await a.service.connect(config, "");
    await a.service.join(config.spaceId);
    expect(a.metadata).toEqual(before);
    await a.service.connect({ ...config, directory: "Other" }, "");
    const { deviceId, history } = before ?? {};
    expect(a.metadata).toMatchObject({ deviceId, history, published: null, devices: [] });
    expect(a.metadata?.baselines).toEqual({});
  });

  it("doesn't count as joined to a space that the storage lacks", async () => {
    const { a, config } = await synced();
    await a.service.connect({ ...config, spaceId: "elsewhere" }, "");
    await expect(a.sync()).rejects.toThrow("请先连接并选择同步空间。");
    await expect(a.service.joinCode()).rejects.toThrow("请先建立或加入同步空间。");
    await expect(a.service.join("elsewhere")).rejects.toThrow("同步空间不存在，请重新选择。");
  });

  it.each(["storage", "metadata"])("keeps the old password when the %s fails", async (failing) => {
    const { storage, a, config } = await synced();
    const fail = () => Promise.reject(new Error(failing));
    if (failing === "storage") storage.before = fail;
    else a.options.metadata.write = fail;
    await expect(a.service.connect({ ...config, username: "x" }, "new")).rejects.toThrow(failing);
    expect([a.password, a.metadata?.config]).toEqual(["secret", config]);
  });

  it("asks for the first sync's preview again in a new space", async () => {
    const { a } = await synced();
    await a.service.join(null);
    expect((await a.service.sync()).issues).toMatchObject([{ reason: "first-sync" }]);
  });

  it("makes a join code without password and device name", async () => {
    const { a, config } = await synced();
    expect(await a.service.joinCode()).toBe(
      `{"config":{"directory":"QuillmereSync","endpoint":"https://dav.example.com/dav/","provider":"webdav","spaceId":"${config.spaceId}","username":"author"},"kind":"quillmere.sync.join","schemaVersion":1}`,
    );
  });

  it("changes only the name and the excluded keys without a new connection", async () => {
    const { a, b, config } = await synced();
    const refused: Partial<SyncConfig>[] = [{ provider: "jianguoyun" }, { spaceId: null }];
    for (const change of refused) {
      await expect(a.service.configure({ ...config, ...change })).rejects.toThrow(
        "修改连接请重新验证网盘。",
      );
    }
    const next = { ...config, deviceName: "平板", excludedKeys: ["book:雪夜"] };
    expect((await a.service.configure(next)).items).toMatchObject([{ included: false }]);
    await a.sync();
    expect((await b.service.check()).devices.map(({ name }) => name)).toContain("平板");
  });
});

describe("a running operation", () => {
  it("refuses a second one, shows its progress, and ends quietly when cancelled", async () => {
    const { storage, a } = await synced();
    a.write("book:雪夜", "1.md", "二");
    let seen: SyncStatus | undefined;
    storage.before = async ({ method }) => {
      if (method !== "put") return;
      seen = await a.service.status();
      a.service.cancel();
    };
    const first = a.sync();
    await expect(a.sync()).rejects.toThrow("同步正在进行，请稍候。");
    expect((await first).progress).toMatchObject({
      phase: "cancelled",
      title: "同步已取消，已保存内容不受影响",
    });
    expect(seen?.progress).toMatchObject({ title: "上传到远端：雪夜", total: 1, filesTotal: 2 });
  });

  it("keeps the last check when a new one is cancelled or fails", async () => {
    const { storage, a } = await synced();
    const { lastCheckedAt } = await a.service.status();
    storage.before = () => a.service.cancel();
    expect((await a.service.check()).progress.phase).toBe("cancelled");
    storage.before = () => Promise.reject(new Error("offline"));
    await expect(a.service.check()).rejects.toThrow("offline");
    expect(await a.service.status()).toMatchObject({
      lastCheckedAt,
      progress: { phase: "failed" },
    });
  });
});
