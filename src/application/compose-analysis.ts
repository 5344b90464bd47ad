/*
 * Joins the stored analysis data, the platform's files and a model runner into the short analysis
 * service.
 */
import { createShortAnalysisRunner } from "@/agent/analysis/runner";
import type { Platform } from "@/platform/platform";
import { analysisFiles } from "@/services/analysis/files";
import { createShortAnalysisService, type ShortAnalysisService } from "@/services/analysis/service";
import { FileAnalysisRepository } from "@/storage/analysis/repository";
import type { ModelAccess } from "./compose-models";
import type { AppStorage } from "./compose-storage";

export function composeAnalysis(
  platform: Platform,
  { files }: AppStorage,
  { keys, modelUsage: usage }: ModelAccess,
): ShortAnalysisService {
  // The runner takes the shared ledger from `ModelAccess`; a second ledger would write the same
  // file without a common lock.
  return createShortAnalysisService(
    new FileAnalysisRepository(files),
    analysisFiles(platform),
    createShortAnalysisRunner({ keys, platform, usage }),
  );
}
