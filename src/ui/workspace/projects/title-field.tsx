/*
 * Renders the labelled input for a work's title. The caller's props are spread last, so they
 * override the defaults set here, the length limit included.
 */
import type { ComponentProps } from "react";
import { View } from "react-native";
import { FieldLabel } from "@/ui/kit/field-label";
import { FormTextInput } from "@/ui/kit/form-text-input";

/**
 * Used for both the visible hint and the input's default limit.
 */
const MAX_TITLE_LENGTH = 256;

/** Where a work gets its name; the keyboard's "done" submits it. */
export function TitleField(field: ComponentProps<typeof FormTextInput>) {
  return (
    <View>
      <FieldLabel hint={`最多 ${MAX_TITLE_LENGTH} 字`}>作品名称</FieldLabel>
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
