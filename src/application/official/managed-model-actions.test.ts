/*
 * Runs the actions for free and site models in a whole app against a simulated official service
 * and an in-memory disk. The cases follow a model through arrival, retirement, return and removal,
 * and check that its key stays with its address throughout. Failures are injected through hooks on
 * the file and key stores and through the service's faults, often followed by a restart from the
 * disk as a power cut would leave it. The last group covers the transfer of quota between two
 * keys, which must be sent only once.
 */
import { describe, expect, test } from "vitest";
import { isBlocked } from "@/application/busy-flags";
import { failureMessage } from "@/application/outcome";
import { MERGE_UNCONFIRMED } from "@/domain/models/managed/quota-merge";
import { applySyncedModelChanges } from "@/domain/sync/models/changes";
import type { MemoryDisk } from "@/platform/memory/files";
import type { Platform } from "@/platform/platform";
import type { Faults } from "../../../preview/official-service/faults";
import { FREE_MODEL_KEY } from "../../../preview/official-service/public-data";
import { failDisk, hookedFiles } from "../../../tests/support/apps/agent";
import { type CommunityApp, startCommunityApp } from "../../../tests/support/apps/community";
import { startManagedApp } from "../../../tests/support/apps/managed-models";
import { doneValue } from "../../../tests/support/apps/outcome";
import { batchOf, modelConfig } from "../../../tests/support/models/configs";
import { offeredModel } from "../../../tests/support/models/offered";

const free = (name: string) => `quillmere-free-${name}`;
const labels = (app: CommunityApp) => app.state.modelSettings.models.map(({ label }) => label);
/**
 * `series("old", 3)` offers old0, old1 and old2, so a label tells the age of a model within its
 * series.
 */
const series = (prefix: string, length: number) =>
  Array.from({ length }, (_, at) => offeredModel(`${prefix}${at}`));
/**
 * Reads the disk directly, so it works even where a test makes the platform's key store fail.
 */
const keyOf = (app: CommunityApp, id: string) =>
  app.disk.secrets.get(`quillmere.model-api-key.v1.${id}`);

/**
 * `offer` replaces the whole free list and refreshes, so a model left out of the call counts as
 * withdrawn.
 */
async function startFree(device?: (platform: Platform) => Platform) {
  const { service, app } = await startManagedApp(device);
  const offer = (...models: typeof service.publicData.freeModels) => {
    service.publicData.freeModels = models;
    return app.state.refreshManagedModels("free");
  };
  return { service, app, offer };
}

/**
 * Begins with three site models, a second key worth 12.5 to merge from, and the quota already
 * queried, so that tests can see the figures being cleared.
 */
async function startSite(total = 100, device?: (platform: Platform) => Platform) {
  const { service, app } = await startManagedApp(device);
  service.site.models = ["a", "b", "c"].map((id) => offeredModel(id));
  service.site.issueKey("sk-source", 12.5);
  doneValue(await app.state.refreshManagedModels("site", service.site.issueKey("sk-site", total)));
  doneValue(await app.state.querySiteModelQuota());
  return { service, app };
}

