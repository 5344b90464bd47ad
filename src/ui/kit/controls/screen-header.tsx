/*
 * Lays out the top row of a screen: an optional leading element, the texts, and an optional
 * action. The text column takes up the space that is left, which keeps the action at the far end
 * even when there is no leading element.
 */
import type { ReactNode } from "react";
import { Text, View } from "react-native";
import { useComponentTheme } from "@/ui/kit/component-theme";

interface ScreenHeaderProps {
  readonly title: string;
  readonly subtitle?: string | undefined;
  /**
   * A short text before the title, on the same baseline and in capitals.
   */
  readonly eyebrow?: string | undefined;
  /** Usually the button that leads back. */
  readonly leading?: ReactNode;
  readonly action?: ReactNode;
}

export function ScreenHeader({ title, subtitle, eyebrow, leading, action }: ScreenHeaderProps) {
  const { styles } = useComponentTheme();
  // Each text is held to one line, and the title may shrink, so a long one is cut off rather than
  // making the header taller or pushing the action out.
  return (
    <View style={styles.header}>
      {leading}
      <View style={styles.headerText}>
        <View style={styles.headerTitleLine}>
          {eyebrow !== undefined && (
            <Text numberOfLines={1} style={styles.headerEyebrow}>
              {eyebrow}
            </Text>
          )}
          <Text role="heading" numberOfLines={1} style={styles.headerTitle}>
            {title}
          </Text>
        </View>
        {subtitle !== undefined && (
          <Text numberOfLines={1} style={styles.headerSubtitle}>
            {subtitle}
          </Text>
        )}
      </View>
      {action}
    </View>
  );
}
