import type { ComponentProps } from "react";
import { View } from "react-native";
import { FieldLabel } from "./field-label";
import { FormTextInput } from "./text-input";

const MAX_TITLE_LENGTH = 256;

interface TitleFieldProps extends ComponentProps<typeof FormTextInput> {
  readonly label?: string;
}

/** The name field of a work or an entry; the keyboard's "done" key submits it. */
export function TitleField({ label = "作品名称", ...field }: TitleFieldProps) {
  return (
    <View>
      <FieldLabel hint={`最多 ${MAX_TITLE_LENGTH} 字`}>{label}</FieldLabel>
      <FormTextInput
        autoFocus
        autoCorrect
        autoCapitalize="sentences"
        maxLength={MAX_TITLE_LENGTH}
        returnKeyType="done"
        {...field}
      />
    </View>
  );
}
