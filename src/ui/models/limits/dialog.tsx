/*
 * Lets the author change how many tokens a model may handle and produce per request. Both fields
 * hold text while it is typed; confirming checks them together and either shows a warning or hands
 * the numbers to onSave. While a save runs or the caller reports busy, the fields, the buttons and
 * closing are all locked.
 */
import { useState } from "react";
import { resolveModelCapabilities } from "@/domain/models/capabilities";
import type { CustomModelConfig } from "@/domain/models/settings";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { Field, FieldInput, FieldNote } from "@/ui/models/field";
import { ModelFormDialog } from "@/ui/models/form-dialog";
import { useExclusiveTask } from "@/ui/models/use-exclusive-task";
import { type ModelLimits, validateModelLimits } from "./limits";

interface ModelAdvancedConfigDialogProps {
  readonly model: CustomModelConfig;
  /**
   * Locks the dialog from outside, in addition to the lock during its own save.
   */
  readonly busy: boolean;
  readonly onClose: () => void;
  /** The caller reports the result, and closes the dialog once the limits are saved. */
  readonly onSave: (limits: ModelLimits) => Promise<void>;
}

/** Sets a model's context window and output limit, starting from those that apply now. */
export function ModelAdvancedConfigDialog({
  model,
  busy,
  onClose,
  onSave,
}: ModelAdvancedConfigDialogProps) {
  const { showWarning } = useAppToast();
  // This is resolved on every render but serves only as the initial state, so a later change of
  // model doesn't overwrite what has been typed.
  const current = resolveModelCapabilities(model);
  // Kept as text, so that an emptied or half-typed field stays as the author left it.
  const [contextWindow, setContextWindow] = useState(String(current.contextWindow));
  const [maxTokens, setMaxTokens] = useState(String(current.maxTokens));
  const [running, runExclusive] = useExclusiveTask<"save">();
  const locked = busy || running !== null;

  const save = () => {
    const result = validateModelLimits(contextWindow, maxTokens);
    // A warning leaves the dialog open with the typed text, and nothing is saved.
    if ("warning" in result) showWarning(result.warning);
    else void runExclusive("save", () => onSave(result.limits));
  };

  // The maximum lengths of 8 and 7 characters just fit the largest accepted values, 10000000 and
  // 2000000.
  return (
    <ModelFormDialog
      title="高级配置"
      accessibilityLabel={`${model.label}的高级配置`}
      description={`设置“${model.label}”每次请求的容量。未单独设置时按模型目录或默认容量预填。`}
      maxWidth={460}
      confirmLabel="保存"
      disabled={locked}
      saving={running !== null}
      onConfirm={save}
      onClose={() => {
        // The disabled flag reaches only the two buttons, so closing through the card is stopped
        // here.
        if (!locked) onClose();
      }}
    >
      <Field label="上下文长度">
        <FieldInput
          aria-label="上下文长度"
          inputMode="numeric"
          maxLength={8}
          editable={!locked}
          value={contextWindow}
          onChangeText={setContextWindow}
        />
        <FieldNote>每次请求的总 Token 数，包含输入和输出。</FieldNote>
      </Field>
      <Field label="最大输出长度">
        <FieldInput
          aria-label="最大输出长度"
          inputMode="numeric"
          maxLength={7}
          editable={!locked}
          value={maxTokens}
          onChangeText={setMaxTokens}
        />
        <FieldNote>单次回复最多生成的 Token 数。</FieldNote>
      </Field>
    </ModelFormDialog>
  );
}
