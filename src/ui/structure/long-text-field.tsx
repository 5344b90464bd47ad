import type { ComponentProps, ReactNode } from "react";
import { StyleSheet, View } from "react-native";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormTextInput } from "@/ui/kit/forms/text-input";

interface LongTextFieldProps extends ComponentProps<typeof FormTextInput> {
  readonly label: string;
  readonly hint: string;
  /** Below the text. */
  readonly children?: ReactNode;
}

/**
 * Fills the remaining height and scrolls inside, so that the save button stays visible: unsaved
 * text is lost when the tab changes.
 */
export function LongTextField({ label, hint, children, ...field }: LongTextFieldProps) {
  return (
    <View style={layout.field}>
      <FieldLabel hint={hint}>{label}</FieldLabel>
      <FormTextInput multiline frameStyle={layout.field} style={layout.text} {...field} />
      {children}
    </View>
  );
}

const layout = StyleSheet.create({
  field: { flexGrow: 1 },
  text: { height: 104, flexGrow: 1, lineHeight: 20, textAlignVertical: "top" },
});
