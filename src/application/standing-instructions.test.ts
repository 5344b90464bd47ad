// What an author sets up once must survive a restart, and reach the model or the next work.
import { expect, test } from "vitest";
import { type AgentApp, startAgentApp } from "../../tests/support/apps/agent";
import { startLibraryApp } from "../../tests/support/apps/library";
import { doneValue } from "../../tests/support/apps/outcome";
import { runScript } from "../../tests/support/models/scripted";
import { required } from "../../tests/support/required";
import { MIXED_MATERIALS, STYLE_SKILLS } from "../../tests/support/storage/libraries";

/**
 * The title and kind override those of the spread skills. Both matter below: the title becomes
 * part of the name under which the agent loads the skill, and the kind matches the binding.
 */
const PLOT_SKILLS = { ...STYLE_SKILLS, title: "剧情", skillKind: "plot" } as const;
/**
 * Turns the whole body into JSON, so a check finds its text wherever it stands in the request.
 * Quotes and line breaks are escaped there, so the texts looked for should contain neither.
 */
const lastRequest = (app: AgentApp) => JSON.stringify(app.server.requests.at(-1)?.body);

test.each(["short", "script", "long"] as const)(
  "the writing context of a %s work reaches the model after a restart",
  async (work) => {
    const app = await startAgentApp({ work });
    const { projectId } = app.open;
    const rule = "全文不用感叹号";
    // A long work keeps its rule in a text guarded by a revision, which has to be loaded before
    // saving. The other two kinds save theirs by work type, without a revision.
    if (work === "long") {
      const { revision } = doneValue(await app.state.loadWorkspaceLongStructure(projectId));
      doneValue(await app.state.saveWorkspaceLongAgentsMd(projectId, revision, rule));
    } else {
      doneValue(await app.state.saveWorkspaceWritingContext(projectId, work, rule));
      const loaded = doneValue(await app.state.loadWorkspaceWritingContext(projectId, work));
      expect(loaded.content).toBe(rule);
    }

    // No run takes place before the restart, so the rule can reach the request only from what was
    // stored.
    const restarted = await app.restart();
    // The script makes no tool call; the run is there just to send a request that can be searched.
    await runScript(restarted, "auto", function* () {});
    expect(lastRequest(restarted)).toContain(rule);
  },
);

test.each(["short", "script", "long"] as const)(
  "the agent of a %s work knows what a bound skill is for, loads it, and finds a bound material",
  async (work) => {
    const app = await startAgentApp({ work });
    const { projectId } = app.open;
    doneValue(await app.state.createCatalogLibrary({ ...PLOT_SKILLS, libraryType: work }));
    doneValue(await app.state.createCatalogLibrary({ ...MIXED_MATERIALS, libraryType: work }));
    // Read after both libraries are created, because the new ones are picked as the last of each
    // list.
    const { skills, materials } = required(app.state.catalogLibraries);
    const skill = { domain: "skill", libraryId: required(skills.at(-1)).id } as const;
    const material = { domain: "material", libraryId: required(materials.at(-1)).id } as const;
    // The skill's text has a description in its head and the advice in its body. The two are
    // checked apart: the description must be known from the outset, the body only once the skill
    // is loaded.
    for (const [library, title, stageId, text] of [
      [skill, "白描", "outline", "---\nname: 白描\ndescription: 写景时用\n---\n少用形容词。"],
      [material, "雨巷", "other", "青石板上有苔。"],
    ] as const) {
      doneValue(await app.state.openLibrary({ ...library, entryId: null }));
      // Comes before the text is typed, since the edit goes into the entry that is open.
      doneValue(await app.state.manageLibrary({ kind: "create-entry", title, stageId }));
      app.state.updateLibraryDocument(text);
    }
    doneValue(await app.state.closeLibrary());
    doneValue(await app.state.loadAgentResourceState(projectId));
    // Saving the bindings requires the revision they were loaded with, so the resource state has
    // to be loaded first.
    const expectedRevision = required(app.state.agentResourceState.bindings).revision;
    const bindings = [
      { ...skill, kind: "plot" },
      { ...material, kind: "other" },
    ] as const;
    doneValue(await app.state.saveAgentResourceBindings({ projectId, expectedRevision, bindings }));

    // Each yield is a tool call of the model and evaluates to the tool's result. The first check
    // stands before any yield, so it looks at the request that opens the run.
    await runScript(app, "auto", function* () {
      expect(lastRequest(app)).toContain("使用说明：写景时用");
      expect(yield ["load_skill", { name: "/剧情 · 白描" }]).toContain("少用形容词。");
      // The words searched for stand only in the text of the material, while the check expects its
      // title. The search must therefore look into the text and name the entry it found.
      const search = { mode: "search", query: "青石板" };
      expect(yield ["query_linked_material_entries", search]).toContain("雨巷");
    });
  },
);

