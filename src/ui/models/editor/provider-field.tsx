/*
 * Lets the user pick a provider or name a new one. Names created here are held in local state, so
 * they stay selectable while this field is mounted, even after another provider is picked. Both
 * ways end in `chooseProvider`, which decides what else in the draft changes.
 */
import { useState } from "react";
import { MODEL_PROVIDER_OPTIONS } from "@/domain/models/providers";
import { FormSelect } from "@/ui/kit/forms/select";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { Field } from "@/ui/models/field";
import { CreateCustomProviderDialog } from "./create-provider-dialog";
import { mergeProviderSelectOptions, resolveCustomProviderName } from "./custom-providers";
import { chooseProvider, type DraftFieldsProps } from "./draft";

export interface ProviderFieldProps extends DraftFieldsProps {
  /** The custom providers of the saved models. */
  readonly knownUserProviders: readonly string[];
}

export function ProviderField({ draft, busy, onChange, knownUserProviders }: ProviderFieldProps) {
  const { showWarning } = useAppToast();
  const [createdProviders, setCreatedProviders] = useState<readonly string[]>([]);
  const [isCreating, setCreating] = useState(false);
  // The draft's own provider is added so that the select has an option for its current value, even
  // if no saved model uses it.
  const providers = [...knownUserProviders, ...createdProviders, draft.provider];

  // An invalid name returns early, which leaves the dialog open for another try. The set keeps a
  // name that is created twice from being stored twice.
  const create = (name: string) => {
    const result = resolveCustomProviderName(name, MODEL_PROVIDER_OPTIONS);
    if (result.status === "invalid") return showWarning(result.message);
    setCreatedProviders([...new Set([...createdProviders, result.provider])]);
    onChange(chooseProvider(draft, result.provider));
    setCreating(false);
  };

  return (
    <Field label="Provider">
      <FormSelect
        title="Provider"
        accessibilityLabel="选择 Provider"
        options={mergeProviderSelectOptions(MODEL_PROVIDER_OPTIONS, providers)}
        value={draft.provider}
        busy={busy}
        onChange={(provider) => onChange(chooseProvider(draft, provider))}
        footerLabel="新建提供商"
        onFooterPress={() => setCreating(true)}
      />
      {isCreating && (
        <CreateCustomProviderDialog onClose={() => setCreating(false)} onSubmit={create} />
      )}
    </Field>
  );
}
