import { useEffect, useState } from "react";
import { StyleSheet, Text, View } from "react-native";
import type { ConversationSyncRemote } from "@/domain/conversation/sync-remote";
import { IconButton } from "@/ui/kit/controls/icon-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { useCopy } from "./use-copy";

interface MessageActionsProps {
  readonly timestamp: string;
  /** Resolves to true when the reply was copied. */
  readonly onCopy?: (() => Promise<boolean>) | undefined;
}

const COPIED_MARK_MS = 2000;

/** The row under a reply. */
export function ConversationMessageActions({ timestamp, onCopy }: MessageActionsProps) {
  const styles = useStyles();
  return (
    <View style={styles.actions}>
      {onCopy && <CopyMessageButton onCopy={onCopy} />}
      <MessageTimestamp timestamp={timestamp} />
    </View>
  );
}

function CopyMessageButton({ onCopy }: { readonly onCopy: () => Promise<boolean> }) {
  const toast = useAppToast();
  // Counts the copies since the mark appeared, so that each one restarts its timer.
  const [copies, setCopies] = useState(0);
  const { copy } = useCopy(onCopy, () => {
    setCopies((count) => count + 1);
    toast.showSuccess("已复制回复");
  });
  useEffect(() => {
    if (copies === 0) return;
    const timer = setTimeout(() => setCopies(0), COPIED_MARK_MS);
    return () => clearTimeout(timer);
  }, [copies]);
  return (
    <IconButton
      icon={copies > 0 ? "check" : "copy"}
      accessibilityLabel={copies > 0 ? "已复制" : "复制回复"}
      onPress={copy}
    />
  );
}

export function MessageTimestamp({ timestamp }: { readonly timestamp: string }) {
  const styles = useStyles();
  return timestamp === "" ? null : <Text style={styles.timestamp}>{timestamp}</Text>;
}

/** Names the attachments that stayed on the device from which a message came. */
export function ConversationRemoteDetails({ remote }: { readonly remote: ConversationSyncRemote }) {
  const styles = useStyles();
  const names = remote.attachments?.map(({ name }) => name) ?? [];
  if (names.length === 0) return null;
  return <Text style={styles.remote}>{`附件（内容未同步）：${names.join("、")}`}</Text>;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    // The button's icon, not its square, lines up with the text above.
    actions: { flexDirection: "row", alignItems: "center", gap: spacing.xxs, marginLeft: -7 },
    timestamp: { ...typography.micro, fontWeight: "400", flexShrink: 1, color: colors.faint },
    remote: { ...typography.micro, fontWeight: "400", color: colors.muted },
  }),
);