test("the library agents' settings survive a restart, and the prompt reaches the model", async () => {
  const { app } = await startLibraryApp();
  doneValue(await app.state.loadLibrarySettings());
  doneValue(await app.state.loadLibraryManagerSettings());
  // Each agent gets a prompt that names its own domain, so the request below also shows which
  // agent answered: 只收录material。 can come from the material agent alone.
  const agents = required(app.state.librarySettings).agents.map((agent) => ({
    ...agent,
    systemPrompt: `只收录${agent.domain}。`,
  }));
  const managers = {
    ...required(app.state.libraryManagerSettings),
    skill: { description: "从不调用", enabled: false },
  };
  doneValue(await app.state.saveLibrarySettings({ agents }));
  doneValue(await app.state.saveLibraryManagerSettings(managers));

  // Set before the prompt is sent, so that the run finds an answer waiting.
  app.server.reply({ text: "好。" });
  await app.state.sendLibraryPrompt("整理一下", { approvalMode: "auto" });
  expect(lastRequest(app)).toContain("只收录material。");

  const restarted = await app.restart();
  doneValue(await restarted.state.loadLibrarySettings());
  doneValue(await restarted.state.loadLibraryManagerSettings());
  expect(restarted.state.librarySettings).toEqual({ agents });
  expect(restarted.state.libraryManagerSettings).toEqual(managers);
});

test("a new novel starts from the saved defaults, and an older one can take its world over", async () => {
  const app = await startAgentApp({ work: "long" });
  const older = app.open.projectId;
  const { long } = app.state.preferences.workspaceCreationDefaults;
  // Builds on the defaults read at the beginning and replaces only the worldbuilding, so a second
  // call doesn't add to the first.
  const saveCategory = (title: string) =>
    app.state.saveWorkspaceCreationDefaults({
      workspaceType: "long",
      defaults: { ...long, worldbuilding: [{ key: "tides", title, format: "text" }] },
    });
  await saveCategory("潮汐历");
  // A blank title is refused, and the refusal must leave the stored defaults alone: the novel
  // created after the restart still has 潮汐历.
  await expect(saveCategory(" ")).rejects.toThrow("默认结构无效");

  const restarted = await app.restart();
  // Looks the work up anew on each call, so the same helper shows the older novel before and after
  // it takes over the world.
  const outlineOf = (id: string) =>
    JSON.stringify(restarted.state.workspaceTrees.find(({ projectId }) => projectId === id));
  doneValue(await restarted.state.createWorkspace({ workspaceType: "long", title: "海" }));
  // The new novel is open once it has been created, so the id of the open work is now its id and
  // no longer the older one's.
  const newer = restarted.open.projectId;
  expect(outlineOf(newer)).toContain("潮汐历");
  expect(outlineOf(older)).not.toContain("潮汐历");

  const { revision } = doneValue(await restarted.state.loadWorkspaceLongStructure(older));
  // The older novel is the one changed, and its own revision guards the change; the newer one only
  // serves as the source.
  doneValue(await restarted.state.syncWorkspaceLongWorldbuilding(older, revision, newer));
  expect(outlineOf(older)).toContain("潮汐历");
});
