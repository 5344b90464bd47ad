/*
 * Exercises the model actions through a whole app composed on an in-memory platform: choosing and
 * deleting models, keys, usage figures and connection tests. Each test begins with a fresh disk,
 * one work and the models `a`, `b` and `c`, each with a key. `restart` replaces disk, platform and
 * app in shared variables, and several tests use it to see what was really stored.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from "vitest";
import { composeApp } from "@/application/compose";
import { BUSY, DONE } from "@/application/outcome";
import type { AppStore } from "@/application/store";
import { providerPreset } from "@/domain/models/providers";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { doneValue } from "../../../tests/support/apps/outcome";
import { DiskWrites } from "../../../tests/support/disk/disk-writes";
import { modelConfig } from "../../../tests/support/models/configs";
import { startModelServer } from "../../../tests/support/models/server";
import { storageOn, textsIn } from "../../../tests/support/storage/files";

const LISTING = { ...providerPreset("deepseek"), modelConfigId: "a" };

let disk: MemoryDisk;
let writes: DiskWrites;
let device: Platform;
let app: AppStore;
/**
 * A function rather than a kept value, since `restart` replaces `app` and a state that was read
 * earlier doesn't change.
 */
const state = () => app.getState();
const selected = () => state().conversation.selectedModelId;

async function restart(changes: Partial<Platform> = {}): Promise<void> {
  // The next app finds only what the disk keeps through a power cut. `changes` are spread last, so
  // a test can put its own `secrets` or `fetch` in place of the platform's.
  disk = disk.afterPowerCut();
  device = { ...writes.over(memoryPlatform({ disk })), ...changes };
  app = composeApp(device);
  await state().initialize();
}

beforeEach(async () => {
  disk = new MemoryDisk();
  // Made once for a test and laid over the platform at each `restart`.
  writes = new DiskWrites();
  await restart();
  doneValue(await state().createWorkspace({ workspaceType: "short", title: "雨夜" }));
  // Saved one after the other, because each save is a change that passes the gate. The order makes
  // `a` the model that the conversation takes first.
  for (const id of ["a", "b", "c"]) doneValue(await state().saveModel(modelConfig(id), `sk-${id}`));
});

test("the conversation takes the first model, keeps it, and moves to the default when it is deleted", async () => {
  // A new default doesn't move a conversation whose model still exists, so `a` stays. Once `a` is
  // deleted, the default `c` is taken, although `b` comes before it.
  doneValue(await state().setDefaultModel("c"));
  expect(selected()).toBe("a");
  doneValue(await state().deleteModel("a"));
  doneValue(await state().deleteApiKey("b"));
  const expected = {
    conversation: { selectedModelId: "c" },
    credentialConfiguredByModelId: { b: false, c: true },
  };
  expect(state()).toMatchObject(expected);
  await restart();
  expect(state()).toMatchObject(expected);
});

test("a key that can't be read is a warning at the start", async () => {
  await restart({ secrets: { ...device.secrets, get: () => Promise.reject(new Error("locked")) } });
  expect(state()).toMatchObject({ phase: "ready", credentialConfiguredByModelId: { a: false } });
  expect(state().recoveryWarnings[0]?.message).toBe("无法读取“a”的 API Key，请重新保存。");
});

test("during a run every action says that it is refused, except for choosing a model", async () => {
  // The id alone makes the app count as running; no agent is started.
  app.setState({ activeRunId: "run" });
  const before = state();
  const outcomes = await Promise.all([
    before.saveModel(modelConfig("d"), "sk-d"),
    before.deleteModel("a"),
    before.setDefaultModel("b"),
    before.deleteApiKey("a"),
    before.testModel(modelConfig("a")),
    before.listRemoteModels(LISTING),
  ]);
  expect(outcomes).toEqual(Array(6).fill(BUSY));
  // Compares by identity, so a refused action may not set anything, not even an equal value.
  expect(state()).toBe(before);
  expect(await state().selectModel("b")).toEqual(DONE);
});

test("a failed test or listing is told to the caller alone", async () => {
  expect(await state().listRemoteModels(LISTING)).toMatchObject({ error: { code: "network" } });
  expect(await state().testModel(modelConfig("d"))).toMatchObject({
    error: { code: "configuration" },
  });
  // Both failures above are in the outcomes, and neither may show up as the app's own error.
  expect(state().lastError).toBeNull();
});

