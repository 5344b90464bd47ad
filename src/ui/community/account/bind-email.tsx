import { useState } from "react";
import { Text } from "react-native";
import { MarketplaceBindEmailInputSchema } from "@/domain/community/account";
import { safeParse } from "@/domain/core/schema";
import { useAppStore } from "@/ui/app-store";
import { MarketplacePanel } from "@/ui/community/panel";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { MarketplaceEmailCodeFields } from "./email-code-fields";

export function MarketplaceBindEmail({ onClose }: { readonly onClose: () => void }) {
  const styles = useMarketplaceStyles();
  const { showError, showSuccess } = useAppToast();
  const pending = useAppStore((app) => app.marketplacePending);
  const bindEmail = useAppStore((app) => app.marketplaceActions.bindEmail);
  const storedEmail = useAppStore((app) => app.marketplaceSession?.user?.email);
  const [email, setEmail] = useState(storedEmail ?? "");
  const [emailCode, setEmailCode] = useState("");

  const bind = async () => {
    const input = safeParse(MarketplaceBindEmailInputSchema, { email, emailCode });
    if (!input.success) return showError("请填写有效邮箱和 6 位验证码。");
    if (!(await bindEmail(input.output))) return;
    showSuccess("邮箱已验证并绑定。");
    onClose();
  };

  return (
    <MarketplacePanel title="绑定邮箱（可选）" busy={pending} onClose={onClose}>
      <Text style={styles.muted}>老用户可以自愿绑定邮箱，不绑定也能继续正常使用。</Text>
      <MarketplaceEmailCodeFields
        purpose="account"
        email={email}
        code={emailCode}
        onEmail={setEmail}
        onCode={setEmailCode}
      />
      <AppButton label="验证并绑定" loading={pending} onPress={() => void bind()} />
      <AppButton label="暂不绑定" tone="secondary" disabled={pending} onPress={onClose} />
    </MarketplacePanel>
  );
}
