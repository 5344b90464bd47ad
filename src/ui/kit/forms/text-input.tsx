/*
 * Wraps React Native's text input in a frame and keeps one piece of state, whether the field has
 * focus, which picks the focused styles for both the frame and the input. The caller's remaining
 * props are spread after the defaults and before the wrapped handlers, so they can replace the
 * placeholder colour but not the focus tracking.
 */
import { type ComponentProps, type Ref, useState } from "react";
import { TextInput, View, type ViewStyle } from "react-native";
import { useComponentTheme } from "@/ui/kit/component-theme";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { growingField } from "./growing-field";

/** The platform's text field in a frame that shows the focus. */
export function FormTextInput({
  onFocus,
  onBlur,
  onChangeText,
  style,
  frameStyle,
  ...field
}: ComponentProps<typeof TextInput> & {
  readonly frameStyle?: ViewStyle;
  readonly ref?: Ref<TextInput>;
}) {
  const { colors, styles } = useComponentTheme();
  const [focused, setFocused] = useState(false);
  const { showWarning } = useAppToast();
  // With no limit given the maximum is infinity, which no text length reaches, so the warning
  // below stays silent.
  const { multiline, maxLength = Number.POSITIVE_INFINITY } = field;
  return (
    <View style={[styles.inputFrame, frameStyle, focused && styles.inputFrameFocused]}>
      <TextInput
        disableFullscreenUI
        placeholderTextColor={colors.faint}
        {...field}
        onChangeText={(text) => {
          onChangeText?.(text);
          // The field has cut off the rest of what was pasted.
          if (multiline && text.length >= maxLength) {
            showWarning(`最多 ${maxLength.toLocaleString()} 字符，多出的部分放不进来。`);
          }
        }}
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
