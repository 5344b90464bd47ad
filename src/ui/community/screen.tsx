import { Fragment, type ReactNode, useLayoutEffect } from "react";
import { signedInUserId } from "@/domain/community/account";
import { useAppStore } from "@/ui/app-store";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { useErrorToast } from "@/ui/kit/toasts/use-error-toast";
import { SettingsScreen } from "@/ui/settings/screen";
import { KeptStateProvider } from "./kept-state";
import { useMarketplaceStyles } from "./styles";

interface CommunityScreenProps {
  readonly title: string;
  /** While true, the back button ignores presses. */
  readonly busy?: boolean;
  readonly signedOut: ReactNode;
  /** Shown while signed in, and mounted anew for another user. */
  readonly children: ReactNode;
}

/** The frame of every page that needs the community account. */
export function CommunityScreen({
  title,
  busy = false,
  signedOut,
  children,
}: CommunityScreenProps) {
  const styles = useMarketplaceStyles();
  const userId = useAppStore((app) => signedInUserId(app.marketplaceSession));
  const restore = useAppStore((app) => app.marketplaceActions.restore);
  useErrorToast(useAppStore((app) => app.marketplaceError));
  // Before the first paint, or the sign-in form would flash up.
  useLayoutEffect(() => void restore(), [restore]);
  return (
    <SettingsScreen title={title} backLabel="返回工作区" parent="/" busy={busy}>
      <KeyboardAvoidingContainer style={styles.screen}>
        <KeptStateProvider page={title}>
          {userId === undefined ? signedOut : <Fragment key={userId}>{children}</Fragment>}
        </KeptStateProvider>
      </KeyboardAvoidingContainer>
    </SettingsScreen>
  );
}
