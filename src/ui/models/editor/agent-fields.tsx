/*
 * Offers the choice of tool schema profile and writes it into a copy of the model draft, which
 * goes to the caller through `onChange`.
 */
import { TOOL_SCHEMA_PROFILE_OPTIONS } from "@/domain/models/options";
import { FormSelect } from "@/ui/kit/forms/select";
import { Field, FieldNote } from "@/ui/models/field";
import type { DraftFieldsProps } from "./draft";

export function ModelAgentFields({ draft, busy, onChange }: DraftFieldsProps) {
  // Any value but the two named profiles is stored as an empty string, which the select shows as
  // "auto".
  const choose = (value: string) => {
    const toolSchemaProfile = value === "native" || value === "portable" ? value : "";
    onChange({ ...draft, toolSchemaProfile });
  };
  return (
    <Field label="工具结构">
      <FormSelect
        title="工具结构"
        accessibilityLabel="选择工具结构兼容模式"
        options={TOOL_SCHEMA_PROFILE_OPTIONS}
        value={draft.toolSchemaProfile || "auto"}
        busy={busy}
        onChange={choose}
      />
      <FieldNote>只调整工具参数的传输兼容性，不改变读取范围或写入审批权限。</FieldNote>
    </Field>
  );
}
