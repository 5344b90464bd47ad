import { StyleSheet, Text, View } from "react-native";
import { type LibrarySelection, sameLibrarySelection } from "@/domain/catalog/library/selection";
import { parseSkillMarkdown } from "@/domain/catalog/skill-markdown";
import { DAMAGED_TEXT } from "@/domain/core/text/damaged-text";
import { currentState, useAppStore } from "@/ui/app-store";
import { useContent } from "@/ui/editor/edited-text";
import { AppButton } from "@/ui/kit/controls/app-button";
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

export function DamagedTextNotice() {
  const styles = useStyles();
  return <Text style={styles.problem}>{DAMAGED_TEXT}</Text>;
}

interface KeptDraftNoticeProps {
  readonly selection: LibrarySelection;
  readonly disabled: boolean;
  /** Puts the text into the editor as one edit, so that an undo brings back the stored one. */
  readonly onRestore: (text: string) => void;
}

/** Offers the author's text that a reopen has replaced by the stored one. */
export function KeptDraftNotice({ selection, disabled, onRestore }: KeptDraftNoticeProps) {
  const styles = useStyles();
  const kept = useAppStore((app) => app.libraryKeptDraft);
  const dismiss = useAppStore((app) => app.dismissLibraryKeptDraft);
  if (!kept || !sameLibrarySelection(kept.selection, selection)) return null;
  const restore = () => {
    onRestore(kept.content);
    if (currentState().libraryDraft === kept.content) dismiss();
  };
  return (
    <View style={styles.kept}>
      <Text style={styles.keptText}>已打开最新内容，你未保存的修改已另行保留。</Text>
      <AppButton inline tone="ghost" label="恢复我的修改" disabled={disabled} onPress={restore} />
      <AppButton inline tone="ghost" label="忽略" onPress={dismiss} />
    </View>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    problem: {
      ...typography.micro,
      paddingHorizontal: spacing.lg,
      paddingTop: spacing.sm,
      color: colors.danger,
    },
    kept: {
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.sm,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
      backgroundColor: colors.surfaceMuted,
    },
    keptText: { ...typography.caption, flex: 1, color: colors.ink },
  }),
);
