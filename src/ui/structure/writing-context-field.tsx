import { Text, View } from "react-native";
import { FieldLabel } from "@/ui/kit/field-label";
import { FormTextInput } from "@/ui/kit/form-text-input";
import { useStructureStyles } from "./structure-styles";

interface WritingContextFieldProps {
  readonly label: string;
  /** What the field is called when it is spoken. */
  readonly accessibilityLabel: string;
  readonly placeholder: string;
  readonly text: string;
  readonly count: number;
  readonly maxCount: number;
  readonly editable: boolean;
  readonly onChange: (text: string) => void;
}

/** Takes what the agents are told about a work, and says how much room is left. */
export function WritingContextField({
  label,
  accessibilityLabel,
  placeholder,
  text,
  count,
  maxCount,
  editable,
  onChange,
}: WritingContextFieldProps) {
  const styles = useStructureStyles();
  return (
    <View>
      <FieldLabel hint={`${count} / ${maxCount} 字符`}>{label}</FieldLabel>
      <FormTextInput
        multiline
        aria-label={accessibilityLabel}
        placeholder={placeholder}
        spellCheck={false}
        editable={editable}
        value={text}
        onChangeText={onChange}
        style={styles.writingContextInput}
      />
      {count > maxCount && (
        <Text role="alert" style={styles.tooLong}>
          已超过最大字符数，请精简后保存。
        </Text>
      )}
    </View>
  );
}
