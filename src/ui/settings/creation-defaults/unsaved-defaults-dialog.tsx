import { Text, View } from "react-native";
import { AppButton } from "@/ui/kit/app-button";
import { ModalLayer } from "@/ui/kit/modal-layer";
import { useCreationDefaultsStyles } from "./creation-defaults-styles";

interface UnsavedDefaultsDialogProps {
  readonly onSave: () => void;
  readonly onDiscard: () => void;
  readonly onStay: () => void;
}

const TITLE = "默认结构尚未保存";

export function UnsavedDefaultsDialog({ onSave, onDiscard, onStay }: UnsavedDefaultsDialogProps) {
  const styles = useCreationDefaultsStyles();
  return (
    <ModalLayer label={TITLE} closeLabel={`关闭${TITLE}`} onClose={onStay}>
      <View style={styles.dialog}>
        <Text role="heading" style={styles.dialogTitle}>
          {TITLE}
        </Text>
        <Text style={styles.note}>保存后用于新建作品，或放弃本次修改。</Text>
        <View style={styles.dialogButtons}>
          <AppButton label="保存并离开" onPress={onSave} />
          <AppButton label="放弃修改" tone="secondary" onPress={onDiscard} />
          <AppButton label="继续编辑" tone="ghost" onPress={onStay} />
        </View>
      </View>
    </ModalLayer>
  );
}
