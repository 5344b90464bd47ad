/*
 * Draws one template entry as a card with a title field, the caller's extra fields, and buttons to
 * move or remove it. The card holds no state and doesn't know its index: the list tells it which
 * actions are possible and receives each press or keystroke through a callback.
 */
import type { ReactNode } from "react";
import { View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useCreationDefaultsStyles } from "./styles";

interface TemplateCardProps {
  readonly title: string;
  /** The accessibility label of the title field. */
  readonly titleLabel: string;
  readonly children: ReactNode;
  readonly disabled: boolean;
  /**
   * In a list with one entry both this and `isLast` are true, so neither move button can be used.
   */
  readonly isFirst: boolean;
  readonly isLast: boolean;
  readonly canRemove: boolean;
  readonly onRename: (title: string) => void;
  readonly onMoveUp: () => void;
  readonly onMoveDown: () => void;
  readonly onRemove: () => void;
}

export function TemplateCard({ title, disabled, ...card }: TemplateCardProps) {
  const styles = useCreationDefaultsStyles();
  // `disabled` locks the whole card and is passed to the buttons as `busy`. Their own `disabled`
  // is set separately, for an action that the entry's position or the list's minimum rules out.
  const look = { compact: true, tone: "ghost", busy: disabled } as const;
  // Follows that second condition alone, so locking the card doesn't fade buttons that would
  // otherwise work. When `isOff` is false the array contains false, which React Native ignores.
  const actionStyle = (isOff: boolean) => [styles.cardAction, isOff && styles.cardActionOff];
  return (
    <View style={styles.card}>
      <FormTextInput
        aria-label={card.titleLabel}
        value={title}
        maxLength={256}
        editable={!disabled}
        onChangeText={card.onRename}
      />
      {card.children}
      <View style={styles.cardActions}>
        <AppButton
          {...look}
          icon="chevron-up"
          label="上移"
          accessibilityLabel={`上移${title}`}
          disabled={card.isFirst}
          onPress={card.onMoveUp}
          style={actionStyle(card.isFirst)}
        />
        <AppButton
          {...look}
          icon="chevron-down"
          label="下移"
          accessibilityLabel={`下移${title}`}
          disabled={card.isLast}
          onPress={card.onMoveDown}
          style={actionStyle(card.isLast)}
        />
        <AppButton
          {...look}
          icon="trash"
          label="移除"
          accessibilityLabel={`移除${title}`}
          disabled={!card.canRemove}
          onPress={card.onRemove}
          style={[actionStyle(!card.canRemove), styles.remove]}
        />
      </View>
    </View>
  );
}
