/*
 * Draws a labelled button in three sizes, with an optional icon, description and spinner. The
 * flags are first reduced to a size, whether presses are blocked, whether it looks dimmed, and one
 * foreground colour. From these the spinner, icon and label are built as elements, which the
 * returned tree then arranges. The style array runs from base through tone, size and state to the
 * caller's `style`, which therefore wins.
 */
import type { Ref } from "react";
import {
  ActivityIndicator,
  Pressable,
  type StyleProp,
  Text,
  View,
  type ViewStyle,
} from "react-native";
import { type ButtonTone, useComponentTheme } from "@/ui/kit/component-theme";
import { AppIcon, type IconName } from "./app-icon";
import { toggleButtonProps } from "./selection-props";
import { TouchMargin } from "./touch-margin";

interface AppButtonProps {
  readonly label: string;
  readonly onPress?: (() => void) | undefined;
  readonly tone?: ButtonTone;
  readonly icon?: IconName | undefined;
  /**
   * A second text of up to two lines below the label. With it the content spans the whole button
   * and the label is no longer centred.
   */
  readonly description?: string | undefined;
  readonly compact?: boolean;
  /** Smaller than `compact`, and without a background. */
  readonly inline?: boolean;
  readonly disabled?: boolean;
  readonly loading?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
  /**
   * While loading, "replace" swaps the whole content for the spinner, whereas "leading" keeps the
   * text and puts the spinner in the icon's slot. A button with an icon has that slot before
   * loading too, so its label does not move.
   */
  readonly loadingPlacement?: "replace" | "leading";
  /**
   * Does not change the look; it is passed to `toggleButtonProps`.
   */
  readonly selected?: boolean | undefined;
  readonly expanded?: boolean | undefined;
  /**
   * What a screen reader hears in place of the label; when undefined, it hears the label.
   */
  readonly accessibilityLabel?: string | undefined;
  readonly style?: StyleProp<ViewStyle>;
  readonly ref?: Ref<View>;
}

export function AppButton({
  label,
  onPress,
  tone = "primary",
  icon,
  description,
  compact = false,
  inline = false,
  disabled = false,
  loading = false,
  busy = false,
  loadingPlacement = "replace",
  selected,
  expanded,
  accessibilityLabel = label,
  style,
  ref,
}: AppButtonProps) {
  const theme = useComponentTheme();
  const { colors, styles } = theme;
  // If both flags are set, `inline` wins, as it does in the style array.
  const size = SIZES[inline ? "inline" : compact ? "compact" : "regular"];
  // Three states block presses, but just two of them dim the button: `busy` keeps its normal look.
  const inert = disabled || loading || busy;
  const dimmed = disabled || loading;
  const lacksBackground = inline && tone === "primary"; // the primary text colour needs a solid background
  // An inline primary button gets the muted colour for its icon and spinner, matching what
  // `buttonLabelInline` gives its text.
  const toneForeground = lacksBackground ? colors.muted : theme.buttonForegroundColors[tone];
  const foreground = dimmed ? colors.faint : toneForeground;

  // Hidden from screen readers because `aria-busy` on the button already tells them.
  const spinner = <ActivityIndicator aria-hidden size="small" color={foreground} />;
  const iconElement = icon && <AppIcon name={icon} size={size.icon} color={foreground} />;
  const labelText = (
    <Text
      style={[
        styles.buttonLabel,
        theme.buttonLabelToneStyles[tone],
        description === undefined && styles.buttonLabelAlone,
        inline && styles.buttonLabelInline,
        dimmed && styles.buttonLabelDimmed,
      ]}
    >
      {label}
    </Text>
  );

  return (
    <Pressable
      ref={ref}
      role="button"
      aria-label={accessibilityLabel}
      aria-busy={loading || busy}
      {...toggleButtonProps(selected)}
      aria-expanded={expanded}
      disabled={inert}
      hitSlop={size.touchMargin}
      onPress={onPress}
      style={({ pressed }) => [
        styles.button,
        theme.buttonToneStyles[tone],
        compact && styles.buttonCompact,
        inline && styles.buttonInline,
        dimmed && styles.buttonDimmed,
        pressed && !inert && styles.buttonPressed,
        style,
      ]}
    >
      <TouchMargin by={size.touchMargin} />
      {loading && loadingPlacement === "replace" ? (
        spinner
      ) : (
        <View style={[styles.buttonContent, description !== undefined && styles.buttonContentWide]}>
          {loadingPlacement === "leading" && (loading || icon) ? (
            <View aria-hidden style={styles.buttonIconSlot}>
              {loading ? spinner : iconElement}
            </View>
          ) : (
            iconElement
          )}
          {description === undefined ? (
            labelText
          ) : (
            <View style={styles.buttonTexts}>
              {labelText}
              <Text
                numberOfLines={2}
                style={[styles.buttonDescription, tone === "primary" && { color: foreground }]}
              >
                {description}
              </Text>
            </View>
          )}
        </View>
      )}
    </Pressable>
  );
}

/**
 * The touch margin makes up for the lower heights in the component theme: compact is 36 + 2 × 4 =
 * 44 and inline is 30 + 2 × 7 = 44. Whoever changes a minimum height there has to adjust the
 * margin here.
 */
const SIZES = {
  regular: { icon: 16, touchMargin: 0 },
  compact: { icon: 14, touchMargin: 4 },
  inline: { icon: 13, touchMargin: 7 },
} as const;
