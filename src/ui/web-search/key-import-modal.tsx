/*
 * Shows a dialog in which the user picks one of the keys offered for import. The dialog holds the
 * choice, while a row just draws its candidate and reports a tap. Nothing goes to the parent until
 * the import button passes on the chosen candidate, or the cancel button or the window asks to
 * close. Neither callback hides anything here, so the parent has to unmount the dialog.
 */
import { useState } from "react";
import { Pressable, ScrollView, StyleSheet, Text, View } from "react-native";
import { SafeAreaView } from "react-native-safe-area-context";
import type {
  WebSearchKeyImportCandidate,
  WebSearchKeyImportOffer,
} from "@/domain/web-search/key-import";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useDialogStyles } from "@/ui/kit/modals/dialog-card";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalWindow } from "@/ui/kit/modals/window";
import { FieldNote } from "@/ui/models/field";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface KeyImportModalProps {
  readonly offer: WebSearchKeyImportOffer;
  readonly providerName: string;
  readonly onCancel: () => void;
  readonly onConfirm: (candidate: WebSearchKeyImportCandidate) => void;
}

/** Open while mounted. Unlike a `DialogCard`, it ignores taps on its backdrop. */
export function KeyImportModal({ offer, providerName, onCancel, onConfirm }: KeyImportModalProps) {
  // `hasCurrentKey` alone doesn't bring up the warning about replacing a key: the chosen candidate
  // must also differ from it. Comparing with false, and not just negating, keeps the warning away
  // when nothing is chosen.
  const { candidates, hasCurrentKey } = offer;
  const dialog = useDialogStyles();
  const styles = useStyles();
  // Starts on the candidate that matches the key in use, or else on the first. State takes its
  // initial value on mounting only, so a new offer needs a new mount to be preselected. Rows are
  // marked by object identity, and the offer must therefore keep its candidate objects while the
  // dialog is open. An empty list leaves this undefined, which disables the import button.
  const [chosen, setChosen] = useState(
    candidates.find(({ matchesCurrentKey }) => matchesCurrentKey) ?? candidates[0],
  );
  // Shared by both buttons: `fill` makes them split the row into equal halves.
  const button = { compact: true, style: styles.fill };
  return (
    <ModalWindow label={`选择要导入的 ${providerName} 密钥`} animation="none" onClose={onCancel}>
      <SafeAreaView style={styles.backdrop}>
        <View style={[dialog.dialog, styles.card]}>
          <Text role="heading" style={dialog.title}>
            选择要导入的密钥
          </Text>
          <ScrollView style={dialog.scroll} contentContainerStyle={dialog.content}>
            <Text style={dialog.description}>密钥会复制到联网搜索，之后与该模型互不影响。</Text>
            <View role="radiogroup" aria-label="密钥" style={styles.rows}>
              {candidates.map((candidate) => (
                <CandidateRow
                  key={candidate.sourceModelId}
                  candidate={candidate}
                  selected={candidate === chosen}
                  onSelect={() => setChosen(candidate)}
                />
              ))}
            </View>
            {hasCurrentKey && chosen?.matchesCurrentKey === false && (
              <FieldNote tone="warning">将替换当前已保存的联网搜索密钥。</FieldNote>
            )}
          </ScrollView>
          <View style={styles.actions}>
            <AppButton {...button} label="取消" tone="secondary" onPress={onCancel} />
            <AppButton
              {...button}
              label="导入"
              disabled={!chosen}
              onPress={() => chosen && onConfirm(chosen)}
            />
          </View>
          <DoubleTapGuard />
        </View>
      </SafeAreaView>
    </ModalWindow>
  );
}

interface CandidateRowProps {
  readonly candidate: WebSearchKeyImportCandidate;
  readonly selected: boolean;
  /**
   * Takes no argument, since the parent has already bound the candidate to it.
   */
  readonly onSelect: () => void;
}

function CandidateRow({ candidate, selected, onSelect }: CandidateRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const { models, keyHint, matchesCurrentKey } = candidate;
  // A candidate stands for a key, and several models can have the same one: models labelled A and
  // B give the title "A、B".
  const title = models.map(({ label }) => label).join("、");
  // Missing parts are filtered out, so the dot appears only between two. A hint "x9" on the key in
  // use gives "密钥 x9 · 当前在用". With neither part the detail is empty; the note is then not drawn,
  // and the accessible label is the title alone.
  const detail = [keyHint && `密钥 ${keyHint}`, matchesCurrentKey && "当前在用"]
    .filter(Boolean)
    .join(" · ");
  return (
    <Pressable
      role="radio"
      aria-label={detail ? `${title}，${detail}` : title}
      aria-checked={selected}
      onPress={onSelect}
      style={[styles.row, selected && styles.selectedRow]}
    >
      <View style={styles.fill}>
        <Text numberOfLines={2} style={styles.rowTitle}>
          {title}
        </Text>
        {detail !== "" && <FieldNote>{detail}</FieldNote>}
      </View>
      {selected && <AppIcon name="check" size={16} color={colors.primary} />}
    </Pressable>
  );
}

/**
 * `selectedRow` has to come after `row` in a style array, because it overrides the border colour.
 * It leaves the border width alone, so marking a row doesn't shift its content by a changed edge.
 * `fill` serves both the buttons and the text column of a row, so a change to it affects both. The
 * backdrop's padding of 16 a side leaves the card at most 328 on a screen 360 wide; its own limit
 * of 400 matters on wider ones.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    backdrop: {
      flex: 1,
      justifyContent: "center",
      padding: spacing.lg,
      backgroundColor: colors.backdrop,
    },
    card: { maxWidth: 400 },
    rows: { gap: spacing.sm },
    row: {
      minHeight: 56,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      padding: spacing.md,
      borderWidth: 1,
      borderColor: colors.border,
      borderRadius: radii.md,
    },
    selectedRow: { borderColor: colors.primary, backgroundColor: colors.surfaceSelected },
    rowTitle: { ...typography.body, lineHeight: 20, color: colors.ink },
    actions: { flexDirection: "row", gap: spacing.sm },
    fill: { flex: 1 },
  }),
);
