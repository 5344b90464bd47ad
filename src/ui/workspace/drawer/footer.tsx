import { useEffect, useRef, useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import { FormPopover } from "@/ui/kit/forms/popover";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { authorCard } from "./author-card";
import { DrawerIconButton } from "./icon-button";
import { moveFocus } from "./move-focus";
import { ProfileDialog, type ProfileDialogKind } from "./profile-dialog";
import { DrawerRow } from "./row";

interface WorkspaceDrawerFooterProps {
  readonly onOpenSettings: () => void;
}

/** The settings button, and the publisher's menu when one is configured. */
export function WorkspaceDrawerFooter({ onOpenSettings }: WorkspaceDrawerFooterProps) {
  const styles = useStyles();
  const { wechatId, appreciationCode } = authorCard();
  const hasCard = wechatId !== "" || appreciationCode !== "";
  return (
    <View style={styles.footer}>
      {hasCard ? (
        <>
          <AuthorMenu onOpenSettings={onOpenSettings} />
          <DrawerIconButton icon="settings" label="打开设置" onPress={onOpenSettings} />
        </>
      ) : (
        <View style={styles.fill}>
          <DrawerRow icon="settings" label="设置" onPress={onOpenSettings} />
        </View>
      )}
    </View>
  );
}

const AUTHOR_NAME = "作者";

function AuthorMenu({ onOpenSettings }: WorkspaceDrawerFooterProps) {
  const styles = useStyles();
  const anchorRef = useRef<View>(null);
  const [expanded, setExpanded] = useState(false);
  const [dialog, setDialog] = useState<ProfileDialogKind | null>(null);
  const { wechatId, appreciationCode } = authorCard();
  const isCovered = expanded || dialog !== null;
  useEffect(() => {
    if (!isCovered) return;
    return () => {
      if (anchorRef.current) moveFocus(anchorRef.current);
    };
  }, [isCovered]);
  const choose = (action: () => void) => () => {
    setExpanded(false);
    action();
  };
  return (
    <>
      <Pressable
        ref={anchorRef}
        role="button"
        aria-label={`${AUTHOR_NAME}，打开作者菜单`}
        aria-expanded={expanded}
        onPress={() => setExpanded(!expanded)}
        style={({ pressed }) => [styles.identity, (pressed || expanded) && styles.highlighted]}
      >
        <View style={styles.avatar}>
          <Text style={styles.initial}>{AUTHOR_NAME.slice(0, 1)}</Text>
        </View>
        <Text numberOfLines={1} style={styles.name}>
          {AUTHOR_NAME}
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
          {wechatId !== "" && (
            <DrawerRow
              icon="message"
              label="联系作者"
              onPress={choose(() => setDialog("contact"))}
            />
          )}
          {appreciationCode !== "" && (
            <DrawerRow
              icon="sparkles"
              label="赞赏作者"
              onPress={choose(() => setDialog("support"))}
            />
          )}
        </FormPopover>
      )}
      {dialog && <ProfileDialog kind={dialog} onClose={() => setDialog(null)} />}
    </>
  );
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
    fill: { flex: 1 },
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
    initial: { ...typography.caption, fontWeight: "600", color: colors.ink },
    name: { ...typography.body, lineHeight: 20, flex: 1, color: colors.ink },
  }),
);
