import { type ReactNode, useRef } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import type { CustomModelConfig } from "@/domain/models/settings";
import { useChoiceRowStyles } from "@/ui/chat/sheets/choice-row-styles";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { OnSelectedRowLayout } from "./selected-item-scroll";

interface OptionProps {
  readonly selected: boolean;
  readonly onPress: () => void;
  readonly onSelectedRowLayout: OnSelectedRowLayout;
}

export function ModelOption({
  model,
  configured,
  ...option
}: OptionProps & { readonly model: CustomModelConfig; readonly configured: boolean }) {
  const { colors } = useTheme();
  const row = useChoiceRowStyles();
  const status = configured ? "可用" : "缺少 API Key";
  return (
    <OptionRow {...option} label={`${model.label}，${status}`} minHeight={54}>
      <View style={row.tile}>
        <AppIcon name="model" size={17} color={option.selected ? colors.primary : colors.muted} />
      </View>
      <View style={row.texts}>
        <Text numberOfLines={1} style={row.label}>
          {model.label}
        </Text>
        <Text numberOfLines={1} style={row.description}>
          {`${model.modelId} · ${status}`}
        </Text>
      </View>
    </OptionRow>
  );
}

export function ValueOption({ label, ...option }: OptionProps & { readonly label: string }) {
  const styles = useStyles();
  return (
    <OptionRow {...option} label={label} minHeight={44}>
      <Text style={styles.label}>{label}</Text>
    </OptionRow>
  );
}

interface OptionRowProps extends OptionProps {
  readonly label: string;
  readonly minHeight: number;
  readonly children: ReactNode;
}

function OptionRow({
  label,
  minHeight,
  selected,
  onPress,
  onSelectedRowLayout,
  children,
}: OptionRowProps) {
  const { colors } = useTheme();
  const row = useChoiceRowStyles();
  const ref = useRef<View>(null);
  return (
    <Pressable
      ref={ref}
      role="radio"
      aria-label={label}
      aria-checked={selected}
      onPress={onPress}
      onLayout={() => selected && ref.current && onSelectedRowLayout(ref.current)}
      style={({ pressed }) => [
        row.row,
        { minHeight },
        selected && row.selected,
        pressed && row.pressed,
      ]}
    >
      {children}
      {selected && <AppIcon name="check" size={15} color={colors.primary} />}
    </Pressable>
  );
}

interface ConfigRowProps {
  readonly label: string;
  readonly value: string;
  readonly onPress: () => void;
}

/** Opens the choices of one run setting. */
export function ConfigRow({ label, value, onPress }: ConfigRowProps) {
  const { colors } = useTheme();
  const row = useChoiceRowStyles();
  const styles = useStyles();
  return (
    <Pressable
      role="button"
      aria-label={`${label}，当前为 ${value}`}
      onPress={onPress}
      style={({ pressed }) => [row.row, styles.config, pressed && row.pressed]}
    >
      <Text style={styles.label}>{label}</Text>
      <Text numberOfLines={1} style={styles.value}>
        {value}
      </Text>
      <AppIcon name="chevron-right" size={16} color={colors.faint} />
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    config: { minHeight: 46, gap: spacing.xxs },
    label: { ...typography.caption, flex: 1, fontSize: 13, color: colors.ink },
    value: { ...typography.caption, maxWidth: 140, color: colors.faint },
  }),
);
