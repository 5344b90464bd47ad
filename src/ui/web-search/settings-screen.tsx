/*
 * Shows the settings page for web search and chooses its content by the state of the settings in
 * the store. `Body` starts a load when it mounts, then shows the form, a card that offers a reset,
 * or a card for loading or failure. Outcomes of the actions are used for messages and the failure
 * flag, while the settings themselves are read from the store.
 */
import { useEffect, useEffectEvent, useState } from "react";
import { ScrollView, Text, View } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { FORM_SCROLL_PROPS } from "@/ui/kit/keyboard/form-scroll-props";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { settingsPage } from "@/ui/settings/page";
import { SettingsScreen } from "@/ui/settings/screen";
import { SettingsCard } from "@/ui/settings/section";
import { WebSearchForm } from "./form";
import { useWebSearchStyles } from "./styles";
import { useSucceeded } from "./use-succeeded";

export function WebSearchSettingsScreen() {
  const styles = useWebSearchStyles();
  return (
    <SettingsScreen title="联网搜索">
      <KeyboardAvoidingContainer style={styles.fill}>
        <ScrollView {...FORM_SCROLL_PROPS} contentContainerStyle={settingsPage.content}>
          <Body />
        </ScrollView>
      </KeyboardAvoidingContainer>
    </SettingsScreen>
  );
}

function Body() {
  const settings = useAppStore((app) => app.webSearchSettings);
  const pending = useAppStore((app) => app.webSearchPending);
  const actions = useAppStore((app) => app.webSearchActions);
  const { showSuccess } = useAppToast();
  const succeeded = useSucceeded();
  // Matters just while the store has neither ready nor corrupt settings, since those are checked
  // first; a failed load does not hide a form that can be shown.
  const [loadFailed, setLoadFailed] = useState(false);

  // The flag changes after the load has ended, so the failure card stays up during a retry and
  // goes away when one succeeds.
  const load = async () => setLoadFailed(!succeeded(await actions.load()));
  const reset = async () => {
    if (succeeded(await actions.resetCorrupt())) showSuccess("已恢复默认的联网搜索设置。");
  };
  // `load` is a new function on each render, so as a dependency it would start the effect again
  // and again. The effect event lets the effect run on mount alone, and `void` keeps the promise
  // from being returned to React as a cleanup.
  const onOpen = useEffectEvent(load);
  useEffect(() => void onOpen(), []);

  if (settings?.status === "ready") return <WebSearchForm view={settings.view} />;
  if (settings?.status === "corrupt") {
    return (
      <StatusCard
        title="联网搜索配置文件损坏"
        body="配置文件无法读取。恢复默认会先备份原文件，再使用默认设置；已保存的密钥不受影响。"
        action={{ label: "恢复默认", loading: pending, onPress: reset }}
      />
    );
  }
  if (!loadFailed) return <StatusCard title="联网搜索" body="正在读取联网搜索设置…" />;
  return (
    <StatusCard
      title="读取失败"
      body="暂时无法读取联网搜索设置，请重试。"
      action={{ label: "重新读取", onPress: load }}
    />
  );
}

interface StatusCardProps {
  readonly title: string;
  readonly body: string;
  readonly action?: { readonly label: string; readonly loading?: boolean; onPress(): void };
}

function StatusCard({ title, body, action }: StatusCardProps) {
  const styles = useWebSearchStyles();
  return (
    <SettingsCard>
      <View style={styles.cardContent}>
        <Text role="heading" aria-level={2} style={styles.statusTitle}>
          {title}
        </Text>
        <Text style={styles.statusBody}>{body}</Text>
        {action && <AppButton {...action} />}
      </View>
    </SettingsCard>
  );
}
