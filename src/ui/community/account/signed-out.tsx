import { useState } from "react";
import { Text } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { ScrollPage } from "@/ui/community/page";
import { AppButton } from "@/ui/kit/controls/app-button";
import { MarketplaceAuthForm } from "./auth-form";
import { useMarketplaceAuthStyles } from "./styles";

interface SignInProps {
  readonly description?: string | undefined;
}

/** For a screen from which one can sign out: a sign-out that failed is finished first. */
export function SignedOutPage({ description }: SignInProps) {
  const styles = useMarketplaceAuthStyles();
  const signOutFailed = useAppStore((app) => app.marketplaceSignOutFailed);
  const pending = useAppStore((app) => app.marketplacePending);
  const logout = useAppStore((app) => app.marketplaceActions.logout);
  if (!signOutFailed) return <SignInPage description={description} />;
  return (
    <ScrollPage style={styles.page}>
      <Text style={styles.subtitle}>系统登录凭据尚未清除，请重试退出。</Text>
      <AppButton label="重试退出登录" loading={pending} onPress={() => void logout()} />
    </ScrollPage>
  );
}

export function SignInPage({ description }: SignInProps) {
  const styles = useMarketplaceAuthStyles();
  const isRestoring = useAppStore((app) => !app.marketplaceSession && app.marketplacePending);
  // After a restore that failed, a sign-in is pending without a session too. Its form must stay.
  const [hasTyped, setTyped] = useState(false);
  return (
    <ScrollPage style={styles.page}>
      {isRestoring && !hasTyped ? (
        <Text style={styles.subtitle}>正在恢复登录…</Text>
      ) : (
        <MarketplaceAuthForm description={description} onInput={() => setTyped(true)} />
      )}
    </ScrollPage>
  );
}
