/*
 * Turns the author's changes to the short-story analysis data into guarded writes. A change goes
 * through `mutate`, which wants loaded data, and `attempt`, which refuses when blocked, holds the
 * busy flag and turns whatever is thrown into `shortAnalysisError`; so the steps inside just
 * throw. New data is built from the store's copy, which `commit` then replaces with what the
 * repository returns. The run actions are merged in with the same context, and so share the store
 * and the gate.
 */
import { isBlocked } from "@/application/busy-flags";
import type { CatalogActions } from "@/application/libraries/catalog-actions";
import { failureMessage } from "@/application/outcome";
import type { AgentExecutionCoordinator } from "@/application/runs/execution/coordinator";
import { eligibleLibraries, libraryEntryFor } from "@/domain/analysis/library-entry";
import { assertProfileLimits, assertSourceLimits } from "@/domain/analysis/limits";
import type {
  AnalysisProfile,
  AnalysisRecord,
  AnalysisResult,
  AnalysisSource,
} from "@/domain/analysis/records";
import { QuillmereError, toAppError } from "@/domain/core/app-error";
import type { PickedSource } from "@/services/analysis/files";
import { type AnalysisContext, commit, showAndCommit } from "./context";
import { type AnalysisRunActions, createAnalysisRunActions } from "./run";

/** Each resolves to whether it did its work. A failure sets `shortAnalysisError`; a refusal, nothing. */
export interface ShortAnalysisActions extends AnalysisRunActions {
  load(): Promise<boolean>;
  add(title: string, text: string): Promise<boolean>;
  importFiles(): Promise<boolean>;
  removeSource(sourceId: string): Promise<boolean>;
  saveProfiles(profiles: readonly AnalysisProfile[]): Promise<boolean>;
  editResult(recordId: string, result: AnalysisResult): Promise<boolean>;
  saveResult(recordId: string, libraryId: string): Promise<boolean>;
}

interface ShortAnalysisOptions extends AnalysisContext, Pick<CatalogActions, "createCatalogEntry"> {
  readonly execution: AgentExecutionCoordinator;
}

export function createShortAnalysisActions({
  execution,
  createCatalogEntry,
  ...context
}: ShortAnalysisOptions): ShortAnalysisActions {
  const { store, gate, service, createId, now } = context;
  const data = () => store.get().shortAnalysisData;

  // The check has to come before the gate: `shortAnalysisBusy` is among the flags that block a
  // change, so inside the gate a call would refuse itself. It also keeps two changes from
  // overlapping.
  async function attempt(task: () => Promise<void>): Promise<boolean> {
    if (isBlocked(store.get(), "analysis-change")) return false;
    return gate.whileAnalysisBusy(async () => {
      try {
        await task();
        return true;
      } catch (failure) {
        store.set({ shortAnalysisError: toAppError(failure) });
        return false;
      }
    });
  }

  // `load` goes straight to `attempt` instead, as it is what sets this flag; until then the store
  // holds only the empty defaults.
  async function mutate(change: () => Promise<void>): Promise<boolean> {
    return store.get().shortAnalysisLoaded && attempt(change);
  }

  async function load(): Promise<void> {
    const shortAnalysisData = await service.shortAnalysis.repository.load();
    store.set({ shortAnalysisData, shortAnalysisLoaded: true });
  }

  function addSources(picked: readonly PickedSource[], kind: AnalysisSource["kind"]) {
    const added = picked.map((source) => ({ id: createId(), ...source, kind, importedAt: now() }));
    const sources = [...data().sources, ...added];
    // Checks the stored and the new together: 3 stored and 2 picked count as 5. If it throws, none
    // of the picked are added.
    assertSourceLimits(sources);
    return commit(context, { sources });
  }

  function saveProfiles(profiles: readonly AnalysisProfile[]): Promise<void> {
    assertProfileLimits(profiles);
    return commit(context, { profiles });
  }

  // Guards edits and saves alike: once its library entry exists, a record takes no more changes,
  // and a second save can't create the entry twice.
  function unsavedRecord(recordId: string): AnalysisRecord {
    const record = data().results.find(({ id }) => id === recordId);
    if (record && !record.saved) return record;
    throw new QuillmereError("configuration", "该结果已保存或不存在。");
  }

  function resultsWith(changed: AnalysisRecord): readonly AnalysisRecord[] {
    return data().results.map((record) => (record.id === changed.id ? changed : record));
  }

  async function saveResult(recordId: string, libraryId: string): Promise<void> {
    const record = unsavedRecord(recordId);
    const libraries = eligibleLibraries(store.get().catalogLibraries, record.profile.output);
    if (!libraries.some(({ id }) => id === libraryId)) {
      throw new QuillmereError("configuration", "请选择对应类型的可编辑资料库。");
    }
    // The entry comes first, then the mark. If creating it fails, the record stays unsaved and can
    // be tried again; in the reverse order it could be marked as saved with no entry behind it.
    const outcome = await createCatalogEntry(libraryEntryFor(record, libraryId));
    if (outcome.status !== "done") {
      throw new QuillmereError("storage", failureMessage(outcome, "保存失败，请重试。"));
    }
    await showAndCommit(context, resultsWith({ ...record, saved: true }));
  }

  return {
    ...createAnalysisRunActions(context, execution),
    load: () => attempt(load),
    add: (title, text) => mutate(() => addSources([{ title, text }], "paste")),
    importFiles: () =>
      mutate(async () => addSources(await service.shortAnalysis.files.pick(), "file")),
    removeSource: (sourceId) =>
      mutate(() =>
        commit(context, { sources: data().sources.filter(({ id }) => id !== sourceId) }),
      ),
    saveProfiles: (profiles) => mutate(() => saveProfiles(profiles)),
    editResult: (recordId, result) =>
      mutate(() =>
        commit(context, { results: resultsWith({ ...unsavedRecord(recordId), result }) }),
      ),
    saveResult: (recordId, libraryId) => mutate(() => saveResult(recordId, libraryId)),
  };
}
