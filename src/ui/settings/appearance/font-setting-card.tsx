/*
 * Shows one settings card in which the user picks a font family and a size and sees both on a
 * sample line. The card holds no state: family, size and preview style come in as props, and each
 * choice goes out through a callback. The new value is seen only once the parent passes it back.
 * Family is generic, so one card serves several font lists while each callback keeps its own exact
 * type.
 */
import { StyleSheet, Text, useWindowDimensions, View } from "react-native";
import {
  APPEARANCE_FONT_SIZE_LIMITS,
  type AppearanceFontFamily,
  type FontFamilyChoice,
  scaleLineHeight,
} from "@/domain/preferences/font-choices";
import { FormSelect } from "@/ui/kit/forms/select";
import { SettingsCard, SettingsSection } from "@/ui/settings/section";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import type { ReadingTextStyle } from "@/ui/theme/reading-typography";
import { themedStyles } from "@/ui/theme/themed-styles";
import { FontSizeStepper } from "./font-size-stepper";

interface FontSettingCardProps<Family extends AppearanceFontFamily> {
  readonly title: string;
  readonly description: string;
  readonly familyLabel: string;
  readonly familyOptions: readonly FontFamilyChoice<Family>[];
  readonly family: Family;
  /**
   * Called only with a value out of familyOptions that differs from the current one.
   */
  readonly onChangeFamily: (family: Family) => void;
  readonly sizeLabel: string;
  readonly size: number;
  readonly onChangeSize: (size: number) => void;
  /**
   * Supplies the font and size of the sample, but not its color, as the card's own color is laid
   * over it.
   */
  readonly preview: ReadingTextStyle;
}

const SAMPLE = "春江潮水连海平，海上明月共潮生。";
/** Two lines at the largest size, so that nothing below moves when the size changes. */
const PREVIEW_HEIGHT = 2 * scaleLineHeight(APPEARANCE_FONT_SIZE_LIMITS.max, 17, 31);

/** The font and size of one kind of text, with a preview line. */
export function FontSettingCard<Family extends AppearanceFontFamily>(
  card: FontSettingCardProps<Family>,
) {
  const styles = useStyles();
  // Text grows with the system's text size, a plain minHeight does not. The preview's height is
  // therefore multiplied by this scale; at 1.5 it is half as tall again, and the two lines still
  // fit.
  const { fontScale } = useWindowDimensions();
  // Undefined when the stored family is not in the list; the accessibility label then falls back
  // to the raw value.
  const chosen = card.familyOptions.find(({ value }) => value === card.family);
  return (
    <SettingsSection label={card.title} description={card.description}>
      <SettingsCard>
        <FormSelect
          rowLabel="字体"
          title={card.familyLabel}
          accessibilityLabel={`${card.familyLabel}，当前为 ${chosen?.label ?? card.family}`}
          value={card.family}
          options={card.familyOptions}
          onChange={(value) => {
            // Looking the value up again gives it the Family type and drops unknown values. Both
            // lookups use the same array, so comparing the objects is enough to tell that the
            // current font was picked again, which saves nothing.
            const next = card.familyOptions.find((option) => option.value === value);
            if (next && next !== chosen) card.onChangeFamily(next.value);
          }}
        />
        <View>
          <View style={styles.size}>
            <Text style={styles.sizeLabel}>字号</Text>
            <FontSizeStepper
              accessibilityLabel={card.sizeLabel}
              value={card.size}
              onChange={card.onChangeSize}
            />
          </View>
          <View style={styles.preview}>
            <Text style={styles.previewTitle}>效果预览</Text>
            <View style={[styles.paper, { minHeight: PREVIEW_HEIGHT * fontScale }]}>
              <Text style={[card.preview, styles.sample]}>{SAMPLE}</Text>
            </View>
          </View>
        </View>
      </SettingsCard>
    </SettingsSection>
  );
}

/**
 * The size row has less padding on the right than on the left, as the stepper stands there and not
 * text.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    size: {
      minHeight: 56,
      flexDirection: "row",
      alignItems: "center",
      justifyContent: "space-between",
      gap: spacing.sm,
      paddingLeft: spacing.lg,
      paddingRight: spacing.sm,
      paddingVertical: spacing.xxs,
    },
    sizeLabel: { ...typography.body, color: colors.ink },
    preview: { gap: spacing.xs, padding: spacing.lg, paddingTop: spacing.xxs },
    previewTitle: { ...typography.micro, fontWeight: "400", color: colors.faint },
    paper: {
      justifyContent: "center",
      paddingHorizontal: spacing.sm, // at the usual size the line just fits a narrow phone
      outlineWidth: StyleSheet.hairlineWidth, // a border would make that line wrap
      outlineStyle: "solid",
      outlineColor: colors.borderSoft,
      borderRadius: radii.sm,
      backgroundColor: colors.canvas,
    },
    sample: { color: colors.ink },
  }),
);
