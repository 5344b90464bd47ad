/*
 * Lays out the card in which the search service is set up: the main switch, the provider, the key
 * and the buttons that act on them. It holds no state. Changes to the provider and the key go up
 * as partial edits through `onEdit`, the other actions have callbacks of their own, and the
 * outcome comes back as a new `draft`.
 */
import { View } from "react-native";
import { WEB_SEARCH_PROVIDER_IDS } from "@/domain/web-search/providers";
import { WEB_SEARCH_API_KEY_MAX_LENGTH } from "@/domain/web-search/settings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormSelect } from "@/ui/kit/forms/select";
import { Field, FieldInput, FieldNote } from "@/ui/models/field";
import { SettingsCard } from "@/ui/settings/section";
import { SettingsToggleRow } from "@/ui/settings/toggle-row";
import type { WebSearchDraft, WebSearchEdits } from "./draft";
import { keySourceText, WEB_SEARCH_PROVIDER_LABELS, WEB_SEARCH_PROVIDER_OPTIONS } from "./labels";
import { useWebSearchStyles } from "./styles";

interface ServiceCardProps {
  readonly draft: WebSearchDraft;
  /** A change is being saved. */
  readonly busy: boolean;
  /** A run keeps the search that it has begun with. */
  readonly switchLocked: boolean;
  /**
   * Locks the provider, the key field and the clear and test buttons, since an import is about to
   * change the key. The main switch stays free.
   */
  readonly importing: boolean;
  /**
   * Shows progress on the test button and locks nothing else, so the draft can still be edited
   * during a test.
   */
  readonly testing: boolean;
  readonly onEdit: (edits: WebSearchEdits) => void;
  readonly onToggle: () => void;
  readonly onImport: () => void;
  readonly onTest: () => void;
}

export function ServiceCard(props: ServiceCardProps) {
  const { draft, busy, importing, testing, onEdit } = props;
  const styles = useWebSearchStyles();
  // The import button takes `busy` alone, because its own run is shown through `loading`.
  const disabled = busy || importing;
  // `as const` keeps values such as "secondary" as literal types; widened to string, they would no
  // longer fit props that accept fixed words.
  const button = { tone: "secondary", loadingPlacement: "leading", style: styles.button } as const;
  // The select hands back a plain string. Looking it up among the known ids gives it the provider
  // type without a cast, and a value that is not in the list changes nothing.
  const chooseProvider = (value: string) => {
    const providerId = WEB_SEARCH_PROVIDER_IDS.find((id) => id === value);
    if (providerId) onEdit({ providerId });
  };
  return (
    <SettingsCard>
      <SettingsToggleRow
        role="switch"
        label="启用联网搜索"
        description="总开关。关闭后所有对话和智能体都不会联网。"
        value={draft.enabled}
        disabled={busy || props.switchLocked}
        onPress={props.onToggle}
      />
      <View style={styles.cardContent}>
        <Field label="搜索源">
          <FormSelect
            title="搜索源"
            accessibilityLabel="搜索源"
            value={draft.providerId}
            options={WEB_SEARCH_PROVIDER_OPTIONS}
            disabled={disabled}
            onChange={chooseProvider}
          />
        </Field>
        <ApiKeyField draft={draft} disabled={disabled} onEdit={onEdit} />
        <View style={styles.buttons}>
          <AppButton
            {...button}
            icon="download"
            label={`一键导入 ${WEB_SEARCH_PROVIDER_LABELS[draft.providerId].short} 配置`}
            disabled={busy}
            loading={importing}
            onPress={props.onImport}
          />
          {draft.hasSavedKey && (
            <AppButton
              {...button}
              label={draft.clearKey ? "撤销清除" : "清除密钥"}
              selected={draft.clearKey}
              disabled={disabled}
              onPress={() => onEdit({ clearKey: !draft.clearKey })}
            />
          )}
          <AppButton
            {...button}
            icon="search"
            label="测试搜索"
            disabled={disabled}
            loading={testing}
            onPress={props.onTest}
          />
        </View>
      </View>
    </SettingsCard>
  );
}

/**
 * A new key and a pending clear exclude each other, so typing withdraws the clear: "abc" sends `{
 * keyText: "abc", clearKey: false }`. Blank input such as "  " trims to an empty string, whose
 * spread adds nothing, so a pending clear survives it. The text itself is passed on untrimmed.
 */
function ApiKeyField({
  draft: { keyText, clearKey, hasSavedKey, keySource },
  disabled,
  onEdit,
}: Pick<ServiceCardProps, "draft" | "onEdit"> & { readonly disabled: boolean }) {
  // A pending clear replaces the note on where the key comes from, and the placeholder then asks
  // for a key as if none were saved.
  const hint = clearKey ? "保存后将清除已保存的密钥。" : keySourceText(keySource, hasSavedKey);
  return (
    <Field label="API Key">
      <FieldInput
        secureTextEntry
        importantForAutofill="no"
        aria-label="联网搜索 API Key"
        placeholder={
          hasSavedKey && !clearKey ? "已保存，输入新密钥可替换" : "请输入联网搜索 API Key"
        }
        maxLength={WEB_SEARCH_API_KEY_MAX_LENGTH}
        editable={!disabled}
        value={keyText}
        onChangeText={(text) => onEdit({ keyText: text, ...(text.trim() && { clearKey: false }) })}
      />
      {hint !== undefined && <FieldNote>{hint}</FieldNote>}
    </Field>
  );
}