describe("free models", () => {
  test("keep the author's switch, retire, and come back switched off", async () => {
    const { service, app, offer } = await startFree();
    const [a, b] = [offeredModel("a"), offeredModel("b")];
    doneValue(await offer(a, b));
    // Free models arrive switched off, so none of them can be the default yet.
    expect(app.state.modelSettings.defaultModelId).toBe("");
    doneValue(await app.state.createWorkspace({ workspaceType: "short", title: "雨夜" }));
    // "b" goes first and becomes the selected model; switching "a" on afterwards does not take its
    // place.
    for (const id of ["b", "a"]) doneValue(await app.state.setManagedModelEnabled(free(id), true));
    expect(app.state.conversation.selectedModelId).toBe(free("b"));

    // Withdrawing "b" retires it, and the conversation that used it must move to "a" and still be
    // there after a restart.
    doneValue(await offer(a));
    const restarted = await startCommunityApp(service, app.disk.afterPowerCut());
    expect(restarted.state.conversation.selectedModelId).toBe(free("a"));
    expect(restarted.state.modelSettings.models).toMatchObject([
      { id: free("b"), managed: { retired: true, enabled: false, available: false } },
      { id: free("a"), managed: { enabled: true } },
    ]);
    const refused = await app.state.setManagedModelEnabled(free("b"), true);
    expect(failureMessage(refused, "")).toBe("这个模型当前不可启用，请刷新目录。");

    doneValue(await offer(a, b));
    const returned = app.state.modelSettings.models[1]?.managed;
    // Being offered again makes the model available but does not restore the switch: the author
    // has to turn it on again.
    expect(returned).toEqual({ source: "free", enabled: false, available: true });
  });

  test("lose their key when they move to another address without a new one", async () => {
    const { app, offer } = await startFree();
    await offer(offeredModel("a"));
    // The address is unchanged here, so the saved key stays although the list brings none.
    await offer(offeredModel("a", { apiKey: undefined }));
    expect(keyOf(app, free("a"))).toBe(FREE_MODEL_KEY);
    // The saved key was meant for the former address, so it is removed and not sent to the new
    // one.
    await offer(offeredModel("a", { apiKey: undefined, baseUrl: "https://elsewhere.cn" }));
    expect(keyOf(app, free("a"))).toBeUndefined();
    const refused = await app.state.setManagedModelEnabled(free("a"), true);
    expect(failureMessage(refused, "")).toContain("模型密钥不可用");
  });

  test("that are retired make room, oldest first and with their keys", async () => {
    const { app, offer } = await startFree();
    // The second round retires the first 50, which stay in the list and fill it up to 100.
    for (const prefix of ["old", "mid"]) doneValue(await offer(...series(prefix, 50)));
    doneValue(await offer(...series("new", 2)));
    // 50 + 50 + 2 makes 102, two over the limit of 100, so old0 and old1 are gone.
    expect(labels(app)[0]).toBe("模型old2");
    doneValue(await app.state.saveModel(modelConfig("mine"), "sk-mine"));
    doneValue(await app.state.saveModel(modelConfig("more"), "sk-mine", batchOf("x", "y")));
    // One model from the first save and two from the batch push out old2, old3 and old4.
    expect(labels(app)[0]).toBe("模型old5");
    // As many keys as models: each model that was dropped took its key along.
    expect([labels(app).length, app.disk.secrets.size]).toEqual([100, 100]);

    const arrived = { id: "synced", next: { model: modelConfig("synced") } };
    const { settings, keys } = applySyncedModelChanges(app.state.modelSettings, [arrived]);
    // Models that arrive by sync obey the same limit. The `null` tells the caller to remove the
    // key of the model that made room.
    expect([settings.models.length, keys.get(free("old5"))]).toEqual([100, null]);
  });

  test("keep other changes of the models out while they load, and nothing else", async () => {
    const { service, app, offer } = await startFree();
    doneValue(await offer(offeredModel("old")));
    doneValue(await app.state.setManagedModelEnabled(free("old"), true));
    // The held request keeps the refresh in its loading phase until `release`, so the checks in
    // between run at a known point.
    const held = service.faults.next("GET", "MODEL.json").hold();
    const loading = offer(offeredModel("a"));
    expect(app.state.modelManagementPending).toBe(true);
    expect((await app.state.clearSiteModelKey()).status).toBe("busy");
    expect((await app.state.saveModel(modelConfig("mine"), "sk")).status).toBe("busy");

    // Creating a workspace, writing and saving must all work while the list is still loading.
    doneValue(await app.state.createWorkspace({ workspaceType: "short", title: "雨夜" }));
    app.state.updateDocument("他推开门。");
    await app.state.flushDocument();
    expect(app.state).toMatchObject({ document: "他推开门。", saveState: "saved" });
    expect(isBlocked(app.state, "prompt")).toBe(false);
    held.release();
    doneValue(await loading);
    expect(app.state).toMatchObject({ modelManagementPending: false, isSwitchingWorkspace: false });
  });
});

describe("a free model that moves to another address with another key", () => {
  const [HERE, THERE] = ["https://here.cn", "https://there.cn"];

  /** `hooks.before` also sees every write of a key, once that has landed. */
  async function startHere() {
    const { hooks, device } = hookedFiles();
    // Looks up `hooks.before` at each call, so a hook that a test sets later is used as well.
    const keyWritten = () => void hooks.before("writeText", "key");
    const { service, app, offer } = await startFree((platform) => ({
      ...device(platform),
      secrets: {
        get: platform.secrets.get,
        // The hook runs after the real write, so a hook that throws makes a key write report
        // failure although it took effect, which is the harder case to undo.
        set: (name, key) => platform.secrets.set(name, key).then(keyWritten),
        delete: (name) => platform.secrets.delete(name).then(keyWritten),
      },
    }));
    // The key is the address itself, so a key that ended up with the wrong address shows in a
    // plain comparison.
    const moveTo = (baseUrl: string) => offer(offeredModel("a", { baseUrl, apiKey: baseUrl }));
    doneValue(await moveTo(HERE));
    const addressAndKey = async (disk = app.disk.afterPowerCut()) => {
      const restarted = await startCommunityApp(service, disk);
      return [restarted.state.modelSettings.models[0]?.baseUrl, keyOf(restarted, free("a"))];
    };
    return { app, hooks, moveTo, addressAndKey };
  }

  test("has its address's key or none, wherever the app is killed", async () => {
    const { app, hooks, moveTo, addressAndKey } = await startHere();
    const disks: MemoryDisk[] = [];
    // Takes a copy of the disk at every step, each one a moment at which the app might have been
    // killed.
    hooks.before = () => disks.push(app.disk.afterPowerCut());
    doneValue(await moveTo(THERE));
    for (const disk of disks) {
      const [address, key] = await addressAndKey(disk);
      // Either the key equals its address or there is none; a key of the other address would fail.
      expect([address, undefined]).toContain(key);
    }
    expect(await addressAndKey()).toEqual([THERE, THERE]);
  });

  test("stays where it was, whichever step fails", async () => {
    const { hooks, moveTo, addressAndKey } = await startHere();
    // Fails step 1, then step 2, and so on, until an attempt has fewer steps than `failing` and
    // gets through. Each failed attempt must restore the start, or the next one would begin from a
    // wrong state.
    for (let failing = 1; ; failing += 1) {
      let step = 0;
      // Only the one step fails; the steps that undo the change afterwards can succeed.
      hooks.before = () => ++step === failing && failDisk();
      if ((await moveTo(THERE)).status === "done") break;
      expect(await addressAndKey()).toEqual([HERE, HERE]);
    }
    expect(await addressAndKey()).toEqual([THERE, THERE]);
  });
});

