/*
 * Runs the editing of a model configuration from the first keystroke to test or save. The draft,
 * the typed key and the ticked models are held here, and the field groups below send their changes
 * back up. A change of service, model id or key drops the fetched listing, since it no longer
 * matches the form. Test and save share one path that validates first and then runs the task, and
 * leaving with unsaved input asks for confirmation.
 */
import { useState } from "react";
import { Keyboard, Text, View } from "react-native";
import type { ModelActions } from "@/application/models/actions";
import type { CustomModelConfig } from "@/domain/models/settings";
import type { ModelBatchEntry } from "@/domain/models/settings-changes";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useExclusiveTask } from "@/ui/models/use-exclusive-task";
import { type Leave, useLeaveGuard } from "@/ui/settings/creation-defaults/use-leave-guard";
import { useGoBack } from "@/ui/settings/screen";
import { ModelAgentFields } from "./agent-fields";
import { createModelDraft, type ModelDraft } from "./draft";
import { ModelIdentityFields } from "./identity-fields";
import { ModelParameterFields } from "./parameter-fields";
import { modelsWithIds } from "./remote-model-select";
import { useEditorStyles } from "./styles";
import {
  isServiceUnchanged,
  missingListingInput,
  prepareModelConfig,
  requestApiKey,
} from "./submission";
import { useModelCatalog } from "./use-model-catalog";

interface ModelEditorProps {
  /** As stored, or the starting values of a new configuration. */
  readonly model: CustomModelConfig;
  readonly isNew: boolean;
  /**
   * Says that a key is saved for this model, not yet that it fits the service now entered in the
   * form.
   */
  readonly credentialConfigured: boolean;
  readonly disabled: boolean;
  readonly knownUserProviders: readonly string[];
  readonly onCancel: () => void;
  readonly onDeleteKey: () => void;
  readonly onListRemoteModels: ModelActions["listRemoteModels"];
  readonly onTest: (config: CustomModelConfig, apiKey?: string) => Promise<void>;
  readonly onSave: (
    config: CustomModelConfig,
    apiKey?: string,
    batch?: readonly ModelBatchEntry[],
  ) => Promise<void>;
}

