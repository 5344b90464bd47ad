/*
 * Renders the drawer's bottom bar: an author button that opens a popover menu, with a settings
 * button beside it. Choosing a menu row folds the popover and then either calls out to another
 * screen or sets the kind of profile dialog, so the menu and a dialog take turns. The name and the
 * new-version dot are read from the app store, which the bar asks to refresh when it mounts. Focus
 * goes back to the author button once neither the menu nor a dialog covers it.
 */
import { useRouter } from "expo-router";
import { useEffect, useRef, useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { isNewVersionPublished } from "@/application/official/state";
import type { MarketplaceSession } from "@/domain/community/account";
import { currentState, useAppStore } from "@/ui/app-store";
import { FormPopover } from "@/ui/kit/forms/popover";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { authorCard } from "./author-card";
import { DrawerIconButton } from "./icon-button";
import { moveFocus } from "./move-focus";
import { ProfileDialog, type ProfileDialogKind, profileDialogTitles } from "./profile/dialog";
import { DrawerRow } from "./row";

interface WorkspaceDrawerFooterProps {
  /**
   * Used twice: directly by the settings button, and by the menu's settings row, which folds the
   * menu first.
   */
  readonly onOpenSettings: () => void;
}

/** The author's name with its menu, and the settings button. It is mounted when the drawer opens. */
export function WorkspaceDrawerFooter({ onOpenSettings }: WorkspaceDrawerFooterProps) {
  const styles = useStyles();
  // Reads the store once through currentState instead of subscribing, so the empty dependency list
  // holds and later store changes don't start these requests again. Nothing waits for them: the
  // bar renders from what the store holds and updates through its selectors.
  useEffect(() => {
    const app = currentState();
    void app.marketplaceActions.restore({ quiet: true });
    void app.refreshAppAlerts();
  }, []);
  return (
    <View style={styles.footer}>
      <AuthorMenu onOpenSettings={onOpenSettings} />
      <DrawerIconButton icon="settings" label="打开设置" onPress={onOpenSettings} />
    </View>
  );
}

function AuthorMenu({ onOpenSettings }: WorkspaceDrawerFooterProps) {
  const styles = useStyles();
  const router = useRouter();
  // The selector returns a plain string, so two sessions with the same display name give equal
  // results.
  const name = useAppStore((app) => authorName(app.marketplaceSession));
  const hasNewVersion = useAppStore(isNewVersionPublished);
  const anchorRef = useRef<View>(null);
  const [expanded, setExpanded] = useState(false);
  const [dialog, setDialog] = useState<ProfileDialogKind | null>(null);
  const { wechatId, appreciationCode } = authorCard();
  // Menu and dialog count as one cover. Choosing a dialog row sets `expanded` to false and
  // `dialog` to a kind in the same press, which React batches, so this stays true through the
  // hand-over and the focus isn't pulled back in between.
  const isCovered = expanded || dialog !== null;
  // The work is done in the cleanup, which runs when `isCovered` turns from true to false. It also
  // runs when the footer unmounts while covered; the ref is null by then, hence the check.
  useEffect(() => {
    if (!isCovered) return;
    return () => {
      if (anchorRef.current) moveFocus(anchorRef.current);
    };
  }, [isCovered]);
  // Builds a press handler that folds the menu before it acts. For the contact row that means
  // setExpanded(false), then setDialog("contact").
  const choose = (action: () => void) => () => {
    setExpanded(false);
    action();
  };
  // Takes the label and the press handler from the same kind, so a row can't open a dialog with
  // another title.
  const dialogRow = (kind: ProfileDialogKind) => ({
    label: profileDialogTitles[kind],
    onPress: choose(() => setDialog(kind)),
  });
  return (
    <>
      <Pressable
        ref={anchorRef}
        role="button"
        aria-label={`${name}，打开作者菜单`}
        aria-expanded={expanded}
        onPress={() => setExpanded(!expanded)}
        style={({ pressed }) => [styles.identity, (pressed || expanded) && styles.highlighted]}
      >
        <View style={styles.avatar}>
          <Text style={styles.initial}>{[...name][0]}</Text>
          {hasNewVersion && (
            <View style={styles.corner}>
              <NewVersionDot />
            </View>
          )}
        </View>
        <Text numberOfLines={1} style={styles.name}>
          {name}
        </Text>
      </Pressable>
      {expanded && (
        <FormPopover
          anchorRef={anchorRef}
          label="作者菜单"
          closeLabel="关闭作者菜单"
          minimumWidth={220}
          onClose={() => setExpanded(false)}
        >
          <DrawerRow icon="settings" label="设置" onPress={choose(onOpenSettings)} />
          <DrawerRow icon="bell" {...dialogRow("announcement")} />
          <DrawerRow
            icon="download"
            badge={hasNewVersion && <NewVersionDot />}
            {...dialogRow("update")}
          />
          <DrawerRow
            icon="message"
            label="反馈"
            onPress={choose(() => router.navigate("/settings/feedback"))}
          />
          {wechatId !== "" && <DrawerRow icon="message" {...dialogRow("contact")} />}
          {appreciationCode !== "" && <DrawerRow icon="sparkles" {...dialogRow("support")} />}
        </FormPopover>
      )}
      {dialog && <ProfileDialog kind={dialog} onClose={() => setDialog(null)} />}
    </>
  );
}

/**
 * Falls back to the default for a null session, one that isn't authenticated, a missing user and a
 * name of spaces only, which trim turns into a falsy "". A name like "  Ink " becomes "Ink". The
 * result is never empty, so the avatar has a first character to show; spreading the string there
 * takes a whole code point, which keeps an emoji from being cut in half.
 */
function authorName(session: MarketplaceSession | null): string {
  return (session?.authenticated && session.user?.displayName.trim()) || "作者";
}

/**
 * Has no text of its own, so the label is all a screen reader can announce.
 */
function NewVersionDot() {
  return <View role="img" aria-label="有新的 App 发布版本" style={useStyles().dot} />;
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    footer: {
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xs,
      paddingHorizontal: spacing.md,
      paddingVertical: spacing.xs,
      borderTopWidth: StyleSheet.hairlineWidth,
      borderTopColor: colors.border,
    },
    identity: {
      flex: 1,
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.md,
      paddingHorizontal: spacing.xs,
      borderRadius: radii.md,
    },
    highlighted: { backgroundColor: colors.surfaceHover },
    avatar: {
      width: 32,
      height: 32,
      alignItems: "center",
      justifyContent: "center",
      borderRadius: radii.round,
      backgroundColor: colors.surfaceSelected,
    },
    corner: { position: "absolute", top: 0, right: 0 },
    dot: {
      width: 8,
      height: 8,
      borderRadius: radii.round,
      backgroundColor: colors.danger,
      pointerEvents: "none",
    },
    initial: { ...typography.caption, fontWeight: "600", color: colors.ink },
    name: { ...typography.body, lineHeight: 20, flex: 1, color: colors.ink },
  }),
);
