import { type ComponentProps, type Ref, useState } from "react";
import { TextInput, View, type ViewStyle } from "react-native";
import { useComponentTheme } from "@/ui/kit/component-theme";
import { growingField } from "./growing-field";

/** The platform's text field in a frame that shows the focus. */
export function FormTextInput({
  onFocus,
  onBlur,
  style,
  frameStyle,
  ...field
}: ComponentProps<typeof TextInput> & {
  readonly frameStyle?: ViewStyle;
  readonly ref?: Ref<TextInput>;
}) {
  const { colors, styles } = useComponentTheme();
  const [focused, setFocused] = useState(false);
  return (
    <View style={[styles.inputFrame, frameStyle, focused && styles.inputFrameFocused]}>
      <TextInput
        disableFullscreenUI
        placeholderTextColor={colors.faint}
        {...field}
        onFocus={(event) => {
          setFocused(true);
          onFocus?.(event);
        }}
        onBlur={(event) => {
          setFocused(false);
          onBlur?.(event);
        }}
        style={[
          styles.input,
          field.multiline && growingField,
          style,
          focused && styles.inputFocused,
        ]}
      />
    </View>
  );
}
