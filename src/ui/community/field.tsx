/*
 * Puts a label with an optional hint above a form text input. All other props go to the input,
 * spread after `aria-label`, so a caller's own value wins there, even an explicit undefined.
 */
import type { ComponentProps } from "react";
import { View } from "react-native";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useMarketplaceStyles } from "./styles";

type TextFieldProps = ComponentProps<typeof FormTextInput> & {
  /** Also the accessibility label, unless `aria-label` is given. */
  readonly label: string;
  readonly hint?: string | undefined;
};

export function TextField({ label, hint, ...input }: TextFieldProps) {
  const styles = useMarketplaceStyles();
  return (
    <View style={styles.field}>
      <FieldLabel hint={hint}>{label}</FieldLabel>
      <FormTextInput aria-label={label} {...input} />
    </View>
  );
}
