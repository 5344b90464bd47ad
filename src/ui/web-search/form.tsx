/*
 * Runs the web search settings form. The stored view comes in as a prop, the edits stay in local
 * state, and a draft computed from both on each render feeds the cards, which report back partial
 * edits. Saving sends the checked draft to the store and, if that succeeds, drops the edits so
 * that the form follows the stored view again. Until then the leave guard is told that there is
 * something to lose.
 */
import { useState } from "react";
import { isRunActive } from "@/application/busy-flags";
import type { WebSearchSettingsView } from "@/domain/web-search/settings";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useDropForm } from "@/ui/kit/modals/use-ask-to-leave";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useExclusiveTask } from "@/ui/models/use-exclusive-task";
import { useLeaveGuard } from "@/ui/settings/creation-defaults/use-leave-guard";
import { RunNotice } from "@/ui/settings/run-notice";
import { useGoBack } from "@/ui/settings/screen";
import { SettingsSection } from "@/ui/settings/section";
import { buildInput, draftOf, type WebSearchEdits } from "./draft";
import { KeyImportModal } from "./key-import-modal";
import { testSuccessText, WEB_SEARCH_PROVIDER_LABELS } from "./labels";
import { ParamsCard } from "./params-card";
import { ServiceCard } from "./service-card";
import { useKeyImport } from "./use-key-import";
import { useSucceeded } from "./use-succeeded";

/** The master switch is saved at once; everything else waits for the save button. */
export function WebSearchForm({ view }: { readonly view: WebSearchSettingsView }) {
  const pending = useAppStore((app) => app.webSearchPending);
  const actions = useAppStore((app) => app.webSearchActions);
  const { showError, showSuccess } = useAppToast();
  const succeeded = useSucceeded();
  const [edits, setEdits] = useState<WebSearchEdits>({});
  // Saving and testing are tracked apart, so a running test doesn't put the save button into its
  // loading state. Each value is null while its task is idle.
  const [saving, runSave] = useExclusiveTask<"save">();
  const [testing, runTest] = useExclusiveTask<"test">();
  const draft = draftOf(view, edits);
  const { providerId, typedKey, dirty } = draft;
  const isRunning = useAppStore(isRunActive);
  const dropForm = useDropForm();
  // The callback refers to `allowLeave`, the result of this very call, so it may run only after
  // the statement has finished. During a save it ignores the wish to leave; otherwise it hands
  // over a function that lets the same leave go through.
  const allowLeave = useLeaveGuard(dirty, useGoBack("/settings"), (leave) => {
    if (saving === null) dropForm(true, () => allowLeave(leave));
  });
  // Merges into the latest state, so two edits made in one event both survive and fields not named
  // keep their values.
  const edit = (changed: WebSearchEdits) => setEdits((before) => ({ ...before, ...changed }));
  const reset = () => setEdits({});
  // Compares with the stored provider, so picking another one in the form makes this false until
  // that choice is saved.
  const isInUse = view.enabled && view.activeProviderId === providerId;
  const keyImport = useKeyImport(providerId, isInUse, reset);

  const save = async () => {
    const built = buildInput(draft);
    // The first bad field stops the save before anything is sent, and the edits stay for
    // correction.
    if ("message" in built) return showError(built.message);
    // The edits are dropped only after success, so a failed save can be repeated without typing
    // everything again.
    if (!succeeded(await actions.save(built.input))) return;
    reset();
    showSuccess("联网搜索设置已保存。");
  };

  const test = async () => {
    // Uses the provider and key as they stand in the form, so a key can be tried before it is
    // saved. The number fields play no part and may be invalid.
    const outcome = await actions.test({ providerId, apiKey: typedKey });
    if (!succeeded(outcome)) return;
    showSuccess(testSuccessText(outcome.value.resultCount, outcome.value.elapsedMs));
  };

  return (
    <>
      <RunNotice locks="联网开关" />
      <SettingsSection label="搜索服务">
        <ServiceCard
          draft={draft}
          busy={pending}
          switchLocked={isRunning}
          importing={keyImport.busy}
          testing={testing !== null}
          onEdit={edit}
          onToggle={() => void actions.setEnabled(!view.enabled).then(succeeded)}
          onImport={keyImport.start}
          onTest={() => void runTest("test", test)}
        />
      </SettingsSection>
      <SettingsSection label="搜索参数">
        <ParamsCard draft={draft} disabled={pending} onEdit={edit} />
      </SettingsSection>
      <AppButton
        label="保存"
        accessibilityLabel={dirty ? "保存联网搜索设置" : "保存，没有未保存的改动"}
        disabled={!dirty || keyImport.busy}
        loading={saving !== null}
        onPress={() => void runSave("save", save)}
      />
      {keyImport.offer && (
        <KeyImportModal
          offer={keyImport.offer}
          providerName={WEB_SEARCH_PROVIDER_LABELS[providerId].short}
          onCancel={keyImport.cancel}
          onConfirm={keyImport.choose}
        />
      )}
    </>
  );
}
