/*
 * Edits the switch and the call description of one built-in library manager, within settings that
 * cover all catalog domains. The shown draft is the user's edit if there is one for the current
 * settings, and the settings themselves otherwise. Typing only replaces the edit; `commit` checks
 * and saves, and both the save button and the reset go through it. Without settings, the form
 * gives way to a loading or failure text with a retry button, while the reset stays on offer.
 */
import { useEffect, useState } from "react";
import { Text, View } from "react-native";
import { BUILTIN_LIBRARY_MANAGER_NAMES } from "@/domain/agent/library-managers";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { safeParse } from "@/domain/core/schema";
import {
  defaultLibraryManagerSettings,
  LIBRARY_MANAGER_DESCRIPTION_MAX_LENGTH,
  type LibraryManagerSettings,
  libraryManagerSettingsSchema,
} from "@/domain/teams/manager-settings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useUnsavedText } from "@/ui/kit/modals/unsaved-text";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { TeamHeading } from "./heading";
import { useTeamStyles } from "./styles";
import { useManagerSettings } from "./use-manager-settings";

interface LibraryManagerSettingsPanelProps {
  readonly domain: CatalogDomain;
  /** The page of teams has its own switch for the manager. */
  readonly inTeamSettings?: boolean;
  /** For a page that guards its own way out. */
  readonly onUnsavedChange?: (isUnsaved: boolean) => void;
}

/** It counts only while the store holds the settings that it was made from. */
interface Edit {
  readonly base: LibraryManagerSettings | null;
  readonly draft: LibraryManagerSettings;
}

/** When the writing agent may call one built-in library manager. */
export function LibraryManagerSettingsPanel({
  domain,
  inTeamSettings = false,
  onUnsavedChange,
}: LibraryManagerSettingsPanelProps) {
  const styles = useTeamStyles();
  const { showWarning } = useAppToast();
  const confirm = useConfirm();
  const { settings, pending, reload, save } = useManagerSettings();
  const [edit, setEdit] = useState<Edit | null>(null);
  const [saving, setSaving] = useState(false);
  const name = BUILTIN_LIBRARY_MANAGER_NAMES[domain];
  // Compared by identity: as soon as the hook returns another settings object, the edit stops
  // counting, so nothing has to clear it after a save. With no edit the left side is `undefined`,
  // which never equals null or an object, so the settings are used.
  const draft = edit?.base === settings ? edit.draft : settings;
  // Compares content, so typing a letter and deleting it again counts as unchanged. This relies on
  // key order, which the spreads in `change` keep because they overwrite keys in place.
  const isChanged = JSON.stringify(draft) !== JSON.stringify(settings);
  useUnsavedText(isChanged);
  // Reports once on mount and then on each change. The callback is a dependency, so an owner that
  // passes a new function on each render gets called after each render.
  useEffect(() => onUnsavedChange?.(isChanged), [onUnsavedChange, isChanged]);

  // Merges the fields into this domain alone and carries the other domains along, since the
  // settings are saved as a whole. Before the settings are loaded there is nothing to edit.
  function change(fields: Partial<LibraryManagerSettings[CatalogDomain]>): void {
    if (draft === null) return;
    setEdit({ base: settings, draft: { ...draft, [domain]: { ...draft[domain], ...fields } } });
  }

  // Checks the settings of all domains, then stores the parsed output rather than the draft. If
  // the check fails, nothing is saved and the draft stays on screen.
  async function commit(changed: LibraryManagerSettings): Promise<void> {
    const checked = safeParse(libraryManagerSettingsSchema, changed);
    if (!checked.success) return showWarning("调用说明不能为空，最多 1,000 字符。");
    // Kept apart from `pending`, which also covers loading, so that the save button shows its
    // progress just for a save made here.
    setSaving(true);
    await save(checked.output, `${name}设置已保存。`);
    setSaving(false);
  }

  async function reset(): Promise<void> {
    const isConfirmed = await confirm({
      title: "恢复默认委派设置？",
      message: "你写的调用说明会被默认内容替换，不能撤销。",
      confirmLabel: "替换为默认",
      destructive: true,
    });
    if (!isConfirmed) return;
    const defaults = defaultLibraryManagerSettings();
    // Builds on the stored settings, not on the draft. If they could not be read, the defaults
    // stand in for the other domains too, so the result is complete and can be saved.
    await commit({ ...(settings ?? defaults), [domain]: defaults[domain] });
  }

  return (
    <View style={styles.section}>
      <TeamHeading title={inTeamSettings ? name : "作品内委派"} />
      <Text style={styles.text}>
        {`允许写作智能体在你明确要求时调用${name}，管理当前作品绑定的库。子智能体继承当前模型，使用对应库管理智能体的系统提示词与方法技能。`}
      </Text>
      {draft ? (
        <>
          <Text style={styles.label}>{draft[domain].enabled ? "已启用" : "已停用"}</Text>
          {!inTeamSettings && (
            <AppButton
              label={(draft[domain].enabled ? "停用" : "启用") + name}
              tone="secondary"
              busy={pending}
              onPress={() => change({ enabled: !draft[domain].enabled })}
            />
          )}
          <TeamHeading title="调用说明" />
          <FormTextInput
            multiline
            aria-label={`${name}调用说明`}
            value={draft[domain].description}
            maxLength={LIBRARY_MANAGER_DESCRIPTION_MAX_LENGTH}
            editable={!pending}
            style={styles.managerInput}
            onChangeText={(description) => change({ description })}
          />
          {isChanged && <Text style={styles.text}>未保存</Text>}
          <AppButton
            label="保存委派设置"
            busy={pending}
            loading={saving}
            onPress={() => void commit(draft)}
          />
        </>
      ) : (
        <>
          <Text style={styles.text}>
            {pending ? "正在加载设置…" : "配置未能读取，请重试或恢复默认。"}
          </Text>
          <AppButton label="重试加载委派设置" disabled={pending} onPress={reload} />
        </>
      )}
      <AppButton
        label="恢复默认委派设置"
        tone="secondary"
        busy={pending}
        onPress={() => void reset()}
      />
    </View>
  );
}