/** The form for one configuration, or for several of one service picked from its model list. */
export function ModelEditor({
  model,
  isNew,
  credentialConfigured,
  disabled,
  knownUserProviders,
  onCancel,
  onDeleteKey,
  onListRemoteModels,
  onTest,
  onSave,
}: ModelEditorProps) {
  const styles = useEditorStyles();
  const { showError, showInfo, showWarning } = useAppToast();
  const createModelConfigId = useAppStore((app) => app.createModelConfigId);
  // Kept in state so its reference stays the same across renders, which the change check below
  // relies on. A later change of the `model` prop doesn't reset the form.
  const [initialDraft] = useState(() => createModelDraft(model));
  const [draft, setDraft] = useState(initialDraft);
  // Held apart from the draft, so the key doesn't travel with the draft through the field
  // callbacks.
  const [typedKey, setTypedKey] = useState("");
  const [tickedIds, setTickedIds] = useState<readonly string[]>([]);
  const [running, runExclusive] = useExclusiveTask<"test" | "save">();
  const catalog = useModelCatalog({
    list: onListRemoteModels,
    onError: showError,
    // An empty listing leaves the ticks as they are. Otherwise the id already in the draft is
    // ticked if it is listed, and nothing is ticked if it isn't.
    onResult: (models) => {
      if (models.length === 0) showInfo("当前接口没有返回可用模型，请手动输入模型 ID。");
      else setTickedIds(modelsWithIds(models, [draft.modelId]).map(({ id }) => id));
    },
  });

  // Compares with the stored model, not with the previous draft: going back to the stored service
  // makes the saved key apply again.
  const savedKeyApplies = credentialConfigured && isServiceUnchanged(model, draft);
  // Null means that there is no listing and the typed id counts. An empty array means a listing
  // with nothing ticked, which is a different state for `prepareModelConfig` and the save button.
  const tickedModels = catalog.models.length > 0 ? modelsWithIds(catalog.models, tickedIds) : null;
  const input = { draft, typedKey, savedKeyApplies, tickedModels };
  const busy = disabled || running !== null;

  const confirm = useConfirm();
  // The tick set for the draft's own id is no edit. With "a" in the draft, ticks of "a" alone give
  // false, and "a" with "b" gives true.
  const hasPicked = tickedIds.some((id) => id !== draft.modelId);
  // Drafts are compared by reference, so text that was typed and then deleted still counts as a
  // change.
  const isChanged = draft !== initialDraft || typedKey !== "" || hasPicked;
  // No question is asked while a save is running. The callback may name `askToLeave` before its
  // declaration because it runs later.
  const allowLeave = useLeaveGuard(isChanged, useGoBack("/settings"), (leave) => {
    if (running !== "save") void askToLeave(leave);
  });
  // Also serves the cancel button, which passes `onCancel` as the way to leave.
  const askToLeave = async (leave: Leave) => {
    const drops = await confirm({
      title: "放弃未保存的填写？",
      message: "填写的模型配置和 API Key 尚未保存，离开后需要重新填写。",
      confirmLabel: "放弃填写",
      destructive: true,
    });
    if (drops) allowLeave(leave);
  };

  // Listing and ticks go together: ticks left behind would still count as unsaved picks in
  // `hasPicked`.
  const dropListing = () => {
    catalog.invalidate();
    setTickedIds([]);
  };
  // Compares with the current draft, so these checks come before it is replaced. A new provider
  // also empties the typed key, which was meant for the earlier one. A change of API or address
  // alone keeps the key.
  const changeDraft = (next: ModelDraft) => {
    if (!isServiceUnchanged(draft, next) || next.modelId !== draft.modelId) dropListing();
    if (next.provider !== draft.provider) setTypedKey("");
    setDraft(next);
  };
  // The listing was fetched with the earlier key, so it is dropped even when a single character
  // changes.
  const changeKey = (text: string) => {
    dropListing();
    setTypedKey(text);
  };

  // Sends just the config id and the service fields, so a listing can be fetched before a model id
  // is entered, as long as `missingListingInput` finds nothing missing.
  const fetchModels = () => {
    const missing = missingListingInput(draft, typedKey, savedKeyApplies);
    if (missing !== null) return showError(missing);
    const { id: modelConfigId, provider, api, baseUrl } = draft;
    void catalog.fetchModels({ modelConfigId, provider, api, baseUrl }, requestApiKey(input));
  };

  // Refuses while a listing is on its way, because its result would change the ticks. The
  // configuration is prepared once, at the press, and the keyboard stays up when that fails so the
  // input can be corrected.
  const submit = (name: "test" | "save", task: (config: CustomModelConfig) => Promise<void>) => {
    if (catalog.isListing) return showInfo("正在拉取模型列表，请完成后再操作。");
    const prepared = prepareModelConfig(input);
    if ("error" in prepared) return showError(prepared.error);
    Keyboard.dismiss();
    void runExclusive(name, () => task(prepared.config));
  };
  // Test and save pass the key differently. A test uses the key `requestApiKey` picks for the
  // form, while a save hands over the typed key alone, with blank text sent as undefined.
  const test = (config: CustomModelConfig) => onTest(config, requestApiKey(input));
  // A ticked model gets a fresh configuration id, even when it is the only one. Without a listing
  // the batch argument is undefined.
  const save = (config: CustomModelConfig) =>
    onSave(
      { ...config, label: draft.label.trim() }, // left empty, each model is named after its own id
      typedKey.trim() || undefined,
      tickedModels?.map((remote) => ({ configId: createModelConfigId(), model: remote })),
    );

  // The three field groups share these props, so their draft changes all pass through
  // `changeDraft` and its checks.
  const fields = { draft, busy, onChange: changeDraft };
  return (
    <View style={styles.editor}>
      <View style={styles.row}>
        <Text role="heading" aria-level={2} style={styles.title}>
          {isNew ? "添加模型" : "编辑模型"}
        </Text>
        <AppButton
          compact
          label="取消"
          tone="ghost"
          busy={running === "save"}
          onPress={() => (isChanged ? void askToLeave(onCancel) : onCancel())}
        />
      </View>
      <ModelIdentityFields
        {...fields}
        apiKey={typedKey}
        credentialConfigured={savedKeyApplies}
        knownUserProviders={knownUserProviders}
        remoteModels={catalog.models}
        resultVersion={catalog.resultVersion}
        isListing={catalog.isListing}
        selectedIds={tickedIds}
        onApiKeyChange={changeKey}
        onFetchModels={fetchModels}
        onSelectModels={setTickedIds}
        onUseManualModelId={dropListing}
      />
      <ModelAgentFields {...fields} />
      <ModelParameterFields {...fields} onWarning={showWarning} />
      {credentialConfigured && (
        <AppButton
          compact
          label="清除已保存密钥"
          tone="danger"
          busy={busy}
          style={styles.deleteKeyButton}
          onPress={onDeleteKey}
        />
      )}
      <View style={styles.actions}>
        <AppButton
          label="测试当前填写"
          tone="secondary"
          busy={busy}
          loading={running === "test"}
          style={styles.action}
          onPress={() => submit("test", test)}
        />
        <AppButton
          label={tickedModels ? `批量应用到配置（${tickedModels.length}）` : "应用到配置"}
          busy={busy}
          loading={running === "save"}
          style={styles.action}
          onPress={() => submit("save", save)}
        />
      </View>
    </View>
  );
}
