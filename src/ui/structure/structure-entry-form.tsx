import { type ReactNode, useState } from "react";
import { ScrollView, Text, View } from "react-native";
import { FieldLabel } from "@/ui/kit/field-label";
import { FormActions } from "@/ui/kit/form-actions";
import { FormTextInput } from "@/ui/kit/form-text-input";
import { useStructureStyles } from "./structure-styles";

interface StructureEntryFormProps {
  /** What such an entry is called. */
  readonly kind: string;
  readonly description: string;
  /** The name of the edited entry; nothing for a new one. */
  readonly initialTitle: string | undefined;
  /** Whether the further fields can be saved as they are. */
  readonly valid?: boolean;
  readonly pending: boolean;
  readonly onCancel: () => void;
  /** Gets the name without the blanks around it. */
  readonly onSubmit: (title: string) => void;
  /** Further fields, below the name. */
  readonly children?: ReactNode;
}

const MAX_TITLE_LENGTH = 256;

/** Takes the place of a list while one of its entries is made or edited. */
export function StructureEntryForm({
  kind,
  description,
  initialTitle,
  valid = true,
  pending,
  onCancel,
  onSubmit,
  children,
}: StructureEntryFormProps) {
  const styles = useStructureStyles();
  const [text, setText] = useState(initialTitle ?? "");
  const title = text.trim();
  const canSave = title !== "" && valid;
  const submit = () => {
    if (canSave && !pending) onSubmit(title);
  };
  return (
    <ScrollView
      keyboardShouldPersistTaps="handled"
      style={styles.content}
      contentContainerStyle={styles.form}
    >
      <View style={styles.formHeading}>
        <Text role="heading" style={styles.formTitle}>
          {initialTitle === undefined ? "新建" : "编辑"}
          {kind}
        </Text>
        <Text style={styles.formDescription}>{description}</Text>
      </View>
      <View>
        <FieldLabel hint={`最多 ${MAX_TITLE_LENGTH} 字`}>名称</FieldLabel>
        <FormTextInput
          autoFocus
          aria-label={`${kind}名称`}
          maxLength={MAX_TITLE_LENGTH}
          returnKeyType="done"
          editable={!pending}
          value={text}
          onChangeText={setText}
          onSubmitEditing={submit}
        />
      </View>
      {children}
      <FormActions
        confirmLabel="保存"
        disabled={!canSave}
        pending={pending}
        onConfirm={submit}
        onCancel={onCancel}
      />
    </ScrollView>
  );
}
