import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { required } from "../required";
import { MIXED_MATERIALS } from "../storage/libraries";
import { startOnCopy } from "../walk/inspection";
import { type AgentApp, type AgentAppOptions, startAgentApp, toolCall } from "./agent";
import { doneValue } from "./outcome";

/** The whole app with the material library "素材" open at its entry "雨夜", which reads "旧文". */
export async function startLibraryApp(options?: AgentAppOptions) {
  const app = await startAgentApp(options);
  doneValue(await app.state.createCatalogLibrary(MIXED_MATERIALS));
  const libraryId = required(app.state.catalogLibraries?.materials[0]).id;
  const overview = { domain: "material", libraryId, entryId: null } as const;
  doneValue(await app.state.openLibrary(overview));
  doneValue(
    await app.state.manageLibrary({ kind: "create-entry", title: "雨夜", stageId: "other" }),
  );
  app.state.updateLibraryDocument("旧文");
  doneValue(await app.state.flushLibrary());
  return { app, overview, entry: openLibraryOf(app).document.selection };
}

export function openLibraryOf(app: AgentApp) {
  return required(app.state.libraryWorkspace);
}

/** What the next start would find after a kill at this moment. */
export async function storedLibrary(app: AgentApp, selection: LibrarySelection) {
  return (await startOnCopy(app.disk)).libraryManagement.load(selection);
}

/** The two replies with which a model reads the entry "雨夜" and adds to it. */
export function appendToEntry(body: string) {
  return [
    toolCall("read_material_entry", { name: "雨夜" }),
    toolCall("edit_material_entry", { name: "雨夜", mode: "append", body }),
  ] as const;
}
