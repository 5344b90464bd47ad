import { Text, View } from "react-native";
import { useAppStore } from "@/ui/app-store";
import { forgetKeptState } from "@/ui/community/kept-state";
import { dotted } from "@/ui/community/labels";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";

export function MarketplaceAccount({ onBind }: { readonly onBind: () => void }) {
  const styles = useMarketplaceStyles();
  const session = useAppStore((app) => app.marketplaceSession);
  const pending = useAppStore((app) => app.marketplacePending);
  const logout = useAppStore((app) => app.marketplaceActions.logout);
  const isVerified = session?.user?.emailVerifiedAt !== undefined;
  return (
    <View style={styles.account}>
      <View style={styles.identity}>
        <Text numberOfLines={2} style={styles.accountName}>
          {session?.user?.displayName}
        </Text>
        <Text style={styles.small}>
          {dotted(isVerified ? "邮箱已验证" : "邮箱未绑定", !session?.persistent && "本次登录")}
        </Text>
      </View>
      <View style={styles.accountActions}>
        {!isVerified && (
          <AppButton label="绑定邮箱" tone="ghost" disabled={pending} onPress={onBind} />
        )}
        <AppButton
          label="退出登录"
          tone="ghost"
          disabled={pending}
          onPress={() => {
            forgetKeptState();
            void logout();
          }}
        />
      </View>
    </View>
  );
}
