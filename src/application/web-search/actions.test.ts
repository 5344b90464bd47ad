/*
 * Tests the web search settings and the tools they give a run, with a local search server in place
 * of the provider. Most cases save a key, turn on the conversation's own switch and then look at
 * what the app shows, stores or sends. Both switches matter: one belongs to the settings, the
 * other to the conversation. Disk failures are set through hooks, while the plain file access
 * beneath them lets a case read or damage files directly.
 */
import { expect, onTestFinished, test } from "vitest";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import type { WebSearchProfileInput } from "@/domain/web-search/settings";
import type { DeviceFiles } from "@/platform/platform";
import { startWebSearchServer } from "../../../preview/web-search-server";
import { failDisk, hookedFiles, startAgentApp, toolCall } from "../../../tests/support/apps/agent";
import { doneValue } from "../../../tests/support/apps/outcome";
import { modelConfig } from "../../../tests/support/models/configs";

const KEY = "sk-search-7f3a9c41";
const FILE = "quillmere-v1/config/web-search.json";
const PROVIDER = { providerId: "deepseek" } as const;

async function start(work: WorkspaceType = "short") {
  // The server is given the one key that the cases save as the right one, and it is closed when
  // the test ends, passed or not.
  const search = await startWebSearchServer(KEY);
  onTestFinished(search.close);
  const { hooks, device } = hookedFiles();
  const devices: DeviceFiles[] = [];
  const app = await startAgentApp({
    work,
    device: (platform) => {
      // Keeps the file access from beneath the hooks, so a test can reach the files whatever the
      // hooks do.
      devices.push(platform.files);
      return {
        ...device(platform),
        // Requests go through the search server's rerouting first, so the app can use the
        // provider's usual addresses.
        fetch: (url, request) => platform.fetch(search.reroute(url), request),
      };
    },
  });
  const actions = app.state.webSearchActions;
  // What a case leaves out falls back to the values here, so a later save without `maxResults`
  // sets it to 8 again.
  const save = (profile: Partial<WebSearchProfileInput>, perRunCallLimit = 20) =>
    actions.save({
      enabled: true,
      activeProviderId: "deepseek",
      perRunCallLimit,
      profiles: [{ ...PROVIDER, maxResults: 8, ...profile }],
    });
  // Undefined unless the settings are ready, so a corrupt file can't pass for a view.
  const view = () => {
    const settings = app.state.webSearchSettings;
    return settings?.status === "ready" ? settings.view : undefined;
  };
  return { app, search, hooks, files: devices[0] as DeviceFiles, actions, save, view };
}

async function allTexts(files: DeviceFiles, folder = "quillmere-v1"): Promise<string> {
  // Calls itself for each subfolder, so one search through the result covers the whole tree.
  const texts = (await files.list(folder)).map(({ name, kind }) =>
    kind === "file" ? files.readText(`${folder}/${name}`) : allTexts(files, `${folder}/${name}`),
  );
  return (await Promise.all(texts)).join("\n");
}

/**
 * Matches a part of the message only, so the rest of its wording is free to change.
 */
const failure = (text: string) => ({
  status: "failed",
  error: { message: expect.stringContaining(text) },
});

test("a run searches and reads within its budget, and the key is in no file, state or prompt", async () => {
  const { app, search, files, save } = await start("long");
  // The blanks around the key are there to be trimmed. The limit of 2 covers searches and page
  // reads together: the first search and the page use it up, and the search for a new term is
  // refused.
  doneValue(await save({ apiKey: ` ${KEY} ` }, 2));
  doneValue(await app.state.selectWebSearch(true));
  app.server.reply(
    toolCall("web_search", { query: "灯塔" }),
    toolCall("web_fetch", { url: "https://history.example.com/lighthouse" }),
    toolCall("web_search", { query: "梅雨" }),
    toolCall("web_search", { query: "灯塔" }),
    "查到了。",
  );
  doneValue(await app.state.sendPrompt("查一查"));

  const [found, page, refused, repeated] = app.toolResults();
  expect(found).toContain("来源：示例百科 · 2025-03-05 · https://history.example.com/lighthouse");
  expect(page).toContain("早期的灯塔烧木柴");
  expect(refused).toBe("本轮联网搜索已达上限（2 次），请基于已有结果继续。");
  // The repeated first search gives its earlier result even after the limit is reached, and the
  // server still counts 2 requests, so the repeat never went out.
  expect([repeated, search.requests.length]).toEqual([found, 2]);

  const sent = JSON.stringify(app.server.requests);
  // The requests were turned into JSON, so a line break in the prompt appears as a backslash and
  // an n.
  expect(sent).toContain("- web_search（联网搜索）\\n- web_fetch（读取网页）");
  expect(sent).not.toMatch(/exactly nine tools|There is no search tool/);
  const stored = await allTexts(files);
  expect(stored).toContain("[1] 灯塔的历史");
  expect(stored + sent + JSON.stringify(app.state)).not.toContain(KEY);
});

