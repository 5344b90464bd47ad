/*
 * Shows the switches and selects for context compaction and for the context usage display. Values
 * come straight from the app store, and a change goes back through the save function of
 * useSavePreferences, so the screen keeps no draft. The compaction fields are stored as one object
 * and pass through change, while showContextUsage is a preference of its own and is saved
 * directly. Controls are locked during a run and while a save is under way. The options and the
 * budget note are worked out in ./options.
 */
import type { ReactNode } from "react";
import { ScrollView, StyleSheet, Text, View } from "react-native";
import { isRunActive } from "@/application/busy-flags";
import type { ContextCompactionSettings } from "@/domain/conversation/compaction/context-compaction";
import { selectAvailableModelId } from "@/domain/models/settings";
import { useAppStore } from "@/ui/app-store";
import { FormSelect } from "@/ui/kit/forms/select";
import { settingsPage } from "@/ui/settings/page";
import { RunNotice } from "@/ui/settings/run-notice";
import { SettingsScreen } from "@/ui/settings/screen";
import { SettingsCard, SettingsSection } from "@/ui/settings/section";
import { SettingsText, SettingsToggleRow } from "@/ui/settings/toggle-row";
import { useSavePreferences } from "@/ui/settings/use-save-preferences";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import {
  contextBudgetOptions,
  effectiveBudgetNote,
  FOLLOW_CONVERSATION_MODEL,
  summaryModelOptions,
} from "./options";

/** How a long conversation is made to fit the model's context. Each change is saved at once. */
export function ContextCompactionSettingsScreen() {
  const compaction = useAppStore((app) => app.preferences.contextCompaction);
  const showContextUsage = useAppStore((app) => app.preferences.showContextUsage);
  const modelSettings = useAppStore((app) => app.modelSettings);
  const credentials = useAppStore((app) => app.credentialConfiguredByModelId);
  const running = useAppStore(isRunActive);
  const { saving, save } = useSavePreferences("上下文设置未能保存，请重试。");
  const { enabled, showManualButton, budgetTokens, summaryModelId } = compaction;
  // The budget note describes this model. If none is available, defaultModel is undefined,
  // effectiveBudgetNote gives null and the row shows its fallback text.
  const defaultModelId = selectAvailableModelId(modelSettings);
  const defaultModel = modelSettings.models.find(({ id }) => id === defaultModelId);
  // The switches know only one locked state. The selects get the two reasons apart, a run as
  // disabled and a save as busy.
  const locked = running || saving;

  // The patch replaces contextCompaction as a whole, so the changed fields are first laid over the
  // current ones; sending just { enabled: false } would leave out the budget and the rest.
  const change = (changed: Partial<ContextCompactionSettings>) => {
    // summaryModelId is taken out and put back only when it names a model. Choosing to follow the
    // conversation model thus removes the field instead of storing the select's placeholder, while
    // a change to another field, such as the budget, keeps the stored summary model.
    const { summaryModelId: modelId, ...others } = { ...compaction, ...changed };
    void save({ contextCompaction: modelId ? { ...others, summaryModelId: modelId } : others });
  };

  return (
    <SettingsScreen title="上下文压缩">
      <ScrollView contentContainerStyle={settingsPage.content}>
        <RunNotice locks="上下文设置" />
        <SettingsSection
          label="上下文压缩"
          description="自动摘要已用于作品和资料库会话的发送前检查；摘要长度是软目标，保留所选模型的思考设置。手动压缩入口仍在后续阶段上线。"
        >
          <SettingsCard>
            <SettingsToggleRow
              role="switch"
              label="自动压缩上下文"
              description="长对话接近工作预算时，在发送前把较早的完整对话整理成检查点。整理失败时照原样发送，放不下才省略最早的几轮；关闭后按预算整轮省略较早对话。两种省略都会提示。"
              value={enabled}
              disabled={locked}
              onPress={() => change({ enabled: !enabled })}
            />
            <SettingsToggleRow
              role="switch"
              label="显示手动压缩按钮"
              description="在输入框的模型配置弹层和上下文面板中显示“压缩上下文”入口"
              value={showManualButton}
              disabled={locked}
              onPress={() => change({ showManualButton: !showManualButton })}
            />
            <ContextSettingsSelectRow
              label="工作预算"
              description="即使模型窗口更大，也把上下文控制在此范围内，避免长上下文稀释要求、抬高成本"
              note={effectiveBudgetNote(defaultModel, budgetTokens) ?? "尚未配置可用模型。"}
            >
              <FormSelect
                title="工作预算"
                accessibilityLabel="选择上下文工作预算"
                value={`${budgetTokens}`}
                options={contextBudgetOptions(budgetTokens)}
                disabled={running}
                busy={saving}
                onChange={(value) => change({ budgetTokens: Number(value) })}
              />
            </ContextSettingsSelectRow>
            <ContextSettingsSelectRow
              label="摘要模型"
              description="生成压缩检查点所用的模型；可选择更便宜的模型"
              note="较早对话会发送给所选摘要模型；选择其他服务商的模型时，对话内容会发往该服务商。"
            >
              <FormSelect
                title="摘要模型"
                accessibilityLabel="选择上下文摘要模型"
                value={summaryModelId ?? FOLLOW_CONVERSATION_MODEL}
                options={summaryModelOptions(modelSettings.models, credentials, summaryModelId)}
                disabled={running}
                busy={saving}
                onChange={(value) => change({ summaryModelId: value })}
              />
            </ContextSettingsSelectRow>
          </SettingsCard>
        </SettingsSection>
        <SettingsSection label="上下文">
          <SettingsCard>
            <SettingsToggleRow
              role="switch"
              label="上下文使用显示"
              description="在创作输入框中显示当前模型的上下文占用进度"
              value={showContextUsage}
              disabled={locked}
              onPress={() => void save({ showContextUsage: !showContextUsage })}
            />
          </SettingsCard>
        </SettingsSection>
      </ScrollView>
    </SettingsScreen>
  );
}

/**
 * The texts around one select: the description stands above it and explains the setting, the note
 * stands below it and tells what the current choice leads to.
 */
interface ContextSettingsSelectRowProps {
  readonly label: string;
  readonly description: string;
  readonly note: string;
  readonly children: ReactNode;
}

/**
 * Lays a select out under its texts rather than beside them, which leaves the long option labels
 * the full width. The row only arranges; value, options and locking belong to the select passed as
 * children.
 */
function ContextSettingsSelectRow({
  label,
  description,
  note,
  children,
}: ContextSettingsSelectRowProps) {
  const styles = useStyles();
  return (
    <View style={styles.selectRow}>
      <SettingsText label={label} description={description} />
      {children}
      <Text style={styles.note}>{note}</Text>
    </View>
  );
}

/**
 * The row brings its own side padding, and its gap sets the distance between texts, select and
 * note, so the children need no margins.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    selectRow: { gap: spacing.sm, paddingHorizontal: spacing.lg, paddingVertical: spacing.md },
    note: { ...typography.caption, fontWeight: "400", color: colors.muted },
  }),
);
