/*
 * Draws one selectable row with a mark, a title, details and a separate control at its end. The
 * row holds no selection of its own: it shows `selected` and reports a press, and the owner
 * decides what the press means.
 */
import type { ReactNode } from "react";
import { Pressable, Text, View } from "react-native";
import { useAnalysisStyles } from "@/ui/analysis/styles";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { useTheme } from "@/ui/theme/provider";
import { AnalysisTag } from "./tag";

interface SelectRowProps {
  readonly title: string;
  readonly tag?: string;
  readonly meta: string;
  readonly description?: string;
  /**
   * Serves both as the accessibility role and as the name of the mark's style, so each value needs
   * an entry of the same name in the style sheet.
   */
  readonly mode: "checkbox" | "radio";
  readonly selected: boolean;
  /**
   * Blocks the press area only; the trailing control has to be disabled by its owner.
   */
  readonly disabled: boolean;
  /** Has no divider above it. */
  readonly first: boolean;
  /** A control outside the press area. */
  readonly trailing: ReactNode;
  readonly onPress: () => void;
}

/**
 * The parts of the row are read out as one label, without the absent ones: a title "A" with the
 * meta "B" and nothing else gives "A，B".
 */
export function SelectRow({
  title,
  tag,
  meta,
  description,
  mode,
  selected,
  disabled,
  first,
  trailing,
  onPress,
}: SelectRowProps) {
  const { colors } = useTheme();
  const styles = useAnalysisStyles();
  // A ticked row keeps its full colors while disabled, so the selection stays readable, for
  // instance during a run.
  const dimmed = disabled && !selected;
  return (
    <View style={[styles.row, !first && styles.divider]}>
      <Pressable
        role={mode}
        aria-label={[title, tag, meta, description].filter(Boolean).join("，")}
        aria-checked={selected}
        disabled={disabled}
        onPress={onPress}
        style={({ pressed }) => [styles.rowMain, pressed && styles.pressed]}
      >
        <View
          style={[
            styles.mark,
            styles[mode],
            selected && styles.markOn,
            dimmed && styles.markDisabled,
          ]}
        >
          {selected && <AppIcon name="check" size={14} color={colors.onNeutral} />}
        </View>
        <View style={styles.copy}>
          <View style={styles.titleLine}>
            <Text numberOfLines={1} style={[styles.rowTitle, dimmed && styles.disabledTitle]}>
              {title}
            </Text>
            {tag ? <AnalysisTag label={tag} /> : null}
          </View>
          <Text numberOfLines={1} style={styles.caption}>
            {meta}
          </Text>
          {description ? (
            <Text numberOfLines={2} style={styles.faintCaption}>
              {description}
            </Text>
          ) : null}
        </View>
      </Pressable>
      <View style={styles.trailing}>{trailing}</View>
    </View>
  );
}
