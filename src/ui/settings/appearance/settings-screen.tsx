/*
 * Puts the theme and font settings on one page and gives both the same way to save, a patch of the
 * preferences sent to the store.
 */
import { ScrollView } from "react-native";
import type { UserPreferences } from "@/domain/preferences/preferences";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { settingsPage } from "@/ui/settings/page";
import { SettingsScreen } from "@/ui/settings/screen";
import { AppearanceFontSettings } from "./font-settings";
import { AppearanceThemeSettings } from "./theme-settings";

/** Every choice is shown in the whole app and saved at once. */
export function AppearanceSettingsScreen() {
  const appearance = useAppStore((app) => app.preferences.appearance);
  const updatePreferences = useAppStore((app) => app.updatePreferences);
  const { showError } = useAppToast();
  // Does not wait for the store, so the controls stay usable while a change is written. A rejected
  // update is caught here and becomes an error toast.
  const save = (patch: Partial<UserPreferences>) => {
    updatePreferences(patch).catch(() => showError("外观设置未能保存，请重试。"));
  };
  return (
    <SettingsScreen title="外观">
      <ScrollView contentContainerStyle={settingsPage.content}>
        <AppearanceThemeSettings
          value={appearance}
          onChange={(theme) => save({ appearance: theme })}
        />
        <AppearanceFontSettings onSave={save} />
      </ScrollView>
    </SettingsScreen>
  );
}
