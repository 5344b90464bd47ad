/*
 * Draws the fields that say which model is meant and how to reach it: name, provider, model id,
 * API, address and key. The values come from the parent, and edits go back as a whole new draft,
 * except the key and the ticked models, which have callbacks of their own. The model id field
 * switches between a text input and a picker, depending on whether a listing is present.
 */
import { View } from "react-native";
import { MODEL_API_OPTIONS } from "@/domain/models/options";
import { modelRequiresApiKey } from "@/domain/models/readiness";
import type { RemoteModel } from "@/domain/models/remote-list";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormSelect } from "@/ui/kit/forms/select";
import { Field, FieldInput, FieldNote } from "@/ui/models/field";
import { chooseApi, type DraftFieldsProps } from "./draft";
import { endpointHint } from "./endpoint-hint";
import { ProviderField, type ProviderFieldProps } from "./provider-field";
import { RemoteModelMultiSelect } from "./remote-model-select";
import { useEditorStyles } from "./styles";

interface ModelIdFieldProps extends DraftFieldsProps {
  readonly remoteModels: readonly RemoteModel[];
  /**
   * The confirmed ticks, which are separate from `draft.modelId`: confirming the picker doesn't
   * write to the draft.
   */
  readonly selectedIds: readonly string[];
  /**
   * Has to change with a new listing, because it serves as the picker's key.
   */
  readonly resultVersion: number;
  readonly isListing: boolean;
  readonly onSelectModels: (ids: readonly string[]) => void;
  readonly onFetchModels: () => void;
  /**
   * Called when the picker is left for typing. The parent is expected to empty `remoteModels`, as
   * that is what brings the text input back.
   */
  readonly onUseManualModelId: () => void;
}

interface ApiKeyFieldProps extends DraftFieldsProps {
  /** As typed in this editor. A saved key is never loaded into the form. */
  readonly apiKey: string;
  /** A key is saved, and for the service that the draft names. */
  readonly credentialConfigured: boolean;
  readonly onApiKeyChange: (apiKey: string) => void;
}

/**
 * Takes the props of its three parts as one object and spreads it into them, so a new prop of a
 * part must also be passed by the editor.
 */
export function ModelIdentityFields(
  fields: ProviderFieldProps & ModelIdFieldProps & ApiKeyFieldProps,
) {
  const { draft, busy, onChange } = fields;
  // Worked out anew on each render, so the warning follows the address as it is typed. It is just
  // a note and blocks no input.
  const addressHint = endpointHint(draft.baseUrl);
  // The select reports a plain string. Looking it up in the options narrows it to a known API, and
  // an unknown value is ignored. A choice also empties the model id through `chooseApi`.
  const changeApi = (chosen: string) => {
    const option = MODEL_API_OPTIONS.find(({ value }) => value === chosen);
    if (option) onChange(chooseApi(draft, option.value));
  };
  return (
    <>
      <Field label="名称">
        <FieldInput
          autoCorrect // some keyboards offer no pinyin candidates without it
          aria-label="模型名称"
          placeholder="例如：OpenAI 写作，留空则使用模型 ID"
          editable={!busy}
          value={draft.label}
          onChangeText={(label) => onChange({ ...draft, label })}
        />
      </Field>
      <ProviderField {...fields} />
      <ModelIdField {...fields} />
      <Field label="API 类型">
        <FormSelect
          title="API 类型"
          accessibilityLabel="选择 API 类型"
          options={MODEL_API_OPTIONS}
          value={draft.api}
          busy={busy}
          onChange={changeApi}
        />
      </Field>
      <Field label="API 地址">
        <FieldInput
          aria-label="API 地址"
          placeholder="https://api.example.com/v1"
          inputMode="url"
          editable={!busy}
          value={draft.baseUrl}
          onChangeText={(baseUrl) => onChange({ ...draft, baseUrl })}
        />
        {addressHint !== null && <FieldNote tone="warning">{addressHint}</FieldNote>}
      </Field>
      <ApiKeyField {...fields} />
    </>
  );
}

/**
 * The fetch button stays beside both forms of the field, so a listing can be fetched again while
 * the picker is shown. `listing` gathers the props that the draft has no part in.
 */
function ModelIdField({ draft, busy, onChange, ...listing }: ModelIdFieldProps) {
  const styles = useEditorStyles();
  return (
    <Field label="模型 ID">
      <View style={styles.row}>
        <View style={styles.fill}>
          {listing.remoteModels.length > 0 ? (
            <RemoteModelMultiSelect
              key={listing.resultVersion} // each new listing opens the picker afresh
              initiallyOpen
              models={listing.remoteModels}
              selectedIds={listing.selectedIds}
              busy={busy}
              onChange={listing.onSelectModels}
              onManual={listing.onUseManualModelId}
            />
          ) : (
            <FieldInput
              aria-label="模型 ID"
              placeholder="服务商提供的模型 ID"
              editable={!busy}
              value={draft.modelId}
              onChangeText={(modelId) => onChange({ ...draft, modelId })}
            />
          )}
        </View>
        <AppButton
          compact
          label="拉取"
          tone="secondary"
          busy={busy}
          loading={listing.isListing}
          style={styles.fetchButton}
          onPress={listing.onFetchModels}
        />
      </View>
    </Field>
  );
}

/**
 * A saved key shows up as placeholder dots, never as the value, so an empty value means that
 * nothing was typed.
 */
function ApiKeyField({
  draft,
  busy,
  apiKey,
  credentialConfigured,
  onApiKeyChange,
}: ApiKeyFieldProps) {
  // Shown only if no saved key applies; otherwise the hint says that a blank field keeps the saved
  // key.
  const need = modelRequiresApiKey(draft.provider) ? "必填" : "可选";
  return (
    <Field label="API Key" hint={credentialConfigured ? "留空保留已保存密钥" : need}>
      <FieldInput
        secureTextEntry
        importantForAutofill="no"
        aria-label="API Key"
        placeholder={credentialConfigured ? "••••••••••••••••" : "输入 API Key"}
        editable={!busy}
        value={apiKey}
        onChangeText={onApiKeyChange}
      />
    </Field>
  );
}
