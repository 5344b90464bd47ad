/*
 * Wraps a text input in a box with an icon, for the two fields of the search panel. The caller's
 * input props are passed through, while the props that define its behaviour are set here. Focus is
 * tracked in state because it drives both the border colour and whether focusing selects the old
 * text.
 */
import { type ComponentProps, type Ref, useState } from "react";
import { StyleSheet, TextInput, View } from "react-native";
import { AppIcon, type IconName } from "@/ui/kit/controls/app-icon";
import { radii, spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface SearchFieldProps extends ComponentProps<typeof TextInput> {
  readonly icon: IconName;
  readonly label: string;
  /**
   * A ref for the input has to come this way: a plain `ref` would land in the spread and be
   * overwritten.
   */
  readonly inputRef?: Ref<TextInput>;
}

/** The single-line input for the query or the replacement. */
export function SearchField({
  icon,
  label,
  inputRef,
  editable = true,
  ...field
}: SearchFieldProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const [focused, setFocused] = useState(false);
  // Props after `{...field}` win over the caller's, and those before it can be overridden.
  // Submitting keeps the focus, so pressing Enter repeatedly steps through the matches without
  // another tap.
  return (
    <View style={[styles.box, focused && styles.focused, !editable && styles.disabled]}>
      <AppIcon name={icon} size={16} color={colors.faint} />
      <TextInput
        disableFullscreenUI
        {...field}
        ref={inputRef}
        aria-label={label}
        aria-disabled={!editable}
        editable={editable}
        autoCapitalize="none"
        autoCorrect={false}
        returnKeyType="search"
        submitBehavior="submit"
        blurOnSubmit={false} // react-native-web's name for `submitBehavior`
        selectTextOnFocus={!focused} // or Android selects all again when the box changes its width
        placeholderTextColor={colors.faint}
        selectionColor={colors.primary}
        onFocus={() => setFocused(true)}
        onBlur={() => setFocused(false)}
        style={styles.input}
      />
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    box: {
      flex: 1,
      minWidth: 104,
      height: 36,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xxs,
      paddingHorizontal: spacing.xs,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.sm,
      backgroundColor: colors.canvas,
    },
    focused: { borderColor: colors.primary },
    disabled: { backgroundColor: colors.surfaceSelected },
    input: {
      flex: 1,
      minWidth: 0,
      height: "100%",
      padding: 0,
      fontSize: 14,
      color: colors.ink,
      outlineStyle: "solid", // the browser's default focus ring ignores the width
      outlineWidth: 0,
    },
  }),
);
