/*
 * Shows the model and thinking level that a run would use, and lets both be changed for the
 * analysis alone. `useAnalysisModel` turns the caller's choice into a model on offer, and changes
 * leave through `onChoose` as a complete new choice. The chip itself remembers only whether the
 * sheet is open.
 */
import { useRouter } from "expo-router";
import { useState } from "react";
import { Pressable, Text, View } from "react-native";
import { settingsForSelectedModel } from "@/domain/agent/run-settings";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { useAppStore } from "@/ui/app-store";
import { thinkingLevelLabel } from "@/ui/chat/run-settings/labels";
import { ConversationModelConfigModal } from "@/ui/chat/run-settings/model-sheet";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useTheme } from "@/ui/theme/provider";
import { type AnalysisModelChoice, useAnalysisModel } from "./use-model";

interface ModelChipProps {
  readonly choice: AnalysisModelChoice;
  readonly disabled: boolean;
  readonly onChoose: (choice: AnalysisModelChoice) => void;
}

/** Opens the model sheet, or the model settings while there is no model. */
export function ModelChip({ choice, disabled, onChoose }: ModelChipProps) {
  const { colors } = useTheme();
  const styles = useAnalysisStyles();
  const router = useRouter();
  const credentialConfiguredByModelId = useAppStore((app) => app.credentialConfiguredByModelId);
  // The model shown may differ from `choice.modelId`: an id that is not on offer falls back to the
  // first model in the list. With an empty list there is neither a model nor settings, and the
  // label and meta below turn into a prompt to add one.
  const { models, model, settings } = useAnalysisModel(choice);
  // Not sufficient to show the sheet, which also needs a model and settings; it disappears if the
  // last model on offer goes.
  const [open, setOpen] = useState(false);
  const label = model?.label ?? "添加模型";
  const meta = settings
    ? `思考 ${thinkingLevelLabel(settings.thinkingLevel)}`
    : "前往设置配置模型与密钥";

  // An id that is not on offer is ignored. The current settings go in with the new model, so the
  // settings for it are worked out from them rather than from nothing.
  function selectModel(modelId: string) {
    const next = models.find(({ id }) => id === modelId);
    if (next) onChoose({ modelId, settings: settingsForSelectedModel(next, settings) });
  }

  return (
    <>
      <Pressable
        role="button"
        aria-label={`分析模型：${label}，${meta}`}
        aria-expanded={open}
        disabled={disabled}
        onPress={() => (model ? setOpen(true) : router.navigate("/settings/model"))}
        style={({ pressed }) => [styles.modelChip, pressed && styles.pressed]}
      >
        <AppIcon name="model" size={16} color={disabled ? colors.faint : colors.muted} />
        <View style={styles.fill}>
          <Text numberOfLines={1} style={[styles.modelLabel, disabled && styles.disabledTitle]}>
            {label}
          </Text>
          <Text numberOfLines={1} style={styles.modelMeta}>
            {meta}
          </Text>
        </View>
        <AppIcon name={model ? "chevron-down" : "chevron-right"} size={14} color={colors.faint} />
      </Pressable>
      {open && model && settings && (
        <ConversationModelConfigModal
          subtitle="仅用于本页拆书分析"
          models={models}
          selectedModelId={model.id}
          settings={settings}
          credentialConfiguredByModelId={credentialConfiguredByModelId}
          onSelectModel={selectModel}
          onChangeSettings={(changed) => onChoose({ modelId: model.id, settings: changed })}
          onClose={() => setOpen(false)}
        />
      )}
    </>
  );
}
