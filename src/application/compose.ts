import type { Platform } from "@/platform/platform";
import { UnsavedPreferencesJournal } from "@/storage/workspace/unsaved-preferences-journal";
import { UnsentPromptsJournal } from "@/storage/workspace/unsent-prompts-journal";
import { composeAgent } from "./compose-agent";
import { composeAnalysis } from "./compose-analysis";
import { composeCommunity } from "./compose-community";
import { composeLibraries } from "./compose-libraries";
import { composeModels } from "./compose-models";
import { composeOfficial } from "./compose-official";
import { composeRecords } from "./compose-records";
import { type AppStorage, composeStorage } from "./compose-storage";
import { composeSync } from "./compose-sync";
import { composeWebSearch } from "./compose-web-search";
import { saveWhileAway } from "./saving/save-while-away";
import type { QuillmereService } from "./service";
import { createStartupDiagnostics } from "./startup/diagnostics";
import { type AppStore, createAppStore } from "./store";
import { WorkspaceService } from "./workspace/service";

const IDLE_WORK_DELAY_MS = 100;

/** Builds the whole app on one device. Objects are wired together only in the compose files. */
export function composeApp(platform: Platform): AppStore {
  const { clock, random, clipboard, configuration, lifecycle } = platform;
  const markStartup = createStartupDiagnostics(configuration, clock);
  const storage = composeStorage(platform, {
    scheduleIdleWork: (step, delayMs = IDLE_WORK_DELAY_MS) => setTimeout(step, delayMs),
    markStartup,
  });
  const store = createAppStore({
    service: createDefaultAppService(platform, storage),
    clipboard,
    markStartup,
    createId: random.uuid,
    now: storage.files.now,
  });
  saveWhileAway(store, lifecycle);
  return store;
}

export function createDefaultAppService(platform: Platform, storage: AppStorage): QuillmereService {
  const { files, workspace: repository, root, projects, documents, changes, createToken } = storage;
  const { textJournal } = storage;
  const preferencesJournal = new UnsavedPreferencesJournal(platform.notes);
  const workspace = new WorkspaceService({
    claimWorkspace: () => platform.claimWorkspace(),
    repository,
    root,
    documents,
    changes,
    textJournal,
    preferencesJournal,
    createToken,
    now: files.now,
  });
  const { keys, models, modelUsage } = composeModels(platform, storage);
  const { webSearch, webSearchPort } = composeWebSearch(platform, storage, keys);
  return {
    workspace,
    projects,
    documents,
    changes,
    root,
    preferences: repository,
    syncBlock: storage.syncBlock,
    textJournal,
    preferencesJournal,
    promptsJournal: new UnsentPromptsJournal(platform.notes),
    models,
    modelUsage,
    records: composeRecords(storage),
    webSearch,
    shortAnalysis: composeAnalysis(platform, storage, { keys, modelUsage }),
    createDeviceSync: (withSyncWrite) => composeSync(platform, storage, keys, withSyncWrite),
    ...composeOfficial(platform, storage, keys),
    ...composeCommunity(platform, storage),
    ...composeLibraries(platform, storage, { keys, modelUsage }, webSearchPort),
    ...composeAgent(platform, storage, { keys, modelUsage }, webSearchPort),
  };
}
