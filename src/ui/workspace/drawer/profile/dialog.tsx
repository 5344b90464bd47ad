/*
 * Shows the dialogs of the author menu in one modal frame, where `kind` picks the title and the
 * body. The contact and support bodies are built here from authorCard(), while the announcement
 * and update kinds are passed on to OfficialInformation. Closing is up to the parent, which stops
 * rendering the dialog when onClose is called.
 */
import { Image, ScrollView, Text, View } from "react-native";
import { AppButton } from "@/ui/kit/controls/app-button";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalLayer } from "@/ui/kit/modals/layer";
import { authorCard } from "@/ui/workspace/drawer/author-card";
import { DrawerIconButton } from "@/ui/workspace/drawer/icon-button";
import { OfficialInformation } from "./official-information";
import { useProfileStyles } from "./styles";

export type ProfileDialogKind = keyof typeof profileDialogTitles;

/**
 * The footer's menu rows take their labels from here as well, so changing a title renames its row
 * too.
 */
export const profileDialogTitles = {
  announcement: "公告",
  update: "版本更新",
  contact: "联系作者",
  support: "赞赏作者",
} as const;

interface ProfileDialogProps {
  readonly kind: ProfileDialogKind;
  readonly onClose: () => void;
}

/**
 * The header and the guard lie outside the scroll area, so they don't move with the body. The
 * header's close button takes the focus on mount.
 */
export function ProfileDialog({ kind, onClose }: ProfileDialogProps) {
  const styles = useProfileStyles();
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
          <ProfileInformation kind={kind} />
          <AppButton label="关闭" onPress={onClose} />
        </ScrollView>
        <DoubleTapGuard />
      </View>
    </ModalLayer>
  );
}

/**
 * After the two returns, TypeScript has narrowed `kind` to "announcement" or "update". A new kind
 * would also end up in the last line, and compiles only if OfficialInformation accepts it.
 */
function ProfileInformation({ kind }: Pick<ProfileDialogProps, "kind">) {
  if (kind === "contact") return <AuthorContact />;
  if (kind === "support") return <AuthorSupport />;
  return <OfficialInformation kind={kind} />;
}

/**
 * Needs no fallback for an empty ID, because the footer leaves the contact row out in that case.
 */
function AuthorContact() {
  const styles = useProfileStyles();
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
 * The footer offers this only with a non-empty code, which is loaded as an image by its URI.
 */
function AuthorSupport() {
  const styles = useProfileStyles();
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
