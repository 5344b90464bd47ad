import { Pressable, StyleSheet } from "react-native";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { TouchMargin } from "@/ui/kit/controls/touch-margin";
import { useJustChanged } from "@/ui/kit/use-just-changed";
import { control, radii } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";

/** "waiting" ignores presses but looks ready, so that a brief change does not make it flicker. */
export type SendButtonState = "stop" | "ready" | "waiting" | "unavailable";

interface SendButtonProps {
  readonly state: SendButtonState;
  /** A question lies over the composer. */
  readonly covered: boolean;
  readonly onSend: () => void;
  readonly onStop: () => void;
}

const TOUCH_MARGIN = (control.minimumTouchTarget - control.sendButton) / 2;

export function SendButton({ state, covered, onSend, onStop }: SendButtonProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  const stops = state === "stop";
  const dimmed = state === "unavailable";
  // A double tap on "send", or on the answer that lay in this place, must not stop the run.
  const isNew = useJustChanged(`${stops} ${covered}`);
  return (
    <Pressable
      role="button"
      aria-label={stops ? "停止生成" : "发送消息"}
      disabled={dimmed || state === "waiting" || (stops && isNew)}
      hitSlop={TOUCH_MARGIN}
      onPress={() => (stops ? onStop() : onSend())}
      style={({ pressed }) => [styles.button, dimmed && styles.dimmed, pressed && styles.pressed]}
    >
      <TouchMargin by={TOUCH_MARGIN} />
      <AppIcon
        name={stops ? "stop" : "arrow-up"}
        size={stops ? 15 : 17}
        color={dimmed ? colors.faint : colors.onNeutral}
      />
    </Pressable>
  );
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    button: {
      width: control.sendButton,
      height: control.sendButton,
      alignItems: "center",
      justifyContent: "center",
      marginLeft: TOUCH_MARGIN,
      borderRadius: radii.round,
      backgroundColor: colors.neutralSolid,
    },
    dimmed: { backgroundColor: colors.border },
    pressed: { opacity: 0.72, transform: [{ scale: 0.96 }] },
  }),
);
