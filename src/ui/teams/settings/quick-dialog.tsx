/*
 * A dialog that creates a team, or offers to rename, export or delete an existing one. It moves
 * through steps: with a team it starts at the list of actions, and without one at the name form.
 * Creating, renaming and deleting go through commit and exporting through onExport; each closes
 * the dialog once its promise gives true. Until then the parent's pending flag holds back both the
 * controls and the ways to dismiss it.
 */
import { useState } from "react";
import { Text } from "react-native";
import type { AgentTeamProfile } from "@/domain/teams/profile";
import { AppButton } from "@/ui/kit/controls/app-button";
import { Divider } from "@/ui/kit/controls/divider";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { DialogCard } from "@/ui/kit/modals/dialog-card";
import { TeamNameForm } from "./name-form";
import { useTeamStyles } from "./styles";
import type { CommitTeamChange } from "./use-team-commands";

interface TeamQuickDialogProps {
  /** Absent for a new team. */
  readonly team?: AgentTeamProfile;
  /**
   * False for the last team. It is checked at the first delete button and again at the
   * confirmation, as the number of teams may change in between.
   */
  readonly canDelete: boolean;
  readonly pending: boolean;
  readonly commit: CommitTeamChange;
  readonly onExport: (teamId: string) => Promise<boolean>;
  readonly onClose: () => void;
}

/**
 * The way leads from "actions" to "name" or "delete" and not back; cancelling closes the whole
 * dialog.
 */
type Step = "actions" | "name" | "delete";

/** Creates a team, or renames, exports or deletes one. It stays open after a failure. */
export function TeamQuickDialog({
  team,
  canDelete,
  pending,
  commit,
  onExport,
  onClose,
}: TeamQuickDialogProps) {
  const styles = useTeamStyles();
  // Fixed on mount, so a different team needs a new key to start at its actions again.
  const [step, setStep] = useState<Step>(team ? "actions" : "name");
  // Every dismissal comes through here, including the card's own onClose, which gets no busy flag.
  // A dialog closed halfway couldn't stay open for a failed operation.
  const requestClose = () => {
    if (!pending) onClose();
  };
  // Takes a promise that is already running. A false result leaves the current step on show, so
  // the author can try again.
  const closeAfter = async (operation: Promise<boolean>) => {
    if (await operation) onClose();
  };
  return (
    <DialogCard
      title={titleOf(step, team)}
      closeLabel="关闭团队操作"
      animation="none"
      onClose={requestClose}
      titleAction={
        <IconButton
          icon="close"
          accessibilityLabel="关闭团队弹窗"
          busy={pending}
          onPress={requestClose}
        />
      }
      actions={<AppButton label="取消" tone="secondary" busy={pending} onPress={requestClose} />}
    >
      {step === "name" && (
        <TeamNameForm team={team} pending={pending} commit={commit} onDone={onClose} />
      )}
      {step === "actions" && team && (
        <>
          <AppButton
            label="重命名"
            icon="edit"
            tone="ghost"
            busy={pending}
            onPress={() => setStep("name")}
          />
          <AppButton
            label="导出团队包"
            icon="download"
            tone="ghost"
            busy={pending}
            onPress={() => void closeAfter(onExport(team.id))}
          />
          <Divider />
          <AppButton
            label="删除团队"
            icon="trash"
            tone="danger"
            busy={pending}
            disabled={!canDelete}
            onPress={() => setStep("delete")}
          />
          {!canDelete && <Text style={styles.text}>至少保留一支团队。</Text>}
        </>
      )}
      {step === "delete" && team && (
        <>
          <Text style={styles.text}>{`将删除“${team.name}”及其成员配置，此操作无法撤销。`}</Text>
          <AppButton
            label="确认删除团队"
            tone="danger"
            loading={pending}
            disabled={!canDelete}
            onPress={() => void closeAfter(commit({ type: "delete", teamId: team.id }))}
          />
        </>
      )}
    </DialogCard>
  );
}

function titleOf(step: Step, team: AgentTeamProfile | undefined): string {
  // Without a team the step stays at "name", since the buttons that change it need a team to be
  // shown.
  if (!team) return "新建团队";
  return { actions: team.name, name: "重命名团队", delete: "删除智能体团队？" }[step];
}