describe("choosing a model", () => {
  test("refuses one that is not configured", async () => {
    expect((await state().selectModel("gone")).status).toBe("failed");
    expect(selected()).toBe("a");
  });

  // Each row names the models whose writes fail and the one that must remain. If only `c` fails,
  // the choice falls back to `b`, which was stored; if both fail, it falls back to `a`, the last
  // one on the disk.
  test.each([
    [[], "c"],
    [["b"], "c"],
    [["c"], "b"],
    [["b", "c"], "a"],
  ])("b, then at once c, where the writes of %j fail, ends with %s", async (failing, expected) => {
    // Taken before the spy is set, as calling it through `device.files` inside the mock would
    // reach the mock again.
    const { writeText } = device.files;
    const spy = vi.spyOn(device.files, "writeText").mockImplementation((file, text) => {
      // A write is recognised by the model named in its text, so writes of anything else go
      // through.
      const fails = failing.some((id) => new RegExp(`selectedModelId\\W+${id}\\b`).test(text));
      return fails ? Promise.reject(new Error("full")) : writeText(file, text);
    });
    const choices = [state().selectModel("b"), state().selectModel("c")];
    // The choice shows at once, before either write has finished.
    expect(selected()).toBe("c");
    const statuses = (await Promise.all(choices)).map(({ status }) => status);

    // The first choice is "done" even where its own write fails, since the second has taken its
    // place. Only the second can report a failure.
    expect(statuses).toEqual(["done", expected === "c" ? "done" : "failed"]);
    expect([selected(), state().lastError === null]).toEqual([expected, expected === "c"]);
    spy.mockRestore();
    // With writes working again, the restart proves that the disk agrees with what was shown.
    await state().flushPending();
    await restart();
    expect(selected()).toBe(expected);
  });

  test("is not undone in a session that began while its write was failing", async () => {
    writes.hold();
    writes.failNext = "writeText";
    const choice = state().selectModel("b");
    // `failNext` becomes null once the write has met its failure, while the hold still keeps the
    // result back. The session is changed in that gap.
    await vi.waitUntil(() => writes.failNext === null);
    app.setState({ conversation: { ...state().conversation, activeSessionId: "later" } });
    writes.release();
    // The failure belongs to the earlier session, so falling back to `a` here would alter the
    // wrong one.
    expect([await choice, selected()]).toEqual([DONE, "b"]);
  });
});

describe("the usage dashboard", () => {
  test("is that of the latest request", async () => {
    const ranges: unknown[] = [];
    // Records every dashboard that reaches the store, so an answer for "7d" would be noticed even
    // if "today" replaced it at once.
    app.subscribe(
      ({ modelUsageDashboard }) => modelUsageDashboard && ranges.push(modelUsageDashboard.range),
    );
    await Promise.all([state().loadModelUsage("7d"), state().loadModelUsage("today")]);
    expect(ranges).toEqual(["today"]);
    expect(state().modelUsageDashboard?.models).toHaveLength(3);
  });

  test("stays when a later query fails", async () => {
    await state().loadModelUsage("7d");
    // Broken JSON makes the next query fail. The "7d" figures must stay beside the error, and the
    // pending mark must go.
    await storageOn(device).backend.write("model-usage-v1.json", "{");
    await state().loadModelUsage("all");
    expect(state()).toMatchObject({
      modelUsageDashboard: { range: "7d" },
      modelUsagePending: false,
      modelUsageError: { code: "storage" },
    });
  });
});

test("a connection test sends the saved key, and its tokens reach the dashboard", async () => {
  const server = await startModelServer({ apiKey: "sk-home" });
  onTestFinished(() => server.close());
  const logged = vi.spyOn(console, "warn").mockImplementation(() => {});
  const home = modelConfig("home", { provider: "custom", baseUrl: server.baseUrl });
  doneValue(await state().saveModel(home, "sk-home"));
  // Passes the real `fetch`, so that requests reach the local server. The tests below give no key,
  // so the saved one has to be used.
  await restart({ fetch });

  server.reply({ text: "OK", usage: { input: 11, output: 2 } });
  expect(await state().testModel(home)).toEqual(DONE);
  // The server repeats the key in its message, which lets the last check see whether it gets into
  // the outcome, the log or a file.
  server.reply({ status: 401, body: { error: { message: "Incorrect API key: sk-home" } } });
  const refused = await state().testModel(home);
  expect(refused).toMatchObject({ error: { code: "authentication" } });

  await state().loadModelUsage("all");
  // The refused request counts too but adds no tokens: 2 requests, with the 11 and 2 of the first.
  expect(state().modelUsageDashboard?.modules).toMatchObject([
    { module: "model-test", totals: { input: 11, output: 2, requests: 2 } },
  ]);
  const files = await textsIn(storageOn(device).backend);
  expect(JSON.stringify([files, refused, logged.mock.calls])).not.toContain("sk-home");
  logged.mockRestore();
});