test("the author's own address can be read after their prompt has failed, and two prompts later", async () => {
  const { app, save } = await start();
  await save({ apiKey: KEY });
  await app.state.selectWebSearch(true);
  const url = "https://history.example.com/lighthouse";
  // The model server turns this prompt down, yet `sendPrompt` itself ends as done. The address in
  // the prompt must still count as given by the author.
  app.server.reply({ status: 401 });
  doneValue(await app.state.sendPrompt(`读 ${url}`));
  for (const prompt of ["继续", "再读一遍"]) {
    // Neither of these prompts names the address, so the permission to read it must come from the
    // first one.
    app.server.reply(toolCall("web_fetch", { url }), "读了。");
    doneValue(await app.state.sendPrompt(prompt));
    expect(app.toolResults().at(-1)).toContain("早期的灯塔烧木柴");
  }
});

test("a run has web tools only with both switches on", async () => {
  const { app, actions, save } = await start();
  const offersSearch = async () => {
    app.server.reply("好。");
    doneValue(await app.state.sendPrompt("写吧"));
    return JSON.stringify(app.server.requests.at(-1)).includes("web_search");
  };
  // No key is saved yet, so the conversation's switch can't be turned on.
  expect(await app.state.selectWebSearch(true)).toMatchObject(failure("中开启。"));
  await save({ apiKey: KEY });
  // The settings are on now, but the conversation has not asked for search.
  expect(await offersSearch()).toBe(false);
  await app.state.selectWebSearch(true);
  expect(await offersSearch()).toBe(true);
  await actions.setEnabled(false);
  expect(await offersSearch()).toBe(false);
  // Turning search off in the settings leaves the conversation's own choice alone, so it is still
  // true after a restart.
  expect((await app.restart()).state.conversation.webSearchEnabled).toBe(true);
});

test("a stop ends a search that hangs, and the switch is locked until then", async () => {
  const { app, search, save } = await start();
  await save({ apiKey: KEY });
  await app.state.selectWebSearch(true);
  // This answer never comes, so only the stop can end the run.
  search.next({ delayMs: Infinity });
  app.server.reply(toolCall("web_search", { query: "灯塔" }));
  const run = app.state.sendPrompt("查一查");
  // Waits until the search has reached the server; otherwise the stop might come before there is a
  // search to end.
  await expect.poll(() => search.requests.length).toBe(1);
  expect(await app.state.selectWebSearch(false)).toEqual({ status: "busy" });
  app.state.stopRun();
  await run;
  expect([app.reply.status, search.requests.length]).toEqual(["cancelled", 1]);
});

test("a failed write leaves the key and both switches as they were", async () => {
  const { app, hooks, actions, save, view } = await start();
  await save({ apiKey: KEY });
  const before = view();
  // Only writes fail here, so the stored settings can still be read back after each failure.
  hooks.before = (method) => method === "writeText" && failDisk();
  expect(await save({ apiKey: "sk-other" })).toMatchObject(failure("无法写入"));
  expect(await save({ clearApiKey: true })).toMatchObject(failure("无法写入"));
  expect(await app.state.selectWebSearch(true)).toMatchObject({ status: "failed" });
  // No key is passed along, so this succeeds only if the stored one survived both failed saves.
  doneValue(await actions.test(PROVIDER));

  // Now every file method fails. The load that follows a failed switch fails too, and the view
  // kept in memory has to be shown again.
  hooks.before = failDisk;
  const switching = actions.setEnabled(false);
  // Looked at before the switch is awaited: the new value shows at once, marked as pending.
  expect(app.state).toMatchObject({ webSearchUsable: false, webSearchPending: true });
  expect(await switching).toMatchObject({ status: "failed" });
  expect(app.state).toMatchObject({ webSearchUsable: true, webSearchPending: false });
  expect(view()).toEqual(before);

  hooks.before = () => {};
  await app.state.retryConversationSave();
  // The refused switch must leave no field behind, not even one that says false.
  expect((await app.restart()).state.conversation).not.toHaveProperty("webSearchEnabled");
});

