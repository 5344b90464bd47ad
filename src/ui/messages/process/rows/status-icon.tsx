import Brain from "lucide-react-native/icons/brain";
import { StyleSheet, View } from "react-native";
import Svg, { Path, Rect } from "react-native-svg";
import { spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";

export type StatusIconKind = "thinking" | "execution";

const SIZE = 16;
const STROKE_WIDTH = 1.6;

/** A brain for thinking, a terminal for tool calls. */
export function ConversationStatusIcon({ kind }: { readonly kind: StatusIconKind }) {
  const { faint } = useTheme().colors;
  return (
    <View aria-hidden style={styles.icon}>
      {kind === "thinking" ? (
        <Brain size={SIZE} color={faint} strokeWidth={STROKE_WIDTH} />
      ) : (
        <Svg
          width={SIZE}
          height={SIZE}
          viewBox="0 0 24 24"
          fill="none"
          stroke={faint}
          strokeWidth={STROKE_WIDTH}
          strokeLinecap="round"
          strokeLinejoin="round"
        >
          <Rect x={3} y={3} width={18} height={18} rx={2} />
          <Path d="M7 8l4 4-4 4M13 16h4" />
        </Svg>
      )}
    </View>
  );
}

const styles = StyleSheet.create({ icon: { flexShrink: 0, marginRight: spacing.xxs } });
