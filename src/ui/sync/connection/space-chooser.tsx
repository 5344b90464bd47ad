import { Text, View } from "react-native";
import type { SyncSpace } from "@/domain/sync/remote-records";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useSyncStyles } from "@/ui/sync/styles";

interface SpaceChooserProps {
  readonly spaces: readonly SyncSpace[];
  readonly canCreate: boolean;
  readonly pending: boolean;
  /** Null asks for a new space. */
  readonly onJoin: (spaceId: string | null) => void;
  readonly onBack: () => void;
}

export function SpaceChooser({ spaces, canCreate, pending, onJoin, onBack }: SpaceChooserProps) {
  const styles = useSyncStyles();
  return (
    <View style={styles.card}>
      <Text role="heading" style={styles.title}>
        选择同步空间
      </Text>
      <Text style={styles.muted}>加入电脑上使用的同一空间，首次同步前会展示内容预览。</Text>
      {spaces.map(({ id, name, itemCount, lastUpdatedAt, createdAt }) => {
        const summary = `${itemCount} 项 · 最近更新 ${(lastUpdatedAt ?? createdAt).slice(0, 10)}`;
        return (
          <AppButton
            key={id}
            label={name}
            description={summary}
            accessibilityLabel={`${name}，${summary}`}
            disabled={pending}
            onPress={() => onJoin(id)}
          />
        );
      })}
      {canCreate && (
        <AppButton
          label="建立新的写作空间"
          tone={spaces.length > 0 ? "secondary" : "primary"}
          disabled={pending}
          onPress={() => onJoin(null)}
        />
      )}
      <AppButton label="返回连接设置" tone="ghost" onPress={onBack} />
    </View>
  );
}
