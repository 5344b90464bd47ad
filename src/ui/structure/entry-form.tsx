import { type ReactNode, useState } from "react";
import { Text, View } from "react-native";
import { FormActions } from "@/ui/kit/forms/actions";
import { TitleField } from "@/ui/kit/forms/title-field";
import { useAskToLeave } from "@/ui/kit/modals/use-ask-to-leave";
import { StructurePage } from "./page";
import { useStructureStyles } from "./styles";

interface StructureEntryFormProps {
  /** The display name of this kind of entry. */
  readonly kind: string;
  readonly description: string;
  /** The title of the edited entry; undefined when creating one. */
  readonly initialTitle: string | undefined;
  /** Whether the extra fields are valid. */
  readonly valid?: boolean;
  readonly pending: boolean;
  readonly onCancel: () => void;
  /** Receives the trimmed title. */
  readonly onSubmit: (title: string) => void;
  /** Extra fields, below the title. */
  readonly children?: ReactNode;
}

/** The form that covers a list while one of its entries is created or edited. */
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
  const askToLeave = useAskToLeave();
  const canSave = title !== "" && valid;
  const submit = () => {
    if (canSave && !pending) onSubmit(title);
  };
  return (
    <StructurePage>
      <View style={styles.formHeading}>
        <Text role="heading" style={styles.formTitle}>
          {initialTitle === undefined ? "新建" : "编辑"}
          {kind}
        </Text>
        <Text style={styles.formDescription}>{description}</Text>
      </View>
      <TitleField
        label="名称"
        aria-label={`${kind}名称`}
        editable={!pending}
        value={text}
        onChangeText={setText}
        onSubmitEditing={children ? undefined : submit} // "done" leads on to the other fields
      />
      {children}
      <FormActions
        confirmLabel="保存"
        disabled={!canSave}
        pending={pending}
        onConfirm={submit}
        onCancel={() => askToLeave(onCancel)}
      />
    </StructurePage>
  );
}
