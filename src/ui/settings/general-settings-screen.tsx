/*
 * Shows the general preferences and saves each one as soon as its control is used, with no draft
 * and no save button. The controls display what the app store holds, and a press sends the new
 * value through the shared save function. While `saving` is true all of them are locked together,
 * so changes are made one after another.
 */
import { ScrollView, StyleSheet, View } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { APPROVAL_MODE_OPTIONS } from "@/ui/chat/run-settings/labels";
import { TextViewModeControl } from "@/ui/editor/text-view-mode-control";
import { spacing } from "@/ui/theme/design-tokens";
import { settingsPage } from "./page";
import { SettingsScreen } from "./screen";
import { SettingsCard, SettingsSection } from "./section";
import { SettingsText, SettingsToggleRow } from "./toggle-row";
import { useSavePreferences } from "./use-save-preferences";

/**
 * Used twice, as the visible label and as the accessible name of the radio group, so that both
 * stay the same.
 */
const TEXT_VIEW_LABEL = "文本默认选择";

export function GeneralSettingsScreen() {
  // Each preference is selected separately and no copy is kept in local state. A control therefore
  // changes its look when the store changes, not at the moment of the press.
  const permissionMode = useAppStore((app) => app.preferences.permissionMode);
  const defaultTextViewMode = useAppStore((app) => app.preferences.defaultTextViewMode);
  const autoSave = useAppStore((app) => app.preferences.autoSave);
  const expandSidebarDirectories = useAppStore((app) => app.preferences.expandSidebarDirectories);
  // One `save` serves all the controls, so they share the `saving` flag and the error message.
  const { saving, save } = useSavePreferences("常规设置未能保存，请重试。");
  // Each handler passes just the preference it changes. The switches send the opposite of the
  // value shown: with automatic saving on, a press sends `autoSave: false`. The approval options
  // are rows with the radio role inside a labelled group, so at most one is marked as chosen, the
  // one equal to the stored mode.
  return (
    <SettingsScreen title="常规">
      <ScrollView contentContainerStyle={settingsPage.content}>
        <SettingsSection label="权限" description="改动从智能体的下一轮运行起生效。">
          <SettingsCard radioGroupLabel="智能体默认审批方式">
            {APPROVAL_MODE_OPTIONS.map(({ value: mode, label, description }) => (
              <SettingsToggleRow
                key={mode}
                role="radio"
                label={label}
                description={description}
                value={mode === permissionMode}
                disabled={saving}
                onPress={() => {
                  // A radio row can be pressed while it is already chosen. Nothing would change
                  // then, so no save is started and the controls aren't locked for it.
                  if (mode !== permissionMode) void save({ permissionMode: mode });
                }}
              />
            ))}
          </SettingsCard>
        </SettingsSection>
        <SettingsSection label="常规">
          <SettingsCard>
            <View style={styles.textView}>
              <SettingsText
                label={TEXT_VIEW_LABEL}
                description="每次滑动或点击进入写作页时，默认显示预览或编辑。页内可随时切换。"
              />
              <TextViewModeControl
                role="radiogroup"
                accessibilityLabel={TEXT_VIEW_LABEL}
                value={defaultTextViewMode}
                busy={saving}
                onChange={(mode) => void save({ defaultTextViewMode: mode })}
              />
            </View>
          </SettingsCard>
          <SettingsCard>
            <SettingsToggleRow
              role="switch"
              label="自动保存"
              description="停笔片刻后自动保存到本机；持续输入时也会定期保存"
              value={autoSave}
              disabled={saving}
              onPress={() => void save({ autoSave: !autoSave })}
            />
          </SettingsCard>
        </SettingsSection>
        <SettingsSection label="目录设置">
          <SettingsCard>
            <SettingsToggleRow
              role="switch"
              label="展开左侧目录"
              description="开启后在左侧显示书籍和资料库内的目录；关闭后保留分组、类型和书籍或库名称，点按名称进入对应智能体，在页面内切换阶段或条目。"
              value={expandSidebarDirectories}
              disabled={saving}
              onPress={() => void save({ expandSidebarDirectories: !expandSidebarDirectories })}
            />
          </SettingsCard>
        </SettingsSection>
      </ScrollView>
    </SettingsScreen>
  );
}

/**
 * The text view setting places a label above a wider control instead of using a toggle row, so it
 * sets its own gap and padding inside the card.
 */
const styles = StyleSheet.create({ textView: { gap: spacing.md, padding: spacing.lg } });
