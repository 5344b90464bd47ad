/*
 * Checks that a reload brings in what is on disk without losing text typed while it runs. Each
 * test changes storage through the service, behind the store's back, and then runs a reload
 * against the same store. Typing happens between starting the reload and awaiting it.
 */
import { afterEach, beforeEach, expect, test, vi } from "vitest";
import { createDefaultAppService } from "@/application/compose";
import { createWorkspacePersistenceCoordinator } from "@/application/saving/workspace-persistence";
import { createAppStore } from "@/application/store";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { memoryPlatform } from "@/platform/memory/platform";
import { appStorageOn } from "../../../tests/support/storage/workspace";
import { createWorkspaceReload, type WorkspaceReload } from "./reload";

// Holds delayed saves back until a test moves the clock itself.
beforeEach(() => void vi.useFakeTimers());
afterEach(() => void vi.useRealTimers());

type Reload = (reload: WorkspaceReload, projectId: string) => Promise<void>;
/**
 * Each row gives the name for the test title, the type of work to open and the reload to run, so
 * both ways of reloading must meet the same expectations.
 */
const RELOADS: [string, WorkspaceType, Reload][] = [
  ["the workspace", "short", (reload) => reload.refreshWorkspace()],
  ["one novel", "long", (reload, projectId) => reload.refreshLongProject(projectId)],
];

test.each(RELOADS)("a reload of %s keeps text typed meanwhile", async (_, type, run) => {
  const { app, service, reload, open } = await openWork(type);
  await service.changes.renameProject(open.projectId, type, "新名");
  // Not awaited yet, so the next line types while the read is under way.
  const reloading = run(reload, open.projectId);
  app.getState().updateDocument("他推开门。");
  await reloading;
  expect(app.getState()).toMatchObject({
    document: "他推开门。",
    saveState: "unsaved",
    workspaceTrees: [{ label: "新名" }],
  });
  // Lets the delayed save run; only then can storage hold the typed text.
  await vi.advanceTimersByTimeAsync(500);
  expect((await service.documents.read(open)).content).toBe("他推开门。");
});

test.each(RELOADS)("a reload of %s shows another writer's text", async (_, type, run) => {
  const { app, service, reload, open } = await openWork(type);
  // The store doesn't learn of this write and still counts its own text as saved, so the reload
  // may replace it.
  await service.documents.save(open, "别处写的。");
  await run(reload, open.projectId);
  expect(app.getState()).toMatchObject({ document: "别处写的。", saveState: "saved" });
});

test("a reload that opens another document first saves text typed meanwhile", async () => {
  const { app, service, reload, open } = await openWork("short");
  // Storage now opens the script, while the store still shows the short work.
  await service.workspace.createWorkspace({ workspaceType: "script", title: "第二部" });
  const reloading = reload.refreshWorkspace();
  app.getState().updateDocument("他推开门。");
  await reloading;
  expect(app.getState().activeDocument?.workspaceType).toBe("script");
  // Read without moving the clock: the reload itself must have saved the text before leaving.
  expect((await service.documents.read(open)).content).toBe("他推开门。");
});

/** A reload that runs outside the gate, so that the author can type during it. */
async function openWork(workspaceType: WorkspaceType) {
  const device = memoryPlatform();
  const storage = appStorageOn(device);
  const service = createDefaultAppService(device, storage);
  const app = createAppStore({
    service,
    clipboard: device.clipboard,
    markStartup: () => {},
    createId: device.random.uuid,
    now: storage.files.now,
  });
  await app.getState().initialize();
  await app.getState().createWorkspace({ workspaceType, title: "雨夜" });
  const open = app.getState().activeDocument;
  if (!open) throw new Error("No document is open.");
  // The reload under test gets its own persistence coordinator but shares the app's store, so its
  // results show in `app.getState()`.
  const store = { get: app.getState, set: app.setState };
  const persistence = createWorkspacePersistenceCoordinator(store, service);
  return { app, service, open, reload: createWorkspaceReload({ store, service, persistence }) };
}
