import { useState } from "react";
import { Text, View } from "react-native";
import type { MovedModel, SyncInitializationPreview, SyncStatus } from "@/domain/sync/status";
import { AppButton } from "@/ui/kit/controls/app-button";
import { type Confirmation, useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useScrollToEnd } from "./scroll";
import { otherDevices } from "./status/presentation";
import { useSyncStyles } from "./styles";
import { localTime } from "./texts";
import type { SendSyncRequest } from "./use-requests";

interface SyncInitializationPanelProps {
  readonly status: SyncStatus;
  readonly pending: boolean;
  readonly send: SendSyncRequest;
}

/** Replaces all works and libraries with another device's, after a preview and a confirmation. */
export function SyncInitializationPanel({ status, pending, send }: SyncInitializationPanelProps) {
  const styles = useSyncStyles();
  const confirm = useConfirm();
  const [chosenId, setChosenId] = useState<string | null>(null);
  const [preview, setPreview] = useState<SyncInitializationPreview | null>(null);
  const sources = otherDevices(status);
  const selected = sources.find(({ id }) => id === chosenId) ?? sources[0];

  const download = async (deviceId: string) => {
    setPreview(null);
    const response = await send({ operation: "preview-initialization", deviceId });
    if (response?.kind === "initialization-preview") setPreview(response.preview);
  };
  const initialize = async (shown: SyncInitializationPreview) => {
    if (!(await confirm(confirmationOf(shown)))) return;
    setPreview(null);
    await send({ operation: "initialize", token: shown.token });
  };

  return (
    <View style={styles.card}>
      <Text style={styles.title}>用远端数据初始化本机</Text>
      <Text style={styles.text}>
        让手机的作品和资料与来源电脑已上传的版本一致。请先在电脑端完成同步。
      </Text>
      <Text style={styles.muted}>
        将清除手机全部作品、素材库、技能库、旧会话和本机同步历史，包括未上传的修改。网盘连接、模型配置和密钥保留。
      </Text>
      <Text style={styles.muted}>
        先下载并校验，确认后才替换。其中不含对话；已开启对话同步的作品，下次同步时取回对话。
      </Text>
      <Text style={styles.label}>来源设备</Text>
      {sources.length === 0 && (
        <Text style={styles.muted}>
          尚未发现其他设备上传的数据。请先在电脑端同步，再检查远端更新。
        </Text>
      )}
      {sources.map(({ id, name, updatedAt }) => (
        <View key={id} style={styles.actions}>
          <AppButton
            label={id === selected?.id ? `${name}（已选择）` : name}
            tone={id === selected?.id ? "primary" : "secondary"}
            selected={id === selected?.id}
            disabled={pending}
            onPress={() => {
              setChosenId(id);
              setPreview(null);
            }}
          />
          <Text style={styles.muted}>{`最后上传：${localTime(updatedAt)}`}</Text>
        </View>
      ))}
      <AppButton
        label={preview ? "重新下载预览" : "下载并预览远端数据"}
        tone="secondary"
        disabled={pending || !selected}
        onPress={selected && (() => void download(selected.id))}
      />
      {preview && (
        <PreviewCard preview={preview} pending={pending} onUse={() => void initialize(preview)} />
      )}
    </View>
  );
}

interface PreviewCardProps {
  readonly preview: SyncInitializationPreview;
  readonly pending: boolean;
  readonly onUse: () => void;
}

function PreviewCard({ preview, pending, onUse }: PreviewCardProps) {
  const styles = useSyncStyles();
  const scrollToEnd = useScrollToEnd();
  const { deviceName, remoteUpdatedAt, localItemCount, itemCount, fileCount, movedModels } =
    preview;
  return (
    <View aria-live="polite" style={styles.card} onLayout={scrollToEnd}>
      <Text style={styles.title}>远端数据已校验，可以初始化</Text>
      <Text style={styles.text}>{`来源：${deviceName}`}</Text>
      <Text style={styles.text}>{`版本时间：${localTime(remoteUpdatedAt)}`}</Text>
      <Text style={styles.text}>
        {`替换本机 ${localItemCount} 项作品和资料，导入远端 ${itemCount} 项、${fileCount} 个文件。`}
      </Text>
      {movedModels && (
        <Text selectable style={styles.text}>
          {movedModelsText(movedModels)}
        </Text>
      )}
      <Text style={styles.muted}>本机独有内容也会清除。远端或本机出现新修改时，需要重新预览。</Text>
      <AppButton label="清除本机数据并初始化" tone="danger" disabled={pending} onPress={onUse} />
    </View>
  );
}

function movedModelsText(models: readonly MovedModel[]): string {
  return [
    "以下模型的接口地址与本机不同，请先核对：初始化后，对话和作品内容会发往新地址。",
    ...models.map(({ title, address }) => `“${title}”在远端的接口地址：${address}`),
  ].join("\n");
}

function confirmationOf(preview: SyncInitializationPreview): Confirmation {
  const { deviceName, itemCount, remoteUpdatedAt, movedModels } = preview;
  return {
    title: "清除本机创作数据并初始化？",
    message: [
      `将清除本机全部作品、素材库、技能库、旧会话和本机同步历史，包括未上传的修改，并替换为“${deviceName}”已上传的 ${itemCount} 项内容。`,
      `远端版本：${localTime(remoteUpdatedAt)}。`,
      ...(movedModels ? [movedModelsText(movedModels)] : []),
      `网盘连接和${movedModels ? "其他" : ""}模型配置保留。此操作不会删除远端数据。`,
    ].join("\n\n"),
    confirmLabel: "清除并初始化",
    destructive: true,
  };
}
