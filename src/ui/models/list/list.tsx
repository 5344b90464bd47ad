/*
 * Shows the configured models grouped by provider, below a summary line with a button for adding
 * one. The store supplies the default model, the saved keys and the app's activity, from which
 * each card gets the flags that concern it. Editing is handed to the parent, while setting the
 * default, testing and deleting go through the model commands.
 */
import { StyleSheet, Text, View } from "react-native";
import { isChangeInProgress, isRunActive } from "@/application/busy-flags";
import { createDefaultModelConfig } from "@/domain/models/providers";
import type { CustomModelConfig } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { groupModelsByProvider } from "@/ui/models/provider-groups";
import { useExclusiveTask } from "@/ui/models/use-exclusive-task";
import { useModelCommands } from "@/ui/models/use-model-commands";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { ModelCard } from "./card";
import { ModelProviderSection } from "./provider-section";

interface ModelListProps {
  readonly models: readonly CustomModelConfig[];
  /**
   * Also receives a freshly built configuration when the author adds a model, so its id needn't
   * belong to an entry of models.
   */
  readonly onEdit: (model: CustomModelConfig) => void;
  readonly onEditLimits: (id: string) => void;
}

export function ModelList({ models, onEdit, onEditLimits }: ModelListProps) {
  const styles = useStyles();
  const commands = useModelCommands();
  const defaultModelId = useAppStore((app) => app.modelSettings.defaultModelId);
  // Looked up by the configuration's id, not by its provider or model ID. An id without an entry
  // counts as having no key.
  const savedKeys = useAppStore((app) => app.credentialConfiguredByModelId);
  const createModelConfigId = useAppStore((app) => app.createModelConfigId);
  // An active run disables the actions, whereas a change or a test makes them busy.
  const disabled = useAppStore(isRunActive);
  // While a test runs, testingId is the id of the tested model, otherwise null. It picks the one
  // card that shows progress.
  const [testingId, runTest] = useExclusiveTask<string>();
  // A running test is added to the store's flag, so it holds every card and the add button, not
  // just the tested card.
  const busy = useAppStore(isChangeInProgress) || testingId !== null;
  // The groups serve both the summary and the sections: three models in two groups read "2 个提供商 ·
  // 3 个模型".
  const groups = groupModelsByProvider(models);

  // The id of a new model is created on the press and not while rendering, so a render uses up no
  // ids.
  return (
    <View style={styles.list}>
      <View style={styles.summary}>
        <Text style={styles.counts}>{`${groups.length} 个提供商 · ${models.length} 个模型`}</Text>
        <AppButton
          compact
          label="新增"
          icon="plus"
          disabled={disabled}
          busy={busy}
          onPress={() => onEdit(createDefaultModelConfig(createModelConfigId()))}
        />
      </View>
      {models.length === 0 && (
        <Text aria-live="polite" style={styles.empty}>
          尚未配置自定义模型。点击“新增”添加自己的模型。
        </Text>
      )}
      {groups.map((group) => (
        <ModelProviderSection key={group.provider} group={group}>
          {group.models.map((model) => (
            <ModelCard
              key={model.id}
              model={model}
              isDefault={model.id === defaultModelId}
              credentialConfigured={savedKeys[model.id] === true}
              isTesting={model.id === testingId}
              disabled={disabled}
              busy={busy}
              onEdit={() => onEdit(model)}
              onEditLimits={() => onEditLimits(model.id)}
              onSetDefault={() => void commands.setDefault(model)}
              onTest={() => void runTest(model.id, () => commands.test(model))}
              onDelete={() => void commands.deleteModel(model)}
            />
          ))}
        </ModelProviderSection>
      ))}
    </View>
  );
}

/**
 * counts takes the free width and so pushes the add button to the end of the line.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    list: { gap: spacing.md },
    summary: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    empty: { ...typography.caption, paddingHorizontal: spacing.xxs, color: colors.muted },
    counts: { ...typography.caption, flex: 1, paddingLeft: spacing.xxs, color: colors.muted },
  }),
);
