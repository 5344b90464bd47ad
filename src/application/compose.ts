import type { Platform } from "@/platform/platform";
import { DeviceFileTreeBackend } from "@/storage/files/backend/device-file-tree-backend";
import { newTokens } from "@/storage/files/operation-ids";
import { CompositeWorkspaceRepository } from "@/storage/workspace/composite-workspace";
import { LegacyWorkspaceImportMarker } from "@/storage/workspace/legacy/import";
import { FileWorkspaceRepository } from "@/storage/workspace/legacy/workspace";
import { ProjectWorkspaceRepository } from "@/storage/workspace/project-workspace";
import { UnsavedPreferencesJournal } from "@/storage/workspace/unsaved-preferences-journal";
import { UnsavedTextJournal } from "@/storage/workspace/unsaved-text-journal";
import { saveWhileAway } from "./saving/save-while-away";
import { QuillmereService } from "./service";
import { createStartupDiagnostics } from "./startup-diagnostics";
import { type AppStore, createAppStore } from "./store";

const TIDYING_PAUSE_MS = 100;

/** Builds the whole app over one device; the only place where its parts are joined. */
export function composeApp(platform: Platform): AppStore {
  const { clock, random, notes, clipboard, configuration, lifecycle } = platform;
  const now = () => new Date(clock.now()).toISOString();
  const markStartup = createStartupDiagnostics(configuration, clock);

  const backend = new DeviceFileTreeBackend(platform.files);
  const projects = new ProjectWorkspaceRepository({
    backend,
    clock,
    random,
    scheduleIdleWork: (step) => setTimeout(step, TIDYING_PAUSE_MS),
    markStartup,
  });
  const workspace = new CompositeWorkspaceRepository({
    backend,
    projects,
    legacy: new FileWorkspaceRepository({ backend, clock, random }),
    importMarker: new LegacyWorkspaceImportMarker(backend),
    now,
  });
  const service = new QuillmereService({
    claimWorkspace: () => platform.claimWorkspace(),
    workspace,
    textJournal: new UnsavedTextJournal({ notes, backend }),
    preferencesJournal: new UnsavedPreferencesJournal(notes),
    createToken: newTokens(clock, random),
    now,
  });

  const store = createAppStore({ service, clipboard, markStartup, createId: random.uuid, now });
  saveWhileAway(store, lifecycle);
  return store;
}
