/*
 * Lets the reader switch between the candidate results of a draw. The parent holds the active id
 * and receives the pressed one through `onSelect`; only keyboard focus is kept here, separately in
 * each tab. The number of candidates decides the layout, and each tab builds its visible text and
 * its spoken label from the same candidate.
 */
import { useState } from "react";
import { Pressable, ScrollView, StyleSheet, Text, View } from "react-native";
import type { AgentQuestionDrawCandidate } from "@/domain/agent/questions/questions";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { variantLine } from "@/ui/teams/runs/child-run";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import { drawCandidateLabel, drawCandidateLengthLabel } from "./labels";

interface DrawCandidateTabsProps {
  readonly candidates: readonly AgentQuestionDrawCandidate[];
  /** The `optionId` of the candidate that is shown. */
  readonly activeId: string;
  readonly disabled: boolean;
  /**
   * Called with the `optionId` of the pressed tab, even if it is already the active one. It
   * changes what is shown and submits nothing; the tab's hint tells the user that adopting takes a
   * separate button.
   */
  readonly onSelect: (optionId: string) => void;
}

/**
 * Up to this many tabs stretch to equal widths. With 3 candidates each takes a third of the space
 * left by the gaps; with 4, each keeps its natural width and the row scrolls.
 */
const MAX_TABS_IN_ROW = 3;

/** A few tabs share the row; more scroll sideways. */
export function DrawCandidateTabs(props: DrawCandidateTabsProps) {
  const styles = useStyles();
  const fitsRow = props.candidates.length <= MAX_TABS_IN_ROW;
  const tabs = (
    <View role="tablist" aria-label="候选结果" style={styles.tabs}>
      {props.candidates.map((candidate) => (
        <CandidateTab
          key={candidate.optionId}
          candidate={candidate}
          selected={candidate.optionId === props.activeId}
          disabled={props.disabled}
          stretched={fitsRow}
          onPress={() => props.onSelect(candidate.optionId)}
        />
      ))}
    </View>
  );
  // The plain row must not sit in the horizontal scroll view, whose content has no fixed width for
  // `flex: 1` to divide.
  if (fitsRow) return tabs;
  return (
    <ScrollView horizontal nestedScrollEnabled keyboardShouldPersistTaps="handled">
      {tabs}
    </ScrollView>
  );
}

interface CandidateTabProps {
  readonly candidate: AgentQuestionDrawCandidate;
  readonly selected: boolean;
  readonly disabled: boolean;
  readonly stretched: boolean;
  readonly onPress: () => void;
}

/**
 * The variant is part of the spoken label only, not of the visible tab. A candidate without one is
 * simply dropped from the label by the filter, so no stray separator remains.
 */
function CandidateTab({ candidate, selected, disabled, stretched, onPress }: CandidateTabProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // The style callback below takes only `pressed`, so focus has to be tracked through the focus
  // and blur events.
  const [focused, setFocused] = useState(false);
  const { index, text, variant } = candidate;
  const label = drawCandidateLabel(index);
  const length = drawCandidateLengthLabel(text);
  return (
    <Pressable
      role="tab"
      aria-label={[label, variant && variantLine(variant), length].filter(Boolean).join("，")}
      aria-selected={selected}
      accessibilityHint="查看这份候选的内容，点击采用按钮后才会提交"
      disabled={disabled}
      onPress={onPress}
      onFocus={() => setFocused(true)}
      onBlur={() => setFocused(false)}
      style={({ pressed }) => [
        styles.tab,
        stretched && styles.stretched,
        selected && styles.selected,
        pressed && styles.pressed,
        focused && styles.focused,
        disabled && styles.disabled,
      ]}
    >
      <View style={styles.title}>
        <Text style={[styles.label, selected && styles.selectedLabel]}>{label}</Text>
        {selected && (
          <AppIcon name="check" size={12} color={disabled ? colors.faint : colors.ink} />
        )}
      </View>
      <Text style={styles.length}>{length}</Text>
    </Pressable>
  );
}

/**
 * The order in which the tab applies these matters, as later entries win. `focused` follows
 * `selected`, so a focused tab shows the primary border even when it is the active one. `disabled`
 * comes last and gives all tabs the same background; the border, bold label and check mark still
 * tell which one is selected.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    tabs: { flexDirection: "row", gap: spacing.sm, paddingHorizontal: spacing.md },
    tab: {
      minWidth: control.minimumTouchTarget,
      minHeight: control.minimumTouchTarget,
      alignItems: "center",
      justifyContent: "center",
      paddingHorizontal: spacing.md,
      borderWidth: 1,
      borderColor: colors.borderSoft,
      borderRadius: radii.sm,
      backgroundColor: colors.canvas,
    },
    stretched: { flex: 1 },
    selected: { borderColor: colors.ink, backgroundColor: colors.surfaceSelected },
    pressed: { backgroundColor: colors.surfaceHover },
    focused: { borderColor: colors.primary },
    disabled: { backgroundColor: colors.surfaceSelected },
    title: { flexDirection: "row", alignItems: "center", gap: spacing.xxs },
    label: { ...typography.caption, color: colors.muted },
    selectedLabel: { fontWeight: "600", color: colors.ink },
    length: { ...typography.micro, color: colors.muted },
  }),
);
