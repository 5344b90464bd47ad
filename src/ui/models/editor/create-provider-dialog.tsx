/*
 * Asks for the name of a new provider and hands it to the caller. The text lives in this
 * component's state, so it is lost when the dialog unmounts.
 */
import { useState } from "react";
import { Field, FieldInput } from "@/ui/models/field";
import { ModelFormDialog } from "@/ui/models/form-dialog";
import { CUSTOM_PROVIDER_NAME_MAX } from "./custom-providers";

interface CreateCustomProviderDialogProps {
  readonly onClose: () => void;
  /** Gets the name as typed; checking it is the caller's work. */
  readonly onSubmit: (name: string) => void;
}

export function CreateCustomProviderDialog({ onClose, onSubmit }: CreateCustomProviderDialogProps) {
  const [name, setName] = useState("");
  // Shared by the confirm button and the keyboard's done key. The input limits the length of the
  // raw text, but an empty name still gets through to the caller.
  const submit = () => onSubmit(name);
  return (
    <ModelFormDialog
      title="新建提供商"
      description="名称用于列表分组和再次选择，API 类型与地址仍按每个模型填写。"
      maxWidth={360}
      confirmLabel="创建"
      onConfirm={submit}
      onClose={onClose}
    >
      <Field label="名称">
        <FieldInput
          autoFocus
          autoCorrect // some keyboards offer no pinyin candidates without it
          aria-label="提供商名称"
          placeholder="例如：硅基流动"
          maxLength={CUSTOM_PROVIDER_NAME_MAX}
          returnKeyType="done"
          value={name}
          onChangeText={setName}
          onSubmitEditing={submit}
        />
      </Field>
    </ModelFormDialog>
  );
}
