/*
 * Display names by work type; the Record type demands one for each.
 */
import type { WorkspaceType } from "@/domain/core/workspace-records";

export const workspaceTypeLabels: Readonly<Record<WorkspaceType, string>> = {
  short: "短篇",
  script: "剧本",
  long: "长篇",
};
