import { Text, View } from "react-native";
import type { SyncStatus } from "@/domain/sync/status";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useSyncStyles } from "./styles";
import { localTime } from "./texts";
import type { SendSyncRequest } from "./use-requests";

interface SyncHistoryPanelProps {
  readonly status: SyncStatus;
  readonly pending: boolean;
  readonly send: SendSyncRequest;
}

export function SyncHistoryPanel({ status, pending, send }: SyncHistoryPanelProps) {
  const styles = useSyncStyles();
  const confirm = useConfirm();
  const restore = async (historyId: string, title: string) => {
    const message = `将恢复“${title}”，当前版本会保留。`;
    if (await confirm({ title: "恢复到本机", message, confirmLabel: "恢复" })) {
      await send({ operation: "restore", historyId });
    }
  };
  return (
    <>
      <Text style={styles.muted}>恢复只更新本机，下次手动同步时再上传。原版本会继续保留。</Text>
      {status.history.map(({ id, title, description, at, canRestore }) => (
        <View key={id} role="group" aria-label={`${title}，${description}`} style={styles.card}>
          <Text style={styles.title}>{title}</Text>
          <Text style={styles.muted}>{`${description} · ${localTime(at)}`}</Text>
          <AppButton
            label="恢复这个版本"
            tone="secondary"
            disabled={pending || !canRestore}
            onPress={() => void restore(id, title)}
          />
        </View>
      ))}
    </>
  );
}
