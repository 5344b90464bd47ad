/*
 * Lays out the composer's controls in one row and opens the sheets for the model and for the
 * approval mode. The choices belong to the caller: they come in as props, and what is picked in a
 * sheet goes back through the callbacks. The component itself keeps only which sheet is open.
 * Context usage and the state of web search are worked out here once and shared by the row and the
 * model sheet, so that the two agree.
 */
import { type ReactNode, useState } from "react";
import { StyleSheet, useWindowDimensions, View } from "react-native";
import type { AgentRunSettings } from "@/domain/agent/run-request";
import type { CustomModelConfig } from "@/domain/models/settings";
import { ContextUsageConfigRow, ContextUsageIndicator } from "@/ui/chat/context-usage/indicator";
import {
  contextUsageFitsToolbar,
  useContextUsage,
} from "@/ui/chat/context-usage/use-context-usage";
import { ApprovalModeModal } from "@/ui/chat/run-settings/approval-sheet";
import { activeModelParameterLabel, approvalModeOption } from "@/ui/chat/run-settings/labels";
import { ConversationModelConfigModal } from "@/ui/chat/run-settings/model-sheet";
import { control, spacing } from "@/ui/theme/design-tokens";
import { type SessionWebSearch, useWebSearchRunOption } from "@/ui/web-search/use-run-option";
import { ComposerDropdown } from "./dropdown";

/** What the author chooses for the next run. */
export interface RunChoices {
  readonly models: readonly CustomModelConfig[];
  readonly selectedModelId: string;
  readonly credentialConfiguredByModelId: Readonly<Record<string, boolean>>;
  readonly runSettings: AgentRunSettings;
  /**
   * Without it, the model sheet gets no web search option and the remembered choice counts as off.
   */
  readonly webSearch?: SessionWebSearch;
  /**
   * Disables both dropdowns. A run in progress does not do so by itself.
   */
  readonly controlsDisabled: boolean;
  readonly onSelectModel: (modelId: string) => void;
  readonly onChangeRunSettings: (settings: AgentRunSettings) => void;
}

/** The row under the text box, with the sheets that it opens. */
export function ComposerToolbar({
  models,
  selectedModelId,
  credentialConfiguredByModelId,
  runSettings,
  webSearch,
  isRunning,
  controlsDisabled,
  onSelectModel,
  onChangeRunSettings,
  attachButton,
  modeSelector,
  sendButton,
}: RunChoices & {
  readonly isRunning: boolean;
  readonly attachButton: ReactNode;
  readonly modeSelector: ReactNode;
  readonly sendButton: ReactNode;
}) {
  // One value serves both sheets, so they can't be open at the same time.
  const [sheet, setSheet] = useState<"model" | "approval" | null>(null);
  const closeSheet = () => setSheet(null);
  const usage = useContextUsage(selectedModelId);
  const { width, fontScale } = useWindowDimensions();
  // Decides where the usage appears: as a ring in this row or as a row of the model sheet, not
  // both. A width of 390 at a font scale of 1.3 counts as 300, which is under the minimum of 340,
  // so the usage moves to the sheet.
  const usageFits = contextUsageFitsToolbar(width, fontScale);
  // Undefined when the selected id is not among the models; the button then asks for a choice.
  const modelLabel = models.find(({ id }) => id === selectedModelId)?.label;
  const approval = approvalModeOption(runSettings.approvalMode);
  const remembered = webSearch?.remembered === true;
  // True when search is remembered as on, which the globe in the row has to reflect, or while the
  // model sheet is open. Without webSearch it stays false even then.
  const needsSettings = webSearch !== undefined && (remembered || sheet === "model");
  const { active: searchesWeb, usable, settled } = useWebSearchRunOption(remembered, needsSettings);
  // Only the web search option receives this. The dropdowns look at controlsDisabled alone, so
  // both sheets can still be opened during a run.
  const busy = controlsDisabled || isRunning;

  return (
    <View style={styles.toolbar}>
      {attachButton}
      <View style={styles.tools}>
        <ComposerDropdown
          label={modelLabel ?? "选择模型"}
          {...(searchesWeb && { icon: "globe" })}
          accessibilityLabel={`模型配置，当前为 ${modelLabel ?? "未选择"}，${activeModelParameterLabel(runSettings)}${searchesWeb ? "，联网已开启" : ""}`}
          expanded={sheet === "model"}
          disabled={controlsDisabled || models.length === 0}
          style={styles.model}
          onPress={() => setSheet("model")}
        />
      </View>
      <View style={styles.actions}>
        {modeSelector}
        <ComposerDropdown
          label={approval.label}
          icon={approval.icon}
          accessibilityLabel={`选择正文修改权限，当前为 ${approval.label}`}
          expanded={sheet === "approval"}
          disabled={controlsDisabled}
          onPress={() => setSheet("approval")}
        />
        {usage.visible && usageFits && <ContextUsageIndicator usage={usage} />}
        {sendButton}
      </View>
      {sheet === "model" && (
        <ConversationModelConfigModal
          models={models}
          selectedModelId={selectedModelId}
          credentialConfiguredByModelId={credentialConfiguredByModelId}
          settings={runSettings}
          usageRow={usage.visible && !usageFits && <ContextUsageConfigRow usage={usage} />}
          webSearch={webSearch && { ...webSearch, value: searchesWeb, usable, settled, busy }}
          onSelectModel={onSelectModel}
          onChangeSettings={onChangeRunSettings}
          onClose={closeSheet}
        />
      )}
      {sheet === "approval" && (
        <ApprovalModeModal
          value={runSettings.approvalMode}
          onSelect={(approvalMode) => onChangeRunSettings({ ...runSettings, approvalMode })}
          onClose={closeSheet}
        />
      )}
    </View>
  );
}

/**
 * The tools take the free width and push the actions to the right edge. The actions may shrink and
 * wrap onto another line, which is why the row has a minimum height and not a fixed one.
 */
const styles = StyleSheet.create({
  toolbar: {
    minHeight: 47,
    flexDirection: "row",
    alignItems: "center",
    paddingHorizontal: spacing.sm,
    paddingBottom: 3,
  },
  tools: { flex: 1, minWidth: control.minimumTouchTarget, flexDirection: "row" },
  model: { maxWidth: 160 },
  actions: {
    flexShrink: 1,
    flexDirection: "row",
    flexWrap: "wrap",
    alignItems: "center",
    justifyContent: "flex-end",
  },
});
