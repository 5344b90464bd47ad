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
 * Takes the room that is left on its page, however long the text is. So the button that saves it
 * stays in sight: what is not saved is gone with the tab.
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
