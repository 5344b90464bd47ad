/*
 * Wraps the long text field with a counter and a warning for text over the limit. The parent owns
 * the text and its count.
 */
import { Text } from "react-native";
import { LongTextField } from "./long-text-field";
import { useStructureStyles } from "./styles";

interface WritingContextFieldProps {
  readonly label: string;
  /** The field's name for screen readers. */
  readonly accessibilityLabel: string;
  readonly placeholder: string;
  readonly text: string;
  /**
   * Supplied by the caller and not derived from `text` here, so both have to be updated together
   * or the hint and the warning go stale.
   */
  readonly count: number;
  /**
   * The limit itself is allowed: with 100, a count of 100 shows no warning and 101 does. No
   * maxLength is passed on, so saving an overlong text has to be prevented by the parent.
   */
  readonly maxCount: number;
  readonly editable: boolean;
  readonly onChange: (text: string) => void;
}

/** The field for a work's writing context, with its character count and limit. */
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
    <LongTextField
      label={label}
      hint={`${count} / ${maxCount} 字符`}
      aria-label={accessibilityLabel}
      placeholder={placeholder}
      spellCheck={false}
      editable={editable}
      value={text}
      onChangeText={onChange}
    >
      {count > maxCount && (
        <Text role="alert" style={styles.tooLong}>
          已超过最大字符数，请精简后保存。
        </Text>
      )}
    </LongTextField>
  );
}
