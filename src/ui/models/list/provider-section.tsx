/*
 * Renders one provider's models as a card that folds out under a heading with their number.
 * Pressing the heading flips a local flag. The model cards come in as children, so this section
 * knows nothing of their actions.
 */
import { type ReactNode, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import { AppDisclosure } from "@/ui/kit/controls/app-disclosure";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import type { ModelProviderGroup } from "@/ui/models/provider-groups";
import { SettingsCard } from "@/ui/settings/section";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface ModelProviderSectionProps {
  readonly group: ModelProviderGroup;
  /** The cards of its models. */
  readonly children: ReactNode;
}

export function ModelProviderSection({ group, children }: ModelProviderSectionProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Sections start folded, and opening one leaves the others as they are. The list keys them by
  // provider, so the flag survives a change of the models within the group.
  const [expanded, setExpanded] = useState(false);
  // Used for both the visible text and the accessibility label, so the two agree.
  const count = `${group.models.length} 个模型`;
  // Folded children aren't mounted, so state kept inside them would be lost on folding.
  return (
    <SettingsCard>
      <View>
        <View style={styles.inset}>
          <AppDisclosure
            expanded={expanded}
            accessibilityLabel={`${group.label}，${count}`}
            onPress={() => setExpanded(!expanded)}
          >
            <View style={styles.heading}>
              <AppIcon name="model" size={18} color={colors.ink} />
              <Text style={styles.label}>{group.label}</Text>
              <Text style={styles.count}>{count}</Text>
            </View>
          </AppDisclosure>
        </View>
        {expanded && children}
      </View>
    </SettingsCard>
  );
}

/**
 * label takes the remaining width and may shrink, which keeps the count at the end of the heading.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    inset: { padding: 3 }, // or the card's corners clip the focus border
    heading: { flexDirection: "row", alignItems: "center", gap: spacing.sm },
    label: { ...typography.treePrimary, flex: 1, minWidth: 0, color: colors.ink },
    count: { ...typography.caption, color: colors.muted },
  }),
);
