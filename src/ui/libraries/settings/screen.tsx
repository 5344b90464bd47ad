/*
 * Shows the settings page of one library agent and carries its loads, saves and resets to the app
 * store. The route picks the domain; the screen loads the settings when it mounts and reads them
 * back through its store subscription. A stored profile opens the editor, while a missing one
 * leaves buttons to retry or to restore defaults. Both saving a draft and restoring defaults end
 * in `commit`, which reports the outcome in a toast.
 */
import { useLocalSearchParams } from "expo-router";
import { useEffect, useEffectEvent, useState } from "react";
import { ScrollView, Text, View } from "react-native";
import { isLibraryPending } from "@/application/busy-flags";
import { failureMessage } from "@/application/outcome";
import type { LibraryAgentProfile, LibraryAgentSettings } from "@/domain/catalog/agent/settings";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { FORM_SCROLL_PROPS } from "@/ui/kit/keyboard/form-scroll-props";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { settingsPage } from "@/ui/settings/page";
import { SettingsScreen } from "@/ui/settings/screen";
import { LibraryAgentProfileEditor } from "./profile-editor";
import { libraryAgentTitle, profileOf, settingsWithDefaults, settingsWithDraft } from "./rules";
import { useLibrarySettingsStyles } from "./styles";

export function LibraryAgentsRoute() {
  const params = useLocalSearchParams<{ domain?: string }>();
  // The parameter comes from the address and may be anything. Only "material" selects that
  // library; a missing or unknown value falls back to "skill".
  const domain = params.domain === "material" ? "material" : "skill";
  // The key remounts the screen when the domain changes. Without it, the effect that loads on
  // mount would not run again, and the state of one domain would carry over to the other.
  return <LibraryAgentSettingsScreen key={domain} domain={domain} />;
}

function LibraryAgentSettingsScreen({ domain }: { readonly domain: CatalogDomain }) {
  const styles = useLibrarySettingsStyles();
  const settings = useAppStore((app) => app.librarySettings);
  const pending = useAppStore(isLibraryPending);
  const { showSuccess, showWarning, showError } = useAppToast();
  const confirm = useConfirm();
  // Starts as true because the effect runs only after the first render, which would otherwise
  // offer the retry and restore buttons for a moment.
  const [loading, setLoading] = useState(true);
  const [saving, setSaving] = useState(false);
  const title = libraryAgentTitle(domain);
  const stored = profileOf(settings, domain);
  const busy = pending || loading;

  // The outcome of the load is not looked at here: what the page shows next depends on whether
  // `librarySettings` holds a profile for this domain.
  const load = async () => {
    setLoading(true);
    await currentState().loadLibrarySettings();
    setLoading(false);
  };
  // An effect event lets the effect call `load` without listing it as a dependency. `load` is a
  // new function at each render, so as a dependency it would start a load after every one.
  const onOpen = useEffectEvent(load);
  // `void` drops the promise, since React would take a returned value for a cleanup function.
  useEffect(() => void onOpen(), []);

  const commit = async (next: LibraryAgentSettings) => {
    setSaving(true);
    const outcome = await currentState().saveLibrarySettings(next);
    setSaving(false);
    if (outcome.status === "done") showSuccess(`${title}配置已保存。`);
    else showError(failureMessage(outcome, "配置未能保存，请重试。"));
  };
  const save = (draft: LibraryAgentProfile) => {
    // A draft can only be merged into loaded settings, because the other domain's profile has to
    // be saved along with it.
    if (settings === null) return;
    const checked = settingsWithDraft(settings, draft);
    if ("warning" in checked) showWarning(checked.warning);
    else void commit(checked.settings);
  };
  // Needs no loaded settings, unlike `save`: with null, the built-in profiles are used for all
  // domains. The button shown without a profile calls this directly, as there is no text of this
  // domain on the page to lose.
  const restoreDefaults = () => void commit(settingsWithDefaults(settings, domain));
  const askToRestore = async () => {
    // Asked only from the editor, where the author's own prompt and skills would be overwritten.
    const isConfirmed = await confirm({
      title: "恢复默认配置？",
      message: "你写的系统提示词和方法技能会被默认内容替换，不能撤销。",
      confirmLabel: "替换为默认",
      destructive: true,
    });
    if (isConfirmed) restoreDefaults();
  };

  return (
    <SettingsScreen title={title}>
      <KeyboardAvoidingContainer style={styles.fill}>
        <ScrollView
          {...FORM_SCROLL_PROPS}
          contentContainerStyle={[settingsPage.content, styles.stack]}
        >
          <Text style={styles.note}>
            {`配置${title}的系统提示词，以及可按需加载的方法技能（名称、描述与正文）。`}
          </Text>
          {stored ? (
            <LibraryAgentProfileEditor
              stored={stored}
              busy={busy}
              saving={saving}
              onSave={save}
              onRestoreDefaults={() => void askToRestore()}
            />
          ) : (
            <View style={styles.stack}>
              <Text aria-live="polite" style={styles.note}>
                {busy ? "正在加载配置…" : "暂无可用的智能体配置，请重试加载或恢复默认配置。"}
              </Text>
              <AppButton label="重试加载" disabled={busy} onPress={() => void load()} />
              <AppButton
                label="恢复全部默认配置"
                tone="secondary"
                disabled={busy}
                onPress={restoreDefaults}
              />
            </View>
          )}
        </ScrollView>
      </KeyboardAvoidingContainer>
    </SettingsScreen>
  );
}
