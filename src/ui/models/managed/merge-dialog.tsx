/*
 * Asks for a source key and hands it to the caller, which moves that key's quota to the saved one.
 * Because the transfer cannot be undone, the dialog explains this above the field and uses a
 * danger button. While the transfer runs, the field, the cancel button and closing are all
 * blocked, so the user stays until the result is known.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { SOURCE_KEY_MAX_LENGTH } from "@/domain/models/managed/quota-merge";
import { AppButton } from "@/ui/kit/controls/app-button";
import { DialogCard } from "@/ui/kit/modals/dialog-card";
import { Field, FieldInput } from "@/ui/models/field";
import { useExclusiveTask } from "@/ui/models/use-exclusive-task";
import { useManagedModelStyles } from "./styles";

interface SiteQuotaMergeDialogProps {
  /** The caller reports the result, and closes the dialog after a success. */
  readonly onMerge: (sourceKey: string) => Promise<void>;
  readonly onClose: () => void;
}

/**
 * Shared by the visible label and the accessibility label, so the two agree while no transfer is
 * running.
 */
const CONFIRM_LABEL = "确认转入并注销来源密钥";

export function SiteQuotaMergeDialog({ onMerge, onClose }: SiteQuotaMergeDialogProps) {
  const styles = useManagedModelStyles();
  const [typed, setTyped] = useState("");
  const [running, runExclusive] = useExclusiveTask<"merge">();
  // The task hook gives null when nothing runs; any other value means a transfer is under way.
  const inFlight = running !== null;

  const submit = () =>
    runExclusive("merge", () => {
      // Empties the field at once, so the key does not stay in it during the transfer or after a
      // failure. The typed value of this render is unaffected, so the next line still passes on
      // the entered key.
      setTyped("");
      return onMerge(typed.trim());
    });

  return (
    <DialogCard
      title="增加额度"
      accessibilityLabel="增加小站额度"
      closeLabel="关闭增加额度"
      maxWidth={440}
      animation="none"
      onClose={() => {
        // The close handler has no disabled state here, so it has to ignore requests during a
        // transfer itself.
        if (!inFlight) onClose();
      }}
      actions={
        <View style={styles.block}>
          <AppButton
            tone="danger"
            label={CONFIRM_LABEL}
            accessibilityLabel={inFlight ? "正在转入额度，请稍候" : CONFIRM_LABEL}
            disabled={typed.trim() === ""}
            loading={inFlight}
            onPress={submit}
          />
          <AppButton tone="secondary" label="取消" disabled={inFlight} onPress={onClose} />
        </View>
      }
    >
      <Text style={styles.text}>
        将来源密钥的全部剩余额度转入当前已保存的小站密钥。当前密钥和有效期保持不变。
      </Text>
      <Text style={styles.warning}>
        转入成功后，来源密钥将永久注销，不能再使用或再次转入。此操作无法撤销。
      </Text>
      <View style={styles.dialogField}>
        <Field label="来源密钥">
          <FieldInput
            secureTextEntry
            aria-label="用于增加额度的来源密钥"
            placeholder="请输入来源密钥"
            textContentType="none"
            returnKeyType="done"
            maxLength={SOURCE_KEY_MAX_LENGTH}
            editable={!inFlight}
            value={typed}
            onChangeText={setTyped}
          />
        </Field>
      </View>
    </DialogCard>
  );
}
