/*
 * The settings form of one library agent, with tabs for its prompt, its skills and its delegation.
 * The first two tabs edit one local draft, which goes to the parent through onSave; the delegation
 * panel keeps its own edits and reports just whether some are unsaved. Both kinds of unsaved work
 * feed the guard that asks before the user leaves. Saving and restoring are the parent's work, and
 * a newly stored profile replaces the draft.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { LIBRARY_AGENT_SYSTEM_PROMPT_MAX_LENGTH } from "@/domain/catalog/agent/limits";
import type { LibraryAgentProfile } from "@/domain/catalog/agent/settings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";
import { useLeaveGuard } from "@/ui/settings/creation-defaults/use-leave-guard";
import { useGoBack } from "@/ui/settings/screen";
import { SettingsCard } from "@/ui/settings/section";
import { LibraryManagerSettingsPanel } from "@/ui/teams/settings/manager-panel";
import { LibraryMethodSkills } from "./method-skills";
import { libraryAgentTitle, sameProfile } from "./rules";
import { useLibrarySettingsStyles } from "./styles";

interface LibraryAgentProfileEditorProps {
  /** The draft starts again whenever this is replaced. */
  readonly stored: LibraryAgentProfile;
  /**
   * Locks the inputs and both buttons, whatever the reason; saving adds the progress sign on the
   * save button.
   */
  readonly busy: boolean;
  readonly saving: boolean;
  /**
   * Gets the whole draft, with the edits of both the prompt and the skills tab, whichever of the
   * two is open. It isn't checked here.
   */
  readonly onSave: (draft: LibraryAgentProfile) => void;
  /**
   * Leaves the draft alone; the form shows the defaults once the parent passes a new stored
   * profile.
   */
  readonly onRestoreDefaults: () => void;
}

/**
 * The order of the tabs on screen, and the source of the type of the tab state.
 */
const TABS = ["prompt", "skills", "delegation"] as const;
const TAB_LABELS = { prompt: "系统提示词", skills: "可用技能", delegation: "作品内委派" };
/**
 * Has no text for delegation, because the heading and the note are left out on that tab.
 */
const TAB_NOTES = {
  prompt: "当前库、活动条目和只读状态等动态信息会在运行时自动补充。",
  skills: "逐条配置方法技能。智能体按名称加载正文；这些方法技能独立于侧栏中的技能库。",
};

export function LibraryAgentProfileEditor({
  stored,
  busy,
  saving,
  onSave,
  onRestoreDefaults,
}: LibraryAgentProfileEditorProps) {
  const styles = useLibrarySettingsStyles();
  const [tab, setTab] = useState<(typeof TABS)[number]>("prompt");
  // Keeps each draft together with the stored profile it was started from, so an outdated draft
  // can be recognised without an effect.
  const [edited, setEdited] = useState({ base: stored, draft: stored });
  // Compares by identity. After typing on profile A, a save that brings in profile B makes base
  // differ from stored, so the form shows B at once, even if B has equal contents.
  const draft = edited.base === stored ? edited.draft : stored;
  // Builds on the draft in view and records the current stored profile as its base, so the first
  // edit after a replacement starts from the new profile. The merge is shallow: a caller that
  // changes readAccess must pass it whole.
  const change = (fields: Partial<LibraryAgentProfile>) =>
    setEdited({ base: stored, draft: { ...draft, ...fields } });
  const { domain } = stored;
  // Compares contents, so typing something and taking it back clears the unsaved mark.
  const isChanged = !sameProfile(draft, stored);
  // Set by the delegation panel, which stays mounted on the other tabs, so this remains current
  // there too. It counts for the leave guard but not for the 未保存 mark, which speaks of the draft
  // alone.
  const [isDelegationChanged, setDelegationChanged] = useState(false);
  const dropForm = useDropForm();
  const isUnsaved = isChanged || isDelegationChanged;
  // The callback uses allowLeave, the very constant this call assigns. That works as long as the
  // guard calls it after the hook has returned, when the user tries to leave.
  const allowLeave = useLeaveGuard(isUnsaved, useGoBack("/settings"), (leave) => {
    dropForm(true, () => allowLeave(leave));
  });

  return (
    <>
      <View style={styles.tabs}>
        <View style={styles.tabChoice}>
          <SegmentedControl
            role="group"
            options={TABS.map((value) => ({ value, label: TAB_LABELS[value] }))}
            value={tab}
            onChange={setTab}
          />
        </View>
        {isChanged && <Text style={styles.unsaved}>未保存</Text>}
      </View>
      <SettingsCard>
        <View style={styles.card}>
          {/* Only hidden, so that what was typed there survives a look at another tab. */}
          <View style={tab !== "delegation" && styles.hidden}>
            <LibraryManagerSettingsPanel domain={domain} onUnsavedChange={setDelegationChanged} />
          </View>
          {tab !== "delegation" && (
            <View>
              <Text role="heading" aria-level={2} style={styles.heading}>
                {TAB_LABELS[tab]}
              </Text>
              <Text style={styles.note}>{TAB_NOTES[tab]}</Text>
            </View>
          )}
          {tab === "prompt" && (
            <>
              <Text style={styles.note}>{`${draft.systemPrompt.length} 字符`}</Text>
              <FormTextInput
                multiline
                aria-label={`${libraryAgentTitle(domain)}系统提示词`}
                maxLength={LIBRARY_AGENT_SYSTEM_PROMPT_MAX_LENGTH}
                editable={!busy}
                value={draft.systemPrompt}
                onChangeText={(systemPrompt) => change({ systemPrompt })}
                style={styles.prompt}
              />
            </>
          )}
          {tab === "skills" && (
            <LibraryMethodSkills
              skills={draft.readAccess.skills}
              disabled={busy}
              onChange={(skills) => change({ readAccess: { skills } })}
            />
          )}
        </View>
      </SettingsCard>
      {tab !== "delegation" && (
        <View style={styles.actions}>
          <AppButton
            label="恢复默认"
            tone="secondary"
            busy={busy}
            style={styles.action}
            onPress={onRestoreDefaults}
          />
          <AppButton
            label={`保存${LIBRARY_WORDS[domain].noun}库配置`}
            busy={busy}
            loading={saving}
            style={styles.action}
            onPress={() => onSave(draft)}
          />
        </View>
      )}
    </>
  );
}
