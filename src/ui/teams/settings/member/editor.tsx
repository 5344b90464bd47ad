/*
 * The form for adding or editing one member. It copies the member into a local draft, which all
 * fields read and change, and nothing leaves the form before the save button is pressed. Saving
 * then turns the draft into its stored form, and ends in a warning, in `onSave`, or in `onCancel`
 * when an existing member would stay the same. Closing the form is left to the owner.
 */
import { useState } from "react";
import { View } from "react-native";
import {
  SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH,
  SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH,
  type SubagentDefinition,
  withSubagentWebSearchMode,
} from "@/domain/teams/members";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useUnsavedText } from "@/ui/kit/modals/unsaved-text";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { TeamEnableToggle } from "@/ui/teams/settings/enable-toggle";
import { TeamHeading } from "@/ui/teams/settings/heading";
import { useTeamStyles } from "@/ui/teams/settings/styles";
import { withDraw } from "./draw-changes";
import { MemberDrawField } from "./draw-field";
import { memberCanSearch } from "./labels";
import { MemberModeField, MemberWebSearchField } from "./mode-fields";
import { MemberModelField } from "./model-field";
import { MemberPromptField } from "./prompt-field";
import { memberDraftChanged, prepareMemberSave, withSavedDraw } from "./saving";

interface TeamMemberEditorProps {
  /** Copied once: another member needs another `key`. */
  readonly member: SubagentDefinition;
  /**
   * Counts as new unless told otherwise. A new member is saved even if nothing was edited, and its
   * form has no unchanged case.
   */
  readonly isNew?: boolean;
  readonly disabled: boolean;
  /** Gets the member in its stored form. */
  readonly onSave: (member: SubagentDefinition) => void;
  /** Also called for a save that would change nothing. */
  readonly onCancel: () => void;
}

export function TeamMemberEditor({
  member,
  isNew = true,
  disabled,
  onSave,
  onCancel,
}: TeamMemberEditorProps) {
  const styles = useTeamStyles();
  const { showWarning } = useAppToast();
  // Used three times: for the member's own model, for the evaluator's model, and to check the
  // draft on saving.
  const models = useAppStore((app) => app.modelSettings.models);
  const [draft, setDraft] = useState(member);
  // Compares by identity, which works because the draft starts out as `member` itself and each
  // change makes a new object. So an edit that was undone by hand still counts as unsaved, and the
  // owner has to pass the same object on each render. For a new member the prompt it arrived with
  // counts as well, since a generated draft would be lost on leaving.
  useUnsavedText(draft !== member || (isNew && member.systemPrompt !== ""));
  // Merges into the latest draft rather than the rendered one, so two changes made before the next
  // render both survive.
  const change = (fields: Partial<SubagentDefinition>) =>
    setDraft((latest) => ({ ...latest, ...fields }));

  function save(): void {
    // A draft that fails the check shows its message and stays open for correction. Otherwise the
    // prepared member is compared with the original, which passes through `withSavedDraw` first:
    // comparing it raw could report a change that comes from the stored form of the draw settings
    // and not from the user.
    const prepared = prepareMemberSave(draft, models);
    if (!prepared.ok) showWarning(prepared.message);
    else if (isNew || memberDraftChanged(withSavedDraw(member), prepared.member)) {
      onSave(prepared.member);
    } else onCancel();
  }

  return (
    <>
      <TeamHeading title={member.name === "" ? "添加成员" : "编辑成员"}>
        <TeamEnableToggle
          label="成员启用状态"
          value={draft.enabled}
          busy={disabled}
          onChange={(enabled) => change({ enabled })}
        />
      </TeamHeading>
      <View style={styles.field}>
        <TeamHeading title="成员名称" />
        <FormTextInput
          aria-label="成员名称"
          placeholder="成员名称"
          value={draft.name}
          maxLength={SHORT_AGENT_SUBAGENT_NAME_MAX_LENGTH}
          editable={!disabled}
          onChangeText={(name) => change({ name })}
        />
      </View>
      <View style={styles.field}>
        <TeamHeading title="何时调用" />
        <FormTextInput
          multiline
          aria-label="调用说明"
          placeholder="说明什么情况下应调用此成员"
          value={draft.description}
          maxLength={SHORT_AGENT_SUBAGENT_DESCRIPTION_MAX_LENGTH}
          editable={!disabled}
          style={styles.descriptionInput}
          onChangeText={(description) => change({ description })}
        />
      </View>
      <MemberPromptField
        value={draft.systemPrompt}
        disabled={disabled}
        onChange={(systemPrompt) => change({ systemPrompt })}
      />
      <MemberModeField
        value={draft.agentMode}
        disabled={disabled}
        onChange={(agentMode) => change({ agentMode })}
      />
      <MemberModelField value={draft} models={models} disabled={disabled} onChange={setDraft} />
      <MemberWebSearchField
        value={draft.webSearchMode ?? "inherit"}
        disabled={disabled}
        unavailable={!memberCanSearch(draft)}
        onChange={(mode) => setDraft(withSubagentWebSearchMode(draft, mode))}
      />
      <MemberDrawField
        agentMode={draft.agentMode}
        draw={draft.draw}
        models={models}
        disabled={disabled}
        onChange={(draw) => setDraft(withDraw(draft, draw))}
      />
      <View style={styles.row}>
        <AppButton
          label="取消"
          tone="secondary"
          accessibilityLabel="取消编辑成员"
          busy={disabled}
          style={styles.half}
          onPress={onCancel}
        />
        <AppButton label="保存成员" busy={disabled} style={styles.half} onPress={save} />
      </View>
    </>
  );
}
