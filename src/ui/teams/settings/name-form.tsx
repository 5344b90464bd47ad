/*
 * A form that renames a given team or, without one, creates a team with a name and a workspace
 * type. Both entries are local state until the button turns them into a single command for commit.
 * The promise from commit decides what follows: true calls onDone, and false leaves the form and
 * its text in place for another try.
 */
import { useState } from "react";
import { View } from "react-native";
import { WORKSPACE_TYPES, type WorkspaceType } from "@/domain/core/workspace-records";
import { AGENT_TEAM_PROFILE_NAME_MAX_LENGTH, type AgentTeamProfile } from "@/domain/teams/profile";
import { currentState } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { teamTypeLabels } from "./card";
import { checkedLabel, TeamHeading } from "./heading";
import { useTeamStyles } from "./styles";
import type { CommitTeamChange } from "./use-team-commands";

interface TeamNameFormProps {
  /** The team to rename; without one, the form creates a team. */
  readonly team: AgentTeamProfile | undefined;
  /**
   * Makes the name read-only and the other controls busy while a command runs.
   */
  readonly pending: boolean;
  readonly commit: CommitTeamChange;
  readonly onDone: () => void;
}

export function TeamNameForm({ team, pending, commit, onDone }: TeamNameFormProps) {
  const styles = useTeamStyles();
  // Read once on mount. To show another team, the parent has to remount the form, or the old name
  // stays in the field.
  const [name, setName] = useState(team?.name ?? "");
  // Used just for creating; the rename command carries no type, so an existing team keeps its own.
  const [workspaceType, setWorkspaceType] = useState<WorkspaceType>("short");

  async function submit(): Promise<void> {
    // The name is sent as typed, since trim serves only to disable the button for blank text. A
    // new team's id is requested at each attempt, not when the form opens.
    const isStored = await commit(
      team
        ? { type: "rename", teamId: team.id, name }
        : { type: "create", id: currentState().createAgentTeamId(), name, workspaceType },
    );
    if (isStored) onDone();
  }

  return (
    <View style={styles.section}>
      <TeamHeading title="团队名称" />
      <FormTextInput
        aria-label="团队名称"
        placeholder="例如：故事审稿团队"
        value={name}
        maxLength={AGENT_TEAM_PROFILE_NAME_MAX_LENGTH}
        editable={!pending}
        onChangeText={setName}
      />
      {!team && (
        <>
          <TeamHeading title="创作类型" />
          <SegmentedControl
            role="group"
            options={WORKSPACE_TYPES.map((value) => ({
              value,
              label: checkedLabel(teamTypeLabels[value], value === workspaceType),
            }))}
            value={workspaceType}
            busy={pending}
            onChange={setWorkspaceType}
          />
        </>
      )}
      <AppButton
        label={team ? "保存名称" : "创建团队"}
        loading={pending}
        disabled={name.trim() === ""}
        onPress={() => void submit()}
      />
    </View>
  );
}
