import { emptyAnalysisData } from "@/domain/analysis/defaults";
import type { AnalysisData } from "@/domain/analysis/records";
import type { AppError } from "@/domain/core/app-error";

/** The progress of one preset within a run. */
export interface AnalysisTask {
  readonly profileId: string;
  readonly status: "waiting" | "running" | "complete" | "failed" | "cancelled";
  readonly message: string;
}

export interface ShortAnalysisState {
  readonly shortAnalysisData: AnalysisData;
  /** Until the file has been read nothing is written, so a damaged one is never overwritten. */
  readonly shortAnalysisLoaded: boolean;
  readonly shortAnalysisError: AppError | null;
  /** Of the current run, or the last. */
  readonly shortAnalysisTasks: readonly AnalysisTask[];
}

export const EMPTY_SHORT_ANALYSIS_STATE: ShortAnalysisState = {
  shortAnalysisData: emptyAnalysisData(),
  shortAnalysisLoaded: false,
  shortAnalysisError: null,
  shortAnalysisTasks: [],
};

export function isAnalysisRunning({ shortAnalysisTasks }: ShortAnalysisState): boolean {
  return shortAnalysisTasks.some(({ status }) => status === "waiting" || status === "running");
}