test("a key is kept, cleared or replaced as the input says, and a bad input changes nothing", async () => {
  const { actions, save, view } = await start();
  expect(await actions.test({ ...PROVIDER, apiKey: " " })).toMatchObject(failure("请先填写"));
  // A new key wins over the wish to clear the old one: the profile below still has a key.
  await save({ apiKey: KEY, clearApiKey: true });
  // A blank key means that the stored one stays. 20 results are accepted, while 21 and 0 are
  // refused below.
  await save({ apiKey: " ", maxResults: 20 });
  for (const bad of [{ maxResults: 21 }, { maxResults: 0 }, { apiKey: "k".repeat(16_001) }]) {
    expect(await save(bad)).toMatchObject(failure("设置无效"));
  }
  const profile = { ...PROVIDER, maxResults: 20, keySource: { kind: "manual" }, hasApiKey: true };
  // Still 20 results and a key, so none of the three refused inputs changed anything.
  expect(view()?.profiles).toEqual([profile]);
  await save({ clearApiKey: true });
  expect(view()?.profiles).toEqual([{ ...PROVIDER, maxResults: 8, hasApiKey: false }]);
});

test("a load that began before a change does not undo it on the screen", async () => {
  const { app, actions, save } = await start();
  await save({ apiKey: KEY });
  // Begun first but not awaited. The change after it makes its result out of date, so the old
  // "enabled" must not come back when it arrives.
  const loading = actions.load();
  const switching = actions.setEnabled(false);
  await loading;
  expect(app.state.webSearchUsable).toBe(false);
  await switching;
});

test("a corrupt file is kept until the reset, which backs it up and keeps the key", async () => {
  const { app, files, actions, save } = await start();
  await save({ apiKey: KEY });
  // Written past the app, which learns of the damage only by loading again.
  await files.writeText(FILE, "{坏");
  await actions.load();
  expect(app.state).toMatchObject({
    webSearchSettings: { status: "corrupt" },
    webSearchUsable: false,
  });
  expect(await save({ apiKey: "sk-other" })).toMatchObject(failure("配置文件损坏"));
  doneValue(await actions.resetCorrupt());
  // The damaged text is looked for in the whole folder, so the name of the backup doesn't matter.
  expect(await allTexts(files, "quillmere-v1/config")).toContain("{坏");
  // The test request carries no key, so a result shows that the stored one outlived the reset.
  expect(doneValue(await actions.test(PROVIDER)).resultCount).toBe(3);
});

test("only keys of the provider's own models are offered, each once, and one is imported", async () => {
  const { app, actions, view } = await start();
  const add = async (id: string, baseUrl: string, key: string) =>
    doneValue(
      await app.state.saveModel(modelConfig(id, { provider: "deepseek", label: id, baseUrl }), key),
    );
  await add("a", "https://api.deepseek.com", KEY);
  // This host merely begins with the provider's name and belongs to another domain, so its key
  // must be neither offered nor imported.
  await add("relay", "https://api.deepseek.com.example.com", "sk-relay-key");
  // Capitals in the host and a path after it make no difference: this model is offered below.
  await add("b", "https://API.deepseek.com/v1", "sk-b");
  // Has the same key as "a", so the two become one candidate that carries the id of the first and
  // lists both models.
  await add("c", "https://api.deepseek.com", KEY);
  await actions.setEnabled(false);
  expect(await actions.importKey("deepseek", "relay")).toMatchObject(failure("不符合导入条件"));

  doneValue(await actions.importKey("deepseek", "c"));
  // The import turns search on and notes the label of the model that was named, "c", although "a"
  // has the same key.
  expect(view()).toMatchObject({ enabled: true, profiles: [{ keySource: { modelLabel: "c" } }] });
  const models = (...ids: string[]) => ids.map((id) => ({ id, label: id }));
  // The hint is made of the key's last four characters; the short key of "b" gets none.
  expect(doneValue(await actions.listCandidates("deepseek")).candidates).toEqual([
    { sourceModelId: "a", keyHint: "…9c41", models: models("a", "c"), matchesCurrentKey: true },
    { sourceModelId: "b", models: models("b"), matchesCurrentKey: false },
  ]);
});
