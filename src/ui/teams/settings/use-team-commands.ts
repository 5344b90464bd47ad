/*
 * Runs team changes, installs and exports through the store and reports their outcomes in toasts.
 * Each command reads the store when it is called, so the hook needs no subscription to it. The
 * local state holds just the id of the team being switched.
 */
import { useState } from "react";
import { failureMessage } from "@/application/outcome";
import type { AgentTeamChange } from "@/domain/teams/catalog-changes";
import { currentState } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

/** Resolves to whether the change was stored. */
export type CommitTeamChange = (change: AgentTeamChange) => Promise<boolean>;

export interface TeamCommands {
  /** The team whose switch is being saved. */
  readonly savingTeamId: string | null;
  readonly commit: CommitTeamChange;
  readonly install: () => Promise<void>;
  readonly exportTeam: (teamId: string) => Promise<boolean>;
}

/** The store's team operations, each with its toast. */
export function useTeamCommands(): TeamCommands {
  const { showError, showSuccess } = useAppToast();
  const [savingTeamId, setSavingTeamId] = useState<string | null>(null);
  return {
    savingTeamId,

    async commit(change) {
      // Other kinds of change leave the id as it is. It is cleared as soon as the outcome is in,
      // before the toast.
      if (change.type === "enable") setSavingTeamId(change.teamId);
      const outcome = await currentState().changeAgentTeam(change);
      if (change.type === "enable") setSavingTeamId(null);
      if (outcome.status === "done") showSuccess(successText(change));
      else showError(failureMessage(outcome, "保存失败，请重试。"));
      return outcome.status === "done";
    },

    /** The app's own toast shows a failure. */
    async install() {
      const outcome = await currentState().importAgentTeamPackage();
      // An outcome can be done without anything having been imported, so the value is checked as
      // well before success is announced.
      if (outcome.status === "done" && outcome.value === "imported") {
        showSuccess("团队已安装，请按作品类型启用。");
      }
    },

    async exportTeam(teamId) {
      const outcome = await currentState().exportAgentTeamPackage(teamId);
      // Success brings no toast here; the caller learns of it from the returned true.
      if (outcome.status !== "done") showError(failureMessage(outcome, "导出失败，请重试。"));
      return outcome.status === "done";
    },
  };
}

function successText(change: AgentTeamChange): string {
  // Past this line the type is narrowed to the switch change, the one whose `enabled` is read.
  if (change.type !== "enable") return "智能体团队已保存。";
  return change.enabled ? "团队已启用。" : "团队已停用。";
}
