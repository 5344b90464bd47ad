import { Text, View } from "react-native";
import type { SyncStatus } from "@/domain/sync/status";
import { useSyncStyles } from "./styles";
import { localTime } from "./texts";

export function SyncDevicesPanel({ status }: { readonly status: SyncStatus }) {
  const styles = useSyncStyles();
  const lastCheck = status.lastCheckedAt ? ` 最后检查：${localTime(status.lastCheckedAt)}` : "";
  return (
    <>
      <Text
        style={styles.muted}
      >{`设备记录来自上次同步检查，不代表当前在线状态。${lastCheck}`}</Text>
      {status.devices.map(({ id, name, receivedCurrent, updatedAt }) => {
        const isOwn = id === status.deviceId;
        const receipt = receivedCurrent ? "已取回本机最新提交" : "尚未确认取回本机最新提交";
        return (
          <View key={id} style={styles.card}>
            <Text style={styles.title}>{isOwn ? `${name}（本机）` : name}</Text>
            <Text style={styles.muted}>
              {`${isOwn ? "最近上传" : receipt} · ${localTime(updatedAt)}`}
            </Text>
          </View>
        );
      })}
    </>
  );
}
