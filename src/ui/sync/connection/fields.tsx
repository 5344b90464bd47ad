import { type ComponentProps, useState } from "react";
import { Linking, Text, View } from "react-native";
import type { SyncConfig } from "@/domain/sync/config";
import { AppButton } from "@/ui/kit/controls/app-button";
import { SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useSyncStyles } from "@/ui/sync/styles";
import { JIANGUOYUN_ENDPOINT, JIANGUOYUN_PASSWORD_HELP, receiverNote } from "./draft";

interface ConnectionFieldsProps {
  readonly draft: SyncConfig;
  readonly password: string;
  readonly hasSavedPassword: boolean;
  readonly onChange: (changes: Partial<SyncConfig>) => void;
  readonly onChangePassword: (password: string) => void;
}

const PROVIDERS = [
  { value: "jianguoyun", label: "坚果云" },
  { value: "webdav", label: "其他 WebDAV" },
] as const;

export function ConnectionFields({
  draft,
  password,
  hasSavedPassword,
  onChange,
  onChangePassword,
}: ConnectionFieldsProps) {
  const styles = useSyncStyles();
  const toast = useAppToast();
  const receiver = draft.provider === "webdav" && receiverNote(draft.endpoint);
  const [showsAdvanced, setShowsAdvanced] = useState(false);
  const openHelp = () => {
    Linking.openURL(JIANGUOYUN_PASSWORD_HELP).catch(() => toast.showError("无法打开帮助页面。"));
  };
  return (
    <>
      <SegmentedControl
        role="group"
        options={PROVIDERS}
        value={draft.provider}
        onChange={(provider) =>
          onChange(
            provider === "jianguoyun" ? { provider, endpoint: JIANGUOYUN_ENDPOINT } : { provider },
          )
        }
      />
      {draft.provider === "webdav" && (
        <Field
          label="服务器地址"
          aria-label="WebDAV 服务器地址"
          placeholder="https://example.com/dav/"
          inputMode="url"
          value={draft.endpoint}
          onChangeText={(endpoint) => onChange({ endpoint })}
        />
      )}
      {receiver && <Text style={styles.muted}>{receiver}</Text>}
      <Field
        label="账号"
        aria-label="网盘账号"
        value={draft.username}
        onChangeText={(username) => onChange({ username })}
      />
      <Field
        label="应用密码"
        aria-label="网盘应用密码"
        placeholder={hasSavedPassword ? "留空使用已保存的密码" : "填写网盘的应用密码"}
        secureTextEntry
        autoCorrect={false}
        value={password}
        onChangeText={onChangePassword}
      />
      {draft.provider === "jianguoyun" && (
        <AppButton label="如何获取应用密码" tone="ghost" onPress={openHelp} />
      )}
      <AppButton
        label="高级设置"
        tone="ghost"
        icon={showsAdvanced ? "chevron-up" : "chevron-down"}
        expanded={showsAdvanced}
        onPress={() => setShowsAdvanced(!showsAdvanced)}
      />
      {showsAdvanced && (
        <>
          <Field
            label="同步目录"
            value={draft.directory}
            onChangeText={(directory) => onChange({ directory })}
          />
          <Field
            label="设备名称"
            value={draft.deviceName}
            onChangeText={(deviceName) => onChange({ deviceName })}
          />
        </>
      )}
    </>
  );
}

type FieldProps = ComponentProps<typeof FormTextInput> & { readonly label: string };

function Field({ label, ...field }: FieldProps) {
  const styles = useSyncStyles();
  return (
    <View>
      <Text style={styles.label}>{label}</Text>
      <FormTextInput aria-label={label} autoCapitalize="none" {...field} />
    </View>
  );
}
