/*
 * Lets the user add, replace or remove the site key. The typed text stays in local state until the
 * save callback receives it trimmed, and the callback's boolean decides whether the field is
 * emptied. Removal first passes through a confirmation dialog, and the parent is called after a
 * yes.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { Field, FieldInput } from "@/ui/models/field";
import { useManagedModelStyles } from "./styles";

interface SiteModelKeyPanelProps {
  /**
   * Switches the texts from adding to replacing and makes the remove button appear. A stored key
   * itself is not passed in, so the field starts out empty either way.
   */
  readonly configured: boolean;
  readonly disabled: boolean;
  readonly busy: boolean;
  /** Tells whether it was saved. */
  readonly onSave: (key: string) => Promise<boolean>;
  readonly onClear: () => void;
}

export function SiteModelKeyPanel(props: SiteModelKeyPanelProps) {
  const { configured, disabled, busy, onSave, onClear } = props;
  const styles = useManagedModelStyles();
  const confirm = useConfirm();
  const [typed, setTyped] = useState("");

  const save = async () => {
    // A failed save leaves the text in place, so the key can be corrected or sent again without
    // retyping. The button applies the same trim to its check, so input of spaces alone leaves it
    // disabled.
    if (await onSave(typed.trim())) setTyped("");
  };
  const clear = async () => {
    const isConfirmed = await confirm({
      title: "移除小站密钥？",
      message: "本机的小站模型配置和密钥将被移除，聊天记录会保留。",
      confirmLabel: "移除",
      destructive: true,
    });
    // Declining the dialog ends here with nothing changed.
    if (isConfirmed) onClear();
  };

  return (
    <View style={styles.card}>
      <Text style={styles.title}>{configured ? "小站密钥已添加" : "添加你的小站密钥"}</Text>
      <Text style={styles.text}>使用官方小站签发的模型密钥，添加后自动加载可用模型。</Text>
      <Field label="模型密钥">
        <FieldInput
          secureTextEntry
          aria-label="官方小站模型密钥"
          placeholder={configured ? "输入新密钥以替换" : "请输入官方小站模型密钥"}
          editable={!disabled && !busy}
          value={typed}
          onChangeText={setTyped}
        />
      </Field>
      <View style={styles.actions}>
        <AppButton
          label={configured ? "替换密钥" : "添加密钥"}
          disabled={disabled || typed.trim() === ""}
          busy={busy}
          onPress={save}
        />
        {configured && (
          <AppButton
            label="移除密钥"
            tone="danger"
            disabled={disabled}
            busy={busy}
            onPress={clear}
          />
        )}
      </View>
    </View>
  );
}
