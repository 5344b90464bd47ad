/*
 * Shows one of two modal dialogs about the author: a contact ID or an image of a payment code.
 * `kind` picks the title and the body, while the header, the scroll area and the close buttons are
 * common to both. The content comes from authorCard() at render time. The dialog holds no state,
 * so it goes away only when the parent reacts to onClose.
 */
import { Image, ScrollView, StyleSheet, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { radii, spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { authorCard } from "./author-card";
import { DrawerIconButton } from "./icon-button";

/**
 * Derived from the titles, so each kind has one.
 */
export type ProfileDialogKind = keyof typeof profileDialogTitles;

/**
 * A kind added here needs its own branch in ProfileDialog too, where anything but "contact" gets
 * the support body.
 */
const profileDialogTitles = { contact: "联系作者", support: "赞赏作者" } as const;

interface ProfileDialogProps {
  readonly kind: ProfileDialogKind;
  readonly onClose: () => void;
}

/**
 * The title is also built into the close labels. For "contact" the layer's reads 关闭联系作者 and the
 * header button's 关闭联系作者窗口, so the two can be told apart by ear.
 */
export function ProfileDialog({ kind, onClose }: ProfileDialogProps) {
  const styles = useStyles();
  const title = profileDialogTitles[kind];
  return (
    <ModalLayer label={title} closeLabel={`关闭${title}`} animation="none" onClose={onClose}>
      <View style={styles.panel}>
        <View style={styles.header}>
          <Text role="heading" style={styles.title}>
            {title}
          </Text>
          <DrawerIconButton
            focusOnMount
            icon="close"
            label={`关闭${title}窗口`}
            onPress={onClose}
          />
        </View>
        <ScrollView style={styles.scroll} contentContainerStyle={styles.body}>
          {kind === "contact" ? <AuthorContact /> : <AuthorSupport />}
          <AppButton label="关闭" onPress={onClose} />
        </ScrollView>
      </View>
    </ModalLayer>
  );
}

/**
 * Shows the ID as it is, with no fallback for an empty one, so whoever offers this kind has to
 * check first. The text is selectable so that it can be copied.
 */
function AuthorContact() {
  const styles = useStyles();
  return (
    <>
      <Text style={styles.description}>
        如果你有任何反馈，或者想体验最新版本，请添加作者微信并加入交流群。
      </Text>
      <View style={styles.card}>
        <Text style={styles.caption}>微信号</Text>
        <Text selectable style={styles.value}>
          {authorCard().wechatId}
        </Text>
      </View>
    </>
  );
}

/**
 * Uses `appreciationCode` as the URI of an image, so it has to be something Image can load.
 */
function AuthorSupport() {
  const styles = useStyles();
  return (
    <>
      <Text style={styles.description}>
        赞赏将用于 Quillmere
        的服务器维护、功能开发与体验优化。感谢你的支持，赞赏完全自愿，请量力而行。
      </Text>
      <Text style={styles.description}>可截图后，在微信中从相册识别收款码。</Text>
      <View style={styles.card}>
        <Text style={styles.caption}>微信赞赏</Text>
        <Image
          role="img"
          aria-label="微信赞赏收款码"
          resizeMode="contain"
          source={{ uri: authorCard().appreciationCode }}
          style={styles.code}
        />
      </View>
    </>
  );
}

/**
 * The panel is capped at 90% of the height, and `flexGrow: 0` keeps the scroll area from filling
 * it when the content is short. The code's image has no size of its own from a URI, so its height
 * follows from its width through the aspect ratio: at the full 320 it is 320 high.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    panel: {
      width: "100%",
      maxWidth: 430,
      maxHeight: "90%",
      alignSelf: "center",
      borderRadius: radii.lg,
      backgroundColor: colors.surface,
    },
    header: {
      flexDirection: "row",
      alignItems: "center",
      paddingLeft: spacing.xl,
      paddingRight: spacing.xs,
      paddingVertical: spacing.xs,
    },
    title: { ...typography.title, flex: 1, color: colors.ink },
    scroll: { flexGrow: 0 },
    body: { gap: spacing.md, paddingHorizontal: spacing.xl, paddingBottom: spacing.xl },
    description: { ...typography.body, lineHeight: 22, color: colors.muted },
    card: {
      gap: spacing.xs,
      padding: spacing.lg,
      borderRadius: radii.md,
      backgroundColor: colors.surfaceMuted,
    },
    caption: { ...typography.caption, color: colors.faint },
    value: { ...typography.title, color: colors.ink },
    code: { width: "100%", maxWidth: 320, aspectRatio: 1, alignSelf: "center" },
  }),
);
