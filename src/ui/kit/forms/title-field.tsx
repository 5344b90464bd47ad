import type { ComponentProps } from "react";
import { View } from "react-native";
import { FieldLabel } from "./field-label";
import { FormTextInput } from "./text-input";

const MAX_TITLE_LENGTH = 256;

interface TitleFieldProps extends ComponentProps<typeof FormTextInput> {
  readonly label?: string;
}

/** Where a work or a part of it gets its name; the keyboard's "done" submits it. */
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
