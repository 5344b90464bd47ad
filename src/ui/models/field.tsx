/*
 * Building blocks for the model forms: a labelled field, a text input with defaults for exact
 * typing, and a small note. They keep no state, and values and handlers pass straight through to
 * the input. Only the note's colour is read from the theme during rendering; the other styles here
 * are static.
 */
import type { ComponentProps, ReactNode } from "react";
import { StyleSheet, Text, View } from "react-native";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";

interface FieldProps {
  readonly label: string;
  readonly hint?: string;
  readonly children: ReactNode;
}

/** A label above its controls and notes. */
export function Field({ label, hint, children }: FieldProps) {
  return (
    <View>
      <FieldLabel hint={hint}>{label}</FieldLabel>
      <View style={styles.controls}>{children}</View>
    </View>
  );
}

/** A text input that lines up with the selects. By default the keyboard changes nothing typed. */
export function FieldInput(input: ComponentProps<typeof FormTextInput>) {
  // The caller's props are spread last, so they can replace each of these defaults. A frameStyle
  // passed in replaces the one here instead of merging with it.
  return (
    <FormTextInput
      autoCapitalize="none"
      autoComplete="off"
      autoCorrect={false}
      spellCheck={false}
      frameStyle={styles.focusFrame}
      {...input}
    />
  );
}

interface FieldNoteProps {
  readonly children: string;
  readonly tone?: "muted" | "warning";
}

export function FieldNote({ children, tone = "muted" }: FieldNoteProps) {
  const { colors } = useTheme();
  // The tone doubles as a key of the theme's colours, so a new tone needs a colour of that name.
  return <Text style={[styles.note, { color: colors[tone] }]}>{children}</Text>;
}

const styles = StyleSheet.create({
  controls: { gap: spacing.sm },
  note: { ...typography.caption, fontSize: 11, fontWeight: "400" },
  focusFrame: { margin: -2 },
});
