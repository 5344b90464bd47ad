/*
 * Shows the members of one team and switches between three views: the list, a wizard that drafts a
 * member from a skill, and the form for one member. The view is local state, while the team itself
 * stays with the owner: each change builds a whole new profile from the `team` prop and passes it
 * to `save`. A new member, blank or drafted by the wizard, lives just in the view state until its
 * form is saved, and `withMember` then puts it into the team. Cancelling the form therefore leaves
 * the team as it was.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { SubagentAuthoringDraft } from "@/domain/teams/authoring";
import {
  LONG_AGENT_SUBAGENT_MAX_COUNT,
  SHORT_AGENT_SUBAGENT_MAX_COUNT,
  type SubagentDefinition,
} from "@/domain/teams/members";
import {
  type AgentTeamProfile,
  teamMembers,
  withParallelSubagents,
  withTeamMembers,
} from "@/domain/teams/profile";
import { currentState } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { AgentTeamAuthoringWizard } from "./authoring-wizard";
import { TeamHeading } from "./heading";
import { TeamMemberCard } from "./member/card";
import { TeamMemberEditor } from "./member/editor";
import { TeamParallelSwitch } from "./parallel-switch";
import { useTeamStyles } from "./styles";

interface TeamProps {
  readonly team: AgentTeamProfile;
  readonly disabled: boolean;
  /** Resolves to whether the team was stored. */
  readonly save: (team: AgentTeamProfile) => Promise<boolean>;
}

interface AgentTeamEditorProps extends TeamProps {
  /** The list is back, or a member or the wizard has replaced what was shown. */
  readonly onViewChange: (view: "list" | "form") => void;
}

/**
 * The member is held as it was when opened, so a later change of `team` does not reach the open
 * form.
 */
type EditorView =
  | { readonly kind: "list" | "wizard" }
  | { readonly kind: "member"; readonly member: SubagentDefinition };

const LIST: EditorView = { kind: "list" };
/**
 * From the wizard's output mode to the agent mode of the new member: a "handoff" draft opens as
 * "pure-read", a "write" draft as "standard".
 */
const AGENT_MODES = { write: "standard", handoff: "pure-read" } as const;
const EMPTY_DRAFT: SubagentAuthoringDraft = { name: "", description: "", systemPrompt: "" };

/** The members of one team. Every change is saved at once. */
export function AgentTeamEditor({ onViewChange, ...props }: AgentTeamEditorProps) {
  const [view, setView] = useState<EditorView>(LIST);
  // View changes go through here so that the owner hears of each one. It knows just two states, so
  // the wizard and the member form both count as "form".
  const show = (next: EditorView) => {
    setView(next);
    onViewChange(next.kind === "list" ? "list" : "form");
  };
  const showList = () => show(LIST);
  const openMember = (member: SubagentDefinition) => show({ kind: "member", member });
  switch (view.kind) {
    case "wizard":
      return (
        <AgentTeamAuthoringWizard
          team={props.team}
          onDraft={(draft, outputMode) => openMember(newMember(draft, AGENT_MODES[outputMode]))}
          onClose={showList}
        />
      );
    case "member":
      // The form copies its member into state once. Keying it by id gives another member a fresh
      // form instead of the previous one's draft.
      return <OpenMember {...props} key={view.member.id} member={view.member} onClose={showList} />;
    case "list":
      return (
        <MemberList
          {...props}
          onOpenMember={openMember}
          onOpenWizard={() => show({ kind: "wizard" })}
        />
      );
  }
}

interface MemberListProps extends TeamProps {
  readonly onOpenMember: (member: SubagentDefinition) => void;
  readonly onOpenWizard: () => void;
}

