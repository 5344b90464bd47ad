/*
 * Two warning lines for the library editor that share one danger style. One parses the current
 * text of the open document and disappears once it is a valid skill; the other shows a fixed
 * message.
 */
import { StyleSheet, Text } from "react-native";
import { parseSkillMarkdown } from "@/domain/catalog/skill-markdown";
import { DAMAGED_TEXT } from "@/domain/core/text/damaged-text";
import { useContent } from "@/ui/editor/edited-text";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { libraryText } from "./text";

/** Says, as the author types, why the agents can't use the text as a skill. */
export function SkillFormatNotice() {
  const styles = useStyles();
  const skill = parseSkillMarkdown(useContent(libraryText));
  if (skill.valid) return null;
  return <Text style={styles.problem}>{`${skill.message}，请编辑后再使用此技能。`}</Text>;
}

/**
 * Checks nothing itself, so the caller must mount it just for a damaged document.
 */
export function DamagedTextNotice() {
  const styles = useStyles();
  return <Text style={styles.problem}>{DAMAGED_TEXT}</Text>;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    problem: {
      ...typography.micro,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.sm,
      color: colors.danger,
    },
  }),
);
