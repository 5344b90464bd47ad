/*
 * Lets the user pick skills, an output mode and a model, then asks the store to draft a team
 * member from them. The choices live in local state, while the libraries, the models and the busy
 * flags come from the app store. A finished draft is handed to `onDraft` and is not saved here.
 * While drafting runs, its progress text is shown and the generate button gives way to a stop
 * button.
 */
import { useEffect, useState } from "react";
import { ScrollView, Text, View } from "react-native";
import { isDraftingTeamMember, isRunActive } from "@/application/busy-flags";
import type { CatalogLibrarySnapshot } from "@/domain/catalog/registrations";
import { isSelectableModel } from "@/domain/models/settings";
import {
  SUBAGENT_AUTHORING_MAX_SKILLS,
  SUBAGENT_AUTHORING_OUTPUT_MODE_LABELS,
  SUBAGENT_AUTHORING_OUTPUT_MODES,
  type SubagentAuthoringDraft,
  type SubagentAuthoringOutputMode,
} from "@/domain/teams/authoring";
import type { AgentTeamProfile } from "@/domain/teams/profile";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { checkedLabel, TeamHeading } from "./heading";
import { useTeamStyles } from "./styles";

interface AgentTeamAuthoringWizardProps {
  readonly team: AgentTeamProfile;
  /**
   * Receives the output mode along with the draft, so the caller need not track the wizard's
   * choice.
   */
  readonly onDraft: (
    draft: SubagentAuthoringDraft,
    outputMode: SubagentAuthoringOutputMode,
  ) => void;
  readonly onClose: () => void;
}

/** Has a model draft a member from chosen skills. Leaving it stops the model. */
export function AgentTeamAuthoringWizard({
  team,
  onDraft,
  onClose,
}: AgentTeamAuthoringWizardProps) {
  const styles = useTeamStyles();
  // The selector returns the stored libraries and the options are built outside it; building them
  // inside would give the store hook a new array each time.
  const options = skillOptions(useAppStore((app) => app.catalogLibraries));
  const { models, defaultModelId } = useAppStore((app) => app.modelSettings);
  const isLocked = useAppStore(isRunActive);
  const isDrafting = useAppStore(isDraftingTeamMember);
  const stop = useAppStore((app) => app.stopAgentTeamAuthoring);
  const [selectedIds, setSelectedIds] = useState<readonly string[]>([]);
  const [outputMode, setOutputMode] = useState<SubagentAuthoringOutputMode>("write");
  // The default is read only on the first render, so a later change of the default model does not
  // move the choice. An empty id keeps the generate button disabled.
  const [modelId, setModelId] = useState(defaultModelId);
  const [progress, setProgress] = useState("");
  // The effect does nothing when it runs; it returns `stop` as its cleanup, which React calls when
  // the wizard unmounts. Without it a draft would go on after the wizard is closed.
  useEffect(() => stop, [stop]);
  // Goes through the options and not the ids, so a skill that has left its library drops out of
  // the limit and the request, and the order is that of the libraries, not of the taps.
  const selected = options.filter(({ id }) => selectedIds.includes(id));

  function toggle(id: string): void {
    // A shorter list means that the id was selected and is now removed. With a and b selected,
    // toggling b leaves a, while toggling c removes nothing and so appends c. The limit is not
    // checked here; the buttons enforce it.
    const others = selectedIds.filter((other) => other !== id);
    setSelectedIds(others.length < selectedIds.length ? others : [...others, id]);
  }

  async function generate(): Promise<void> {
    const skills = selected.map(({ libraryId, entryId }) => ({ libraryId, entryId }));
    // Clears the text of an earlier attempt before the new one reports.
    setProgress("");
    const request = { teamId: team.id, modelId, outputMode, skills };
    const outcome = await currentState().generateAgentTeamDraft(request, setProgress);
    // An outcome other than "done", or one without a value, leaves the wizard open with its
    // choices intact. `outputMode` is the value from the render in which the button was pressed,
    // so it matches the one in the request.
    if (outcome.status === "done" && outcome.value) onDraft(outcome.value, outputMode);
  }

  return (
    <View style={styles.section}>
      <TeamHeading title="技能转子智能体" />
      <Text style={styles.text}>
        选择 1–4 项技能。技能方法会写入成员系统提示词；成员运行时没有 load_skill。
      </Text>
      {options.length === 0 ? (
        <Text style={styles.text}>当前没有可选技能，请先在技能库中添加。</Text>
      ) : (
        <ScrollView nestedScrollEnabled style={styles.optionList}>
          {options.map(({ id, label }) => {
            // At the limit only unselected options are disabled; selected ones stay active so that
            // one can be given up for another.
            const isSelected = selectedIds.includes(id);
            return (
              <AppButton
                key={id}
                label={checkedLabel(label, isSelected)}
                tone="ghost"
                disabled={
                  isLocked || (!isSelected && selected.length >= SUBAGENT_AUTHORING_MAX_SKILLS)
                }
                onPress={() => toggle(id)}
              />
            );
          })}
        </ScrollView>
      )}
      <TeamHeading title="产出方式" />
      <View style={styles.row}>
        {SUBAGENT_AUTHORING_OUTPUT_MODES.map((mode) => (
          <AppButton
            key={mode}
            label={checkedLabel(SUBAGENT_AUTHORING_OUTPUT_MODE_LABELS[mode], mode === outputMode)}
            tone="secondary"
            disabled={isLocked}
            style={styles.half}
            onPress={() => setOutputMode(mode)}
          />
        ))}
      </View>
      <TeamHeading title="生成模型" />
      {models.filter(isSelectableModel).map(({ id, label }) => (
        <AppButton
          key={id}
          label={checkedLabel(label, id === modelId)}
          tone="ghost"
          disabled={isLocked}
          onPress={() => setModelId(id)}
        />
      ))}
      {isDrafting && (
        <Text aria-live="polite" style={styles.text}>
          {progress}
        </Text>
      )}
      <View style={styles.row}>
        {isDrafting ? (
          <AppButton label="停止生成草稿" tone="secondary" style={styles.half} onPress={stop} />
        ) : (
          <AppButton
            label="生成成员草稿"
            disabled={isLocked || selected.length === 0 || modelId === ""}
            style={styles.half}
            onPress={() => void generate()}
          />
        )}
        <AppButton label="关闭草稿向导" tone="ghost" style={styles.half} onPress={onClose} />
      </View>
    </View>
  );
}

function skillOptions(libraries: CatalogLibrarySnapshot | null) {
  // Libraries that are not loaded yet give an empty list. The library id is part of the option id
  // because entries of two libraries could share an id and would then be selected together.
  return (libraries?.skills ?? []).flatMap((library) =>
    library.entries.map((entry) => ({
      id: `${library.id}:${entry.id}`,
      libraryId: library.id,
      entryId: entry.id,
      label: `${library.title} · ${entry.title}`,
    })),
  );
}