describe("the site's key", () => {
  test("brings both lists, stands in no file, and is removed with its models", async () => {
    const { service, app } = await startSite();
    service.site.models = [offeredModel("a")];
    service.site.googleModels = [{ name: "models/g" }];
    doneValue(await app.state.refreshManagedModels("site"));
    // "b" and "c" are no longer offered but stay, ahead of the current models, and "g" comes from
    // the second list.
    expect(labels(app)).toEqual(["模型b", "模型c", "模型a", "g"]);
    // The start had queried the quota, so `null` shows that the refresh cleared it.
    expect(app.state.siteModelQuota).toBeNull();
    // JSON would write a `Map` as an empty object, so maps are spread into arrays first. Finding a
    // model's label below proves that the search for the key really sees the contents.
    const files = JSON.stringify(app.disk.root, (_, one) => (one instanceof Map ? [...one] : one));
    expect(files).toContain("模型a");
    expect(files).not.toContain("sk-site");

    doneValue(await app.state.clearSiteModelKey());
    expect([labels(app), app.disk.secrets.size]).toEqual([[], 0]);
    const refused = await app.state.querySiteModelQuota();
    expect(failureMessage(refused, "")).toBe("请先添加官方小站模型密钥。");
  });

  test("can be replaced and removed when the device can't read it", async () => {
    // Only reading fails once this is set; writing and deleting go on working.
    let isLocked = false;
    const { service, app } = await startSite(100, (platform) => ({
      ...platform,
      secrets: {
        ...platform.secrets,
        get: (name) =>
          isLocked ? Promise.reject(new Error("locked")) : platform.secrets.get(name),
      },
    }));
    doneValue(await app.state.saveModel(modelConfig("mine"), "sk-mine"));
    isLocked = true;
    const key = service.site.issueKey("sk-new", 1);
    doneValue(await app.state.refreshManagedModels("site", key));
    // Each of the three site models has its own copy of the key. The author's own key must not be
    // touched.
    expect([...app.disk.secrets.values()]).toEqual([key, key, key, "sk-mine"]);
    // The flag has to stay although the key store can't be read to confirm it.
    expect(app.state.credentialConfiguredByModelId).toMatchObject({ mine: true });
    doneValue(await app.state.clearSiteModelKey());
    expect([...app.disk.secrets.values()]).toEqual(["sk-mine"]);
  });

  test("says so when its list does not fit", async () => {
    const { service, app } = await startSite();
    service.site.models = series("m", 101);
    // 101 models are one over the limit, so the list is refused whole and the three earlier models
    // stay.
    const outcome = await app.state.refreshManagedModels("site");
    expect(failureMessage(outcome, "")).toContain("小站提供的模型超过 100 个");
    expect(labels(app)).toHaveLength(3);
  });

  // The three new keys are writes 1 to 3; after a failed save they are restored by writes 4 to 6.
  test.each([
    { failing: [2], text: "已保留原有配置", kept: ["sk-site", "sk-site", "sk-site"] },
    { failing: [], text: "已保留原有配置", kept: ["sk-site", "sk-site", "sk-site"] },
    { failing: [4], text: "模型密钥恢复失败", kept: ["sk-site", "sk-site", "sk-new"] },
  ])("is restored as far as possible when the disk and writes $failing fail", async (step) => {
    const { hooks, device } = hookedFiles();
    // `NaN` plus 1 is still `NaN`, so no write of the setup matches a number in `failing`.
    // Counting starts when the test sets it to 0.
    let writes = Number.NaN;
    const { service, app } = await startSite(100, (platform) => ({
      ...device(platform),
      secrets: {
        ...platform.secrets,
        async set(name, key) {
          // Counted before the throw, so a failed write uses up its number too.
          writes += 1;
          if (step.failing.includes(writes)) throw new Error("The key store failed.");
          await platform.secrets.set(name, key);
        },
      },
    }));
    const before = app.state.modelSettings;
    writes = 0;
    hooks.before = failDisk;
    const outcome = await app.state.refreshManagedModels(
      "site",
      service.site.issueKey("sk-new", 1),
    );
    expect(failureMessage(outcome, "")).toContain(step.text);
    // With write 4 failing, writes 1 to 3 have stored "sk-new" and only writes 5 and 6 bring
    // "sk-site" back. The last model keeps the new key, which shows that restoring runs in reverse
    // order.
    expect(before.models.map(({ id }) => keyOf(app, id))).toEqual(step.kept);
    // The same object, so the settings in the store were never replaced.
    expect(app.state.modelSettings).toBe(before);
  });
});

