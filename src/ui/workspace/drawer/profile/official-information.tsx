/*
 * Shows either the announcements or the version cards from one alerts record in the app store, and
 * asks the store to load it again on mount. The pending flag and the error come from the store
 * too, so both kinds share the same loading caption, failure toast and reload button. After a
 * failed load, alerts that the store still holds stay on screen with a note that they are from the
 * last success.
 */
import { useEffect } from "react";
import { Linking, Text, View } from "react-native";
import type { AppAlerts } from "@/domain/official/alerts";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { ProfileAnnouncementList } from "./announcement-list";
import { useProfileStyles } from "./styles";

const REFRESH_LABELS = { announcement: "刷新公告", update: "刷新信息" } as const;

/** The announcements or the versions, loaded anew whenever they are shown. */
export function OfficialInformation({ kind }: { readonly kind: keyof typeof REFRESH_LABELS }) {
  const styles = useProfileStyles();
  const alerts = useAppStore((app) => app.appAlerts);
  const isPending = useAppStore((app) => app.appAlertsPending);
  const error = useAppStore((app) => app.appAlertsError);
  const refresh = useAppStore((app) => app.refreshAppAlerts);
  const { showError } = useAppToast();
  // `void` drops the result of `refresh`, because an effect may return nothing but a cleanup
  // function.
  useEffect(() => void refresh(), [refresh]);
  // The toast depends on the error value, so a re-render with the same error does not show it
  // again.
  useEffect(() => {
    if (error !== null) showError(error);
  }, [error, showError]);

  // Null alerts and an empty list look alike from here on. The text for "no announcements"
  // therefore also waits until nothing is pending and no error is set, or a failed load would read
  // as an empty list.
  const messages = alerts?.messages ?? [];
  return (
    <>
      {isPending && (
        <Text aria-live="polite" style={styles.caption}>
          正在加载最新公告…
        </Text>
      )}
      {kind === "update" ? (
        <VersionCards alerts={alerts} placeholder={isPending ? "加载中…" : "暂未公布"} />
      ) : messages.length > 0 ? (
        <ProfileAnnouncementList messages={messages} />
      ) : (
        !isPending && error === null && <Text style={styles.description}>暂无公告</Text>
      )}
      {error !== null && alerts !== null && (
        <Text style={styles.caption}>当前显示上次成功获取的信息。</Text>
      )}
      <AppButton
        tone="secondary"
        label={error === null ? REFRESH_LABELS[kind] : "重新加载"}
        loading={isPending}
        onPress={refresh}
      />
    </>
  );
}

interface VersionCardsProps {
  readonly alerts: AppAlerts | null;
  /** Stands for what is not known. */
  readonly placeholder: string;
}

function VersionCards({ alerts, placeholder }: VersionCardsProps) {
  const styles = useProfileStyles();
  const appVersion = useAppStore((app) => app.appVersion);
  const { showError } = useAppToast();
  const published = publishedVersion(alerts);
  const docsUrl = alerts?.officialDocsUrl;
  // A rejected `openURL` ends here as a toast instead of an unhandled rejection.
  const open = (url: string) =>
    Linking.openURL(url).catch(() => showError("无法打开官方文档，请稍后重试。"));
  return (
    <>
      <View style={styles.card}>
        <Text style={styles.caption}>当前 App 版本</Text>
        <Text selectable style={styles.value}>
          {appVersion || "—"}
        </Text>
        <Text style={styles.caption}>{published.caption}</Text>
        <Text selectable style={styles.value}>
          {published.version ?? placeholder}
        </Text>
      </View>
      <View style={styles.card}>
        <Text style={styles.caption}>官方文档地址</Text>
        <Text selectable style={docsUrl ? styles.link : styles.description}>
          {docsUrl ?? placeholder}
        </Text>
        {docsUrl && (
          <AppButton
            tone="secondary"
            icon="globe"
            label="打开官方文档"
            onPress={() => open(docsUrl)}
          />
        )}
      </View>
    </>
  );
}

/**
 * The app's own version wins over the desktop one, and the caption changes with it so that the
 * number is not misread. With neither, `version` is left out and the card shows its placeholder.
 */
function publishedVersion(alerts: AppAlerts | null): { caption: string; version?: string } {
  if (alerts?.appLatestVersion)
    return { caption: "App 发布版本", version: alerts.appLatestVersion };
  if (alerts?.pcLatestVersion)
    return { caption: "桌面端发布版本", version: alerts.pcLatestVersion };
  return { caption: "发布版本" };
}
