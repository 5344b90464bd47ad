/*
 * Shows the sync screen as a modal window and decides which of its pages is visible. The outer
 * component supplies the frame and the toast provider; inside it, content waits for a status to
 * load and then hands it to the tabbed pages. Those own the scope drafts and the selected tab, and
 * send requests on behalf of the panels. Until the device has joined a space, the connection form
 * takes the place of the tabs.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { isSyncPending } from "@/application/busy-flags";
import type { SyncStatus } from "@/domain/sync/status";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { ScreenHeader } from "@/ui/kit/controls/screen-header";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { DoubleTapGuard } from "@/ui/kit/modals/double-tap-guard";
import { ModalWindow } from "@/ui/kit/modals/window";
import { AppToastProvider } from "@/ui/kit/toasts/app-toast";
import { UnreadableRecord } from "@/ui/settings/unreadable-record";
import { SyncChangesPanel } from "./changes-panel";
import { SyncConnectionForm } from "./connection/form";
import { SyncDevicesPanel } from "./devices-panel";
import { SyncHistoryPanel } from "./history-panel";
import { SyncInitializationPanel } from "./initialization-panel";
import { SyncContentPanel } from "./scope/panel";
import { useConversationScopeDraft, useSyncScopeDraft } from "./scope/use-drafts";
import { SyncScrollView } from "./scroll";
import { SyncStatusCard } from "./status/card";
import { useSyncStyles } from "./styles";
import { type SyncTab, SyncTabs } from "./tabs";
import {
  adoptionRequest,
  useOpeningLoad,
  useProgressPolling,
  useSendSyncRequest,
} from "./use-requests";

interface DeviceSyncScreenProps {
  readonly onClose: () => void;
}

/** Where the author connects their storage and starts every sync. Open while mounted. */
export function DeviceSyncScreen({ onClose }: DeviceSyncScreenProps) {
  const styles = useSyncStyles();
  const insets = useSafeAreaInsets();
  // Applied to the page inside the window, so that header and content keep clear of the screen's
  // edges.
  const safeArea = {
    paddingTop: insets.top,
    paddingRight: insets.right,
    paddingBottom: insets.bottom,
    paddingLeft: insets.left,
  };
  return (
    <ModalWindow label="双端同步" animation="slide" onClose={onClose}>
      {/* Toasts of its own: a request that ends after the screen has closed shows none. */}
      <AppToastProvider>
        <View style={[styles.page, safeArea]}>
          <KeyboardAvoidingContainer style={styles.page}>
            <ScreenHeader
              title="双端同步"
              subtitle="自己的网盘 · 手机与电脑接着写"
              leading={<AppButton label="返回" tone="ghost" compact onPress={onClose} />}
            />
            <SyncScrollView>
              <SyncContent />
            </SyncScrollView>
          </KeyboardAvoidingContainer>
        </View>
      </AppToastProvider>
    </ModalWindow>
  );
}

/**
 * Separate from the screen because the hooks below it show toasts: they have to run underneath the
 * screen's own AppToastProvider to reach it.
 */
function SyncContent() {
  const styles = useSyncStyles();
  const status = useAppStore((app) => app.syncStatus);
  // Also serves as the key of the DoubleTapGuard, which is thus mounted afresh each time a request
  // starts or ends.
  const pending = useAppStore(isSyncPending);
  const load = useOpeningLoad();
  useProgressPolling();

  // Null means that no status has been read yet. Only then do the loading text and, after a
  // failure, the retry button appear.
  if (status !== null) {
    return (
      <>
        <SyncPages status={status} />
        {/* Each request changes what the buttons do, and where they stand. */}
        <DoubleTapGuard key={String(pending)} />
      </>
    );
  }
  return (
    <View style={styles.card}>
      <Text aria-live="polite" style={styles.text}>
        {load.failed ? "无法读取同步状态，请重试。" : "正在读取同步状态…"}
      </Text>
      {load.failed && <UnreadableRecord record="sync" onSetAside={load.retry} />}
      {load.failed && <AppButton label="重试" tone="secondary" onPress={load.retry} />}
    </View>
  );
}

function SyncPages({ status }: { readonly status: SyncStatus }) {
  const pending = useAppStore(isSyncPending);
  const send = useSendSyncRequest();
  // Both drafts are held here and not in the content panel, so they outlive a change of tab. The
  // hooks also have to stay above the early return for the connection form, since React needs the
  // same hooks on each render.
  const scope = useSyncScopeDraft(status);
  const conversationScope = useConversationScopeDraft(status);
  const [tab, setTab] = useState<SyncTab>("overview");

  // A config without a spaceId, or with an empty one, does not count as joined.
  const isJoined = Boolean(status.config?.spaceId);
  // The form serves both the first connection and a later change. Only in the second case is there
  // a home page to go back to, hence the conditional button.
  if (!isJoined || tab === "connection") {
    return (
      <>
        {isJoined && (
          <AppButton label="返回同步首页" tone="ghost" onPress={() => setTab("overview")} />
        )}
        <SyncConnectionForm
          current={status.config}
          pending={pending}
          send={(request) => currentState().deviceSyncRequest(request)}
          done={() => setTab("overview")}
        />
      </>
    );
  }

  const changeTab = (next: SyncTab) => {
    // Leaving the content tab saves at once instead of waiting for the delay. The panel goes away
    // but these hooks stay mounted, so their save on unmount would not run here. Without an
    // unsaved change both calls do nothing.
    if (tab === "content" && next !== tab) {
      scope.save();
      conversationScope.save();
    }
    setTab(next);
  };
  const shared = { status, pending, send };
  // Hides the card on the initialize tab unless a request is pending or the last progress is
  // complete. The content tab below treats pending differently: while a scope draft is being
  // saved, its switches stay usable, and further changes join the draft and are saved afterwards.
  const showsStatus = tab !== "initialize" || pending || status.progress.phase === "complete";
  return (
    <>
      {showsStatus && <SyncStatusCard {...shared} />}
      {!pending && ["failed", "partial"].includes(status.progress.phase) && (
        <UnreadableRecord record="sync" onSetAside={() => void send({ operation: "status" })} />
      )}
      <SyncTabs current={tab} onChange={changeTab} />
      {tab === "overview" && (
        <SyncChangesPanel
          status={status}
          pending={pending}
          resolve={(key, side) => void send(adoptionRequest(side, [key]))}
        />
      )}
      {tab === "content" && (
        <SyncContentPanel
          status={status}
          items={scope.items}
          conversations={conversationScope.items}
          pending={pending && !scope.saving && !conversationScope.saving}
          onToggleMany={scope.setIncluded}
          onToggleConversations={conversationScope.setIncluded}
        />
      )}
      {tab === "devices" && <SyncDevicesPanel status={status} />}
      {tab === "history" && <SyncHistoryPanel {...shared} />}
      {tab === "initialize" && <SyncInitializationPanel {...shared} />}
    </>
  );
}