describe("a quota merge", () => {
  type Fault = (next: ReturnType<Faults["next"]>) => void;

  test("moves the quota once", async () => {
    const neverRepeated: string[] = [];
    const { app } = await startSite(100, (platform) => ({
      ...platform,
      // Notes the path of each request marked `sendOnce`, which should be the merge alone.
      fetch(url, request) {
        if (request?.sendOnce) neverRepeated.push(new URL(url).pathname);
        return platform.fetch(url, request);
      },
    }));
    // The spaces around the key are dropped before it is sent.
    expect(doneValue(await app.state.mergeSiteModelQuota(" sk-source ")).transferred).toBe("12.50");
    expect(neverRepeated).toEqual(["/v1/key/quota/merge"]);
    // The 12.5 of the source is added to the 100 that the site's key had.
    expect(app.state.siteModelQuota).toMatchObject({ remaining: 112.5, total: 112.5, used: 0 });
    // The first merge used up the source key, so a repeat can't add the quota a second time.
    const again = await app.state.mergeSiteModelQuota("sk-source");
    expect(failureMessage(again, "")).toBe("来源密钥无效、已过期或已注销。");
  });

  // "constructor" is a name that plain objects inherit, so a careless lookup of error codes would
  // find something for it. "key_in_use" counts as a definite refusal with a 409 but not with a
  // 503.
  test.each<[string, Fault, string]>([
    ["a lost answer", (next) => next.cutOff(), MERGE_UNCONFIRMED],
    ["half an answer", (next) => next.cutOffMidway(), MERGE_UNCONFIRMED],
    ["no confirmation", (next) => next.answerWith('{"source_revoked":false}'), MERGE_UNCONFIRMED],
    ["an inherited name", (next) => next.refuse(409, "constructor"), MERGE_UNCONFIRMED],
    ["a known code", (next) => next.refuse(409, "key_in_use"), "密钥正在使用中"],
    ["a 503", (next) => next.refuse(503, "key_in_use"), "请先查询当前额度确认结果后再试"],
    ["a 403", (next) => next.refuse(403), "当前密钥无效或没有访问权限。"],
  ])("with %s is sent once and clears the figures", async (_, fault, text) => {
    const { service, app } = await startSite();
    fault(service.faults.next("POST", "/merge"));
    expect(failureMessage(await app.state.mergeSiteModelQuota("sk-source"), "")).toContain(text);
    // Counts the requests the service received, so a silent retry after a lost answer would show
    // up as a second one.
    expect(service.requests.filter(({ method }) => method === "POST")).toHaveLength(1);
    expect(app.state.siteModelQuota).toBeNull();
  });

  test("is refused before any request", async () => {
    const { service, app } = await startSite(Number.POSITIVE_INFINITY);
    // The default is evaluated at each call, so it means the settings of that moment.
    const refusal = async (key: string, expected = app.state.modelSettings) =>
      failureMessage(await app.state.mergeSiteModelQuota(key, expected), "");
    // The copy has equal contents but is another object, and that alone counts as changed
    // settings.
    expect(await refusal("sk-source", { ...app.state.modelSettings })).toContain("配置已变化");
    expect(await refusal("sk-source")).toBe("无限额度密钥不支持增加额度。");
    // Refreshing clears the unlimited figures, which would otherwise refuse the next two keys
    // before they are looked at.
    doneValue(await app.state.refreshManagedModels("site"));
    expect(await refusal("sk-site")).toBe("来源密钥不能与当前密钥相同。");
    expect(await refusal("sk source")).toContain("格式无效");
    expect(service.requests.filter(({ method }) => method === "POST")).toEqual([]);
  });
});