function MemberList({ team, disabled, save, onOpenMember, onOpenWizard }: MemberListProps) {
  const styles = useTeamStyles();
  // The value being saved, or null when no such save runs. The switch shows it ahead of the team's
  // own setting. With `true` stored and the switch turned off, `false ?? true` gives `false`, so
  // it shows off at once; `||` would fall back to `true`.
  const [savingParallel, setSavingParallel] = useState<boolean | null>(null);
  const members = teamMembers(team);
  // "long" workspaces have their own cap; any other type gets the short one.
  const limit =
    team.workspaceType === "long" ? LONG_AGENT_SUBAGENT_MAX_COUNT : SHORT_AGENT_SUBAGENT_MAX_COUNT;
  // Shared by both buttons that add a member, so they stop at the same limit. With a limit of 8,
  // the eighth member disables them, and `>=` also covers a team that already holds more.
  const adding = { tone: "secondary", busy: disabled, disabled: members.length >= limit } as const;

  // The outcome of `save` is not needed here: going back to null makes the switch show the team's
  // setting again, which is still the old one if nothing was stored.
  async function saveParallel(parallel: boolean): Promise<void> {
    setSavingParallel(parallel);
    await save(withParallelSubagents(team, parallel));
    setSavingParallel(null);
  }

  return (
    <>
      <TeamParallelSwitch
        value={savingParallel ?? team.settings.parallelSubagents}
        busy={disabled || savingParallel !== null}
        onChange={(parallel) => void saveParallel(parallel)}
      />
      <View style={styles.section}>
        <TeamHeading title={`团队成员 · ${members.length}/${limit}`}>
          <AppButton
            {...adding}
            label="添加成员"
            icon="plus"
            accessibilityLabel="添加子智能体"
            onPress={() => onOpenMember(newMember(EMPTY_DRAFT))}
          />
        </TeamHeading>
        <Text style={styles.text}>
          启用的成员可接受团队委派。点击成员卡片或“编辑成员”可调整职责和模型。
        </Text>
        {members.map((member) => (
          <TeamMemberCard
            key={member.id}
            member={member}
            busy={disabled}
            onOpen={() => onOpenMember(member)}
            onEnable={(enabled) => void save(withMember(team, { ...member, enabled }))}
          />
        ))}
        {members.length === 0 && (
          <View style={[styles.card, styles.cardBody, styles.empty]}>
            <Text role="heading" style={styles.heading}>
              还没有团队成员
            </Text>
            <Text style={styles.text}>添加专长成员，或从技能库生成一个。</Text>
          </View>
        )}
        <AppButton {...adding} label="从技能生成子智能体" icon="sparkles" onPress={onOpenWizard} />
      </View>
    </>
  );
}

interface OpenMemberProps extends TeamProps {
  readonly member: SubagentDefinition;
  readonly onClose: () => void;
}

function OpenMember({ team, disabled, save, member, onClose }: OpenMemberProps) {
  const confirm = useConfirm();
  const members = teamMembers(team);
  const others = members.filter(({ id }) => id !== member.id);
  // Filtering by id drops nothing when the member is not in the team yet. With three members, an
  // existing one leaves two others, while a new one leaves three, equal to the full count. New
  // members get no remove button.
  const isNew = others.length === members.length;

  // Closes only once the team was stored. After a failed save the form stays open with what was
  // typed.
  async function saveAndClose(changed: AgentTeamProfile): Promise<void> {
    if (await save(changed)) onClose();
  }

  // Removal is an ordinary save of the team without this member, so it also closes the form on
  // success. Declining the question leaves the form open and the team untouched.
  async function remove(): Promise<void> {
    const isConfirmed = await confirm({
      title: "移除子智能体？",
      message: `将从团队中移除“${member.name}”的配置。`,
      confirmLabel: "移除",
      destructive: true,
    });
    if (isConfirmed) await saveAndClose(withTeamMembers(team, others));
  }

  return (
    <>
      <TeamMemberEditor
        member={member}
        isNew={isNew}
        disabled={disabled}
        onSave={(edited) => void saveAndClose(withMember(team, edited))}
        onCancel={onClose}
      />
      {!isNew && (
        <AppButton label="移除成员" tone="ghost" busy={disabled} onPress={() => void remove()} />
      )}
    </>
  );
}

/**
 * Each call takes a new id from the store, and that id becomes the form's `key`. So it belongs in
 * an event handler: called during render, it would remount the form and lose the draft.
 */
function newMember(
  draft: SubagentAuthoringDraft,
  agentMode: SubagentDefinition["agentMode"] = "standard",
): SubagentDefinition {
  const id = currentState().createTeamMemberId();
  return { id, ...draft, enabled: true, agentMode, modelMode: "inherit" };
}

/** An edited member keeps its place; a new one comes last. */
function withMember(team: AgentTeamProfile, member: SubagentDefinition): AgentTeamProfile {
  const members = teamMembers(team);
  // `findIndex` gives -1 for a new member, which has to be caught before `with`: there -1 means
  // the last item, so the last member would be overwritten. For ids a, b, c, an edited b has place
  // 1 and the result is a, b, c with b replaced. `with` returns a copy and leaves the team's own
  // array alone.
  const place = members.findIndex(({ id }) => id === member.id);
  return withTeamMembers(team, place < 0 ? [...members, member] : members.with(place, member));
}
