/*
 * Draws one managed model: its name and status, an on/off switch, provider and model id, a price
 * line where prices exist, and for a usable model the buttons for testing it and making it the
 * default. It holds no state of its own. A tap goes out through a callback, and the outcome comes
 * back as changed props from the list that renders the card.
 */
import { Text, View } from "react-native";
import { isUsable } from "@/domain/models/managed/config";
import { type CustomModelConfig, isSelectableModel } from "@/domain/models/settings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SwitchRow } from "@/ui/kit/controls/switch-row";
import { modelStatus, priceLine } from "./labels";
import { useManagedModelStyles } from "./styles";

interface ManagedModelCardProps {
  readonly model: CustomModelConfig;
  readonly disabled: boolean;
  /**
   * Wider than testing: the screen sets it on all its cards while models are locked or one of them
   * is being tested.
   */
  readonly busy: boolean;
  /**
   * True just for the card whose own test is running, which then shows the spinner and the changed
   * label.
   */
  readonly testing: boolean;
  /** Its key is stored. */
  readonly configured: boolean;
  readonly isDefault: boolean;
  /**
   * Receives the wanted state, not the current one.
   */
  readonly onToggle: (enabled: boolean) => void;
  readonly onDefault: () => void;
  readonly onTest: () => void;
}

export function ManagedModelCard(props: ManagedModelCardProps) {
  const { model, disabled, busy, testing, configured, isDefault } = props;
  const styles = useManagedModelStyles();
  const { label } = model;
  // The comparison turns a model without managed data into a plain false, so the switch gets a
  // real boolean.
  const enabled = model.managed?.enabled === true;
  // Gates three things: the switch, the highlight of the status (which needs enabled too) and the
  // whole row of buttons.
  const usable = isUsable(model);
  const prices = priceLine(model);
  return (
    <View role="group" aria-label={label} style={styles.card}>
      <View style={styles.row}>
        <View style={styles.texts}>
          <Text style={styles.title}>{label}</Text>
          <Text style={[styles.caption, usable && enabled && styles.usable]}>
            {modelStatus(model) + (isDefault ? " · 默认" : "")}
          </Text>
        </View>
        <SwitchRow
          accessibilityLabel={`${enabled ? "停用" : "启用"} ${label}`}
          value={enabled}
          disabled={disabled || !usable}
          busy={busy}
          onChange={props.onToggle}
          style={(disabled || !usable) && styles.dimmed}
        />
      </View>
      <Text style={styles.caption}>{`${model.provider} · ${model.modelId}`}</Text>
      {prices !== null && <Text style={styles.caption}>{prices}</Text>}
      {usable && (
        <View style={styles.actions}>
          <AppButton
            compact
            tone="secondary"
            label={testing ? "测试中…" : "测试连接"}
            accessibilityLabel={`测试 ${label} 连接`}
            disabled={disabled || !configured}
            busy={busy}
            loading={testing}
            onPress={props.onTest}
          />
          {!isDefault && isSelectableModel(model) && (
            <AppButton
              compact
              tone="ghost"
              label="设为默认"
              accessibilityLabel={`将 ${label} 设为默认`}
              disabled={disabled}
              busy={busy}
              onPress={props.onDefault}
            />
          )}
          {!configured && <Text style={styles.caption}>需要刷新密钥</Text>}
        </View>
      )}
    </View>
  );
}
