/*
 * Renders the list at the top of the settings, in three groups of rows that each open one page.
 * The summaries beside the labels are worked out on every render from preferences, model settings
 * and web search settings in the app store, so a change made on one of the pages shows here
 * without a reload. Helpers of the single features turn the stored values into text. The screen
 * changes no setting itself: a press only navigates.
 */
import { useRouter } from "expo-router";
import type { ReactNode } from "react";
import { ScrollView } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { approvalModeLabel } from "@/ui/chat/run-settings/labels";
import { customModelsSummary } from "@/ui/models/custom-models";
import { enabledModelsSummary } from "@/ui/models/managed/labels";
import { webSearchStatusText } from "@/ui/web-search/labels";
import { APPEARANCE_LABELS } from "./appearance/labels";
import { contextSettingsSummary } from "./context/options";
import { settingsPage } from "./page";
import { SettingsRow } from "./row";
import { SettingsScreen } from "./screen";
import { SettingsCard, SettingsSection } from "./section";

/**
 * Fixed text for the three writing agents' rows. It isn't read from the store, so it stays the
 * same whatever is set on their pages.
 */
const CREATION_DEFAULTS = "新建默认结构";

/**
 * Overrides the frame's back label and parent, which by default lead to the settings, because the
 * way back from here is the workspace. Opened by its address, with no history, the screen is
 * replaced by "/".
 */
export function SettingsOverviewScreen() {
  const open = useRouter().navigate; // a second press would push the page a second time
  // Each selector returns a stored value as it is and builds no new object, so its result stays
  // identical until that part of the store changes.
  const appearance = useAppStore((app) => app.preferences.appearance);
  const permissionMode = useAppStore((app) => app.preferences.permissionMode);
  const compaction = useAppStore((app) => app.preferences.contextCompaction);
  // Feeds two rows: the summary of the custom models and, with the argument "free", that of the
  // free models.
  const modelSettings = useAppStore((app) => app.modelSettings);
  const webSearchSettings = useAppStore((app) => app.webSearchSettings);
  return (
    <SettingsScreen title="设置" backLabel="返回工作区" parent="/">
      <ScrollView contentContainerStyle={settingsPage.content}>
        <SettingsGroup label="个人">
          <SettingsRow
            icon="settings"
            label="常规"
            value={approvalModeLabel(permissionMode)}
            onPress={() => open("/settings/general")}
          />
          <SettingsRow
            icon="sparkles"
            label="外观"
            value={APPEARANCE_LABELS[appearance]}
            onPress={() => open("/settings/appearance")}
          />
          <SettingsRow
            icon="globe"
            label="联网搜索"
            value={webSearchStatusText(webSearchSettings)}
            onPress={() => open("/settings/web-search")}
          />
          <SettingsRow
            icon="history"
            label="上下文压缩"
            value={contextSettingsSummary(compaction.enabled, compaction.budgetTokens)}
            onPress={() => open("/settings/context")}
          />
        </SettingsGroup>
        <SettingsGroup label="模型与用量">
          <SettingsRow
            icon="ledger"
            label="用量"
            value="本机模型统计"
            onPress={() => open("/settings/usage")}
          />
          <SettingsRow
            icon="model"
            label="自定义模型配置"
            value={customModelsSummary(modelSettings)}
            onPress={() => open("/settings/model")}
          />
          <SettingsRow
            icon="sparkles"
            label="免费模型"
            value={enabledModelsSummary(modelSettings, "free")}
            onPress={() => open("/settings/free-models")}
          />
          <SettingsRow
            icon="model"
            label="官方小站模型"
            value="模型与额度"
            onPress={() => open("/settings/site-models")}
          />
        </SettingsGroup>
        <SettingsGroup label="智能体">
          <SettingsRow
            icon="edit"
            label="短篇智能体管理"
            value={CREATION_DEFAULTS}
            onPress={() => open("/settings/short-agent")}
          />
          <SettingsRow
            icon="edit"
            label="剧本智能体管理"
            value={CREATION_DEFAULTS}
            onPress={() => open("/settings/script-agent")}
          />
          <SettingsRow
            icon="edit"
            label="长篇智能体管理"
            value={CREATION_DEFAULTS}
            onPress={() => open("/settings/long-agent")}
          />
          <SettingsRow
            icon="library"
            label="技能库管理智能体"
            onPress={() => open("/settings/library-agents?domain=skill")}
          />
          <SettingsRow
            icon="archive"
            label="素材库管理智能体"
            onPress={() => open("/settings/library-agents?domain=material")}
          />
        </SettingsGroup>
      </ScrollView>
    </SettingsScreen>
  );
}

/**
 * Nests a card in a section, so that the label becomes the heading and the rows get the card's
 * dividers. Pass the rows as direct children: the card counts these to place its dividers, and a
 * fragment around several rows would count as one. The four rows of the first group get three
 * dividers.
 */
function SettingsGroup({
  label,
  children,
}: {
  readonly label: string;
  readonly children: ReactNode;
}) {
  return (
    <SettingsSection label={label}>
      <SettingsCard>{children}</SettingsCard>
    </SettingsSection>
  );
}
