/*
 * Renders one configured model as a pressable row with a line of action buttons below it. The card
 * keeps no state: its flags come from the list, and each press goes back through a callback. The
 * row tells the models apart by label, provider, model ID and API, then sums up the parameters and
 * the state of the key.
 */
import { Pressable, StyleSheet, Text, View } from "react-native";
import { thinkingLabel } from "@/domain/models/options";
import { modelCredentialLabel } from "@/domain/models/readiness";
import type { CustomModelConfig } from "@/domain/models/settings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

interface ModelCardProps {
  readonly model: CustomModelConfig;
  readonly isDefault: boolean;
  /**
   * Chooses the colour of the credential line and, together with the provider, its wording.
   */
  readonly credentialConfigured: boolean;
  /**
   * Only puts the test button into its loading state; holding back the other actions is left to
   * busy.
   */
  readonly isTesting: boolean;
  /**
   * Blocks the row just as busy does, but the buttons receive the two flags separately. In the
   * list, this one stands for an active run and busy for a change or a connection test.
   */
  readonly disabled: boolean;
  readonly busy: boolean;
  /**
   * Reached both by pressing the row and by the button "编辑".
   */
  readonly onEdit: () => void;
  readonly onEditLimits: () => void;
  /**
   * Offered only while the model isn't the default.
   */
  readonly onSetDefault: () => void;
  readonly onTest: () => void;
  readonly onDelete: () => void;
}

/**
 * The rest pattern gathers the five callbacks. A prop added to the interface but not destructured
 * here would end up in actions as well.
 */
export function ModelCard({
  model,
  isDefault,
  credentialConfigured,
  isTesting,
  disabled,
  busy,
  ...actions
}: ModelCardProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  // Spread first into each button, so a tone given after it wins: "ghost" for making the model the
  // default, "danger" for deleting. The const assertion keeps the tone a literal type instead of a
  // plain string.
  const button = {
    compact: true,
    tone: "secondary",
    disabled,
    busy,
    style: styles.action,
  } as const;
  // The group carries the model's label because the button labels are the same on every card and
  // don't say which model they act on.
  return (
    <View role="group" aria-label={model.label} style={styles.card}>
      <Pressable
        role="button"
        aria-label={`编辑模型 ${model.label}`}
        disabled={disabled || busy}
        onPress={actions.onEdit}
        style={({ pressed }) => [styles.main, pressed && styles.pressed]}
      >
        <View style={styles.icon}>
          <AppIcon name="model" size={16} color={colors.muted} />
        </View>
        <View style={styles.texts}>
          <View style={styles.titleLine}>
            <Text numberOfLines={1} style={styles.title}>
              {model.label}
            </Text>
            {isDefault && <Text style={styles.badge}>默认</Text>}
          </View>
          <Text style={styles.detail}>{`${model.provider} · ${model.modelId} · ${model.api}`}</Text>
          <Text numberOfLines={2} style={styles.detail}>
            {parameterLine(model)}
          </Text>
          <Text style={[styles.detail, credentialConfigured ? styles.keySaved : styles.keyMissing]}>
            {modelCredentialLabel(model.provider, credentialConfigured)}
          </Text>
        </View>
        <AppIcon name="chevron-right" size={16} color={colors.faint} />
      </Pressable>
      <View style={styles.actions}>
        {!isDefault && (
          <AppButton {...button} label="设为默认" tone="ghost" onPress={actions.onSetDefault} />
        )}
        <AppButton {...button} label="测试连接" loading={isTesting} onPress={actions.onTest} />
        <AppButton {...button} label="高级配置" onPress={actions.onEditLimits} />
        <AppButton {...button} label="编辑" onPress={actions.onEdit} />
        <AppButton {...button} label="删除" tone="danger" onPress={actions.onDelete} />
      </View>
    </View>
  );
}

function parameterLine(model: CustomModelConfig): string {
  // Temperatures are shown only for a model without reasoning: 0, 0.5 and 2 read "温度：0 / 0.5 / 2".
  // A reasoning model shows its levels instead, in their stored order, with the default named at
  // the end.
  if (!model.reasoning) return `温度：${model.temperatureOptions.join(" / ")}`;
  const levels = model.thinkingLevelOptions.map(thinkingLabel).join(" / ");
  return `思考：${levels}（默认 ${thinkingLabel(model.defaultThinkingLevel)}）`;
}

/**
 * The title may shrink and the badge may not, so a long name is cut off while "默认" stays whole.
 * keySaved and keyMissing are applied after detail and override its weight and colour.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    card: { borderTopWidth: StyleSheet.hairlineWidth, borderTopColor: colors.border },
    main: { flexDirection: "row", alignItems: "center", gap: spacing.sm, padding: spacing.md },
    pressed: { backgroundColor: colors.surfaceHover },
    icon: { alignSelf: "flex-start", padding: 2, paddingLeft: 5 },
    texts: { flex: 1, minWidth: 0, gap: 2 },
    titleLine: { flexDirection: "row", alignItems: "center", gap: spacing.xs },
    title: { ...typography.treePrimary, flexShrink: 1, color: colors.ink },
    badge: {
      ...typography.micro,
      flexShrink: 0,
      paddingHorizontal: 6,
      paddingVertical: 1,
      borderRadius: radii.xs,
      color: colors.ink,
      backgroundColor: colors.primarySoft,
    },
    detail: { ...typography.caption, fontSize: 11, fontWeight: "400", color: colors.muted },
    keySaved: { fontWeight: "600", color: colors.success },
    keyMissing: { fontWeight: "600", color: colors.danger },
    actions: {
      flexDirection: "row",
      flexWrap: "wrap",
      justifyContent: "flex-end",
      columnGap: spacing.xxs,
      rowGap: spacing.sm,
      paddingHorizontal: spacing.sm,
      paddingBottom: spacing.md,
    },
    // All five fit on one line of a screen 360 wide.
    action: { paddingHorizontal: 6, minWidth: 44 },
  }),
);
