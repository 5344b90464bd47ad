/*
 * Bundles the repository, the file picker and the runner of the short analysis for its callers.
 * The first two are handed on as they came, while `analyze` stands in front of the runner. A
 * request that fails a schema or the budget rejects there, and the runner is not started.
 */
import type { ShortAnalysisRunner } from "@/agent/analysis/runner";
import { assertAnalysisBudget } from "@/domain/analysis/budget";
import { analysisProfileSchema, analysisSourceSchema } from "@/domain/analysis/records";
import { parse } from "@/domain/core/schema";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import type { FileAnalysisRepository } from "@/storage/analysis/repository";
import type { AnalysisFiles } from "./files";

export interface ShortAnalysisService {
  readonly repository: FileAnalysisRepository;
  readonly files: AnalysisFiles;
  /** Checks the request, and its size, before the model is called. */
  readonly analyze: ShortAnalysisRunner["run"];
}

export function createShortAnalysisService(
  repository: FileAnalysisRepository,
  files: AnalysisFiles,
  runner: ShortAnalysisRunner,
): ShortAnalysisService {
  return {
    repository,
    files,
    async analyze(request, signal, onProgress) {
      const profile = parse(analysisProfileSchema, request.profile);
      const sources = request.sources.map((source) => parse(analysisSourceSchema, source));
      assertAnalysisBudget(sources, profile, resolveModelCapabilities(request.model));
      // The parsed profile and sources replace the raw ones, so the runner gets the very values
      // whose budget was checked.
      return runner.run({ ...request, profile, sources }, signal, onProgress);
    },
  };
}
