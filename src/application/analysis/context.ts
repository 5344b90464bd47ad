import type { WorkspaceGate } from "@/application/gate";
import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import type { AnalysisData, AnalysisRecord } from "@/domain/analysis/records";

export interface AnalysisContext {
  readonly store: StoreAccess;
  readonly gate: WorkspaceGate;
  readonly service: Pick<QuillmereService, "shortAnalysis">;
  createId(): string;
  now(): string;
}

/** Validates and writes the changed data, and only then shows it. */
export async function commit(
  { store, service }: AnalysisContext,
  changes: Partial<AnalysisData>,
): Promise<void> {
  const data = { ...store.get().shortAnalysisData, ...changes };
  store.set({ shortAnalysisData: await service.shortAnalysis.repository.save(data) });
}

/**
 * Shows the results before writing them, for what has happened even if the write fails: a model has
 * delivered, or a library has the entry. The next successful write stores it.
 */
export function showAndCommit(
  context: AnalysisContext,
  results: readonly AnalysisRecord[],
): Promise<void> {
  const { store } = context;
  store.set({ shortAnalysisData: { ...store.get().shortAnalysisData, results } });
  return commit(context, { results });
}
