/*
 * Puts the main screen together and holds what only it needs to know: the page shown, the overlay
 * above it and a counter of opened conversations. Its handlers combine actions of the store with a
 * change of page through showPage, which also closes the overlay. An open library document
 * switches both pages at once to their library versions. Rendering uses values from selectors,
 * while the handlers read the store at the time of the call.
 */
import { useState } from "react";
import { Keyboard, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { canChangeWorkspace } from "@/application/busy-flags";
import { isLibraryOpen } from "@/application/libraries/state";
import { type LibrarySelection, libraryDocumentId } from "@/domain/catalog/library/selection";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { currentState, useAppStore } from "@/ui/app-store";
import { WorkspaceHistory } from "@/ui/chat/history/workspace-history";
import { AssistantScreen } from "@/ui/chat/screen";
import { EditorScreen } from "@/ui/editor/screen";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { InertView } from "@/ui/kit/modals/inert-view";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { LibraryAssistantScreen } from "@/ui/libraries/chat/screen";
import { LibraryEditorScreen } from "@/ui/libraries/editor/screen";
import { useOpenLibrary } from "@/ui/libraries/use-open-library";
import { DeviceSyncScreen } from "@/ui/sync/screen";
import { useTheme } from "@/ui/theme/provider";
import { WorkspaceDrawer } from "@/ui/workspace/drawer/drawer";
import type { DrawerFeature } from "@/ui/workspace/drawer/more-features";
import { WorkspaceHeader } from "@/ui/workspace/header";
import type { WorkspaceMode } from "@/ui/workspace/modes";
import { WorkspacePager } from "@/ui/workspace/pager";
import { useWorkspaceDrawerNavigation } from "@/ui/workspace/use-workspace-drawer-navigation";

/** The main screen: the chat page beside the writing page, and one overlay at a time above them. */
export function WorkspaceScreen() {
  const { colors } = useTheme();
  const insets = useSafeAreaInsets();
  const canStartNewConversation = useAppStore(canChangeWorkspace);
  // Undefined without a library workspace; chat and writing then show the screens for ordinary
  // documents.
  const libraryDocument = useAppStore((app) => app.libraryWorkspace?.document);
  const librarySession = useAppStore((app) => app.libraryWorkspace?.conversation.activeSessionId);
  const { showWarning } = useAppToast();
  const openLibrary = useOpenLibrary("请在当前生成结束后打开文本。");
  const [mode, setMode] = useState<WorkspaceMode>("chat");
  // One value instead of a flag for each overlay, so two can't be open together.
  const [overlay, setOverlay] = useState<"drawer" | "history" | "device-sync" | null>(null);
  // Counts up rather than being a flag: selecting the same conversation twice still gives the chat
  // page a new value, first 1 and then 2.
  const [conversationOpenRequest, setConversationOpenRequest] = useState(0);
  const closeOverlay = () => setOverlay(null);
  const navigation = useWorkspaceDrawerNavigation(closeOverlay);

  const showPage = (page: WorkspaceMode) => {
    closeOverlay();
    setMode(page);
  };
  // Choosing the page that is already shown leaves the keyboard alone but still closes the
  // overlay.
  const changeMode = (page: WorkspaceMode) => {
    if (page !== mode) Keyboard.dismiss();
    showPage(page);
  };
  // Shows the chat and closes the history at once, before the selection has finished. The counter
  // rises only after success, so a refused selection requests nothing from the chat page.
  const selectConversation = async (sessionId: string) => {
    changeMode("chat");
    const app = currentState();
    // Decided by the current state, because a library may have been opened or closed since the
    // last render. The action is called apart from its object, so it must not rely on "this".
    const select = isLibraryOpen(app) ? app.selectLibraryConversation : app.selectConversation;
    const outcome = await select(sessionId);
    if (outcome.status === "done") setConversationOpenRequest((count) => count + 1);
  };
  // The page changes only after success; otherwise the writing page would come up with the
  // previous document. The outcome goes back to the caller, since nothing is reported here when
  // the selection fails.
  const openProposalTarget = async (selection: WorkspaceDocumentSelection) => {
    const outcome = await currentState().selectWorkspaceDocument(selection);
    if (outcome.status === "done") {
      Keyboard.dismiss();
      showPage("writing");
    }
    return outcome;
  };
  const openLibraryTarget = async (selection: LibrarySelection) => {
    // Without success the current page and overlay stay as they are.
    if (!(await openLibrary(selection))) return;
    Keyboard.dismiss();
    showPage("writing");
  };
  // Switches to the chat before the action runs, so the user sees that page even if the store is
  // busy. Only "busy" is reported here.
  const startNewConversation = async () => {
    changeMode("chat");
    const app = currentState();
    const start = isLibraryOpen(app) ? app.newLibraryConversation : app.startNewConversation;
    const outcome = await start();
    if (outcome.status === "busy") showWarning("正在保存其他内容，请稍后再新建对话。");
  };

  // Must cover every DrawerFeature to compile. Device sync is an overlay of this screen, while the
  // other features leave it for a route of their own.
  const featureOpeners: Record<DrawerFeature, () => void> = {
    "short-analysis": () => navigation.open("/short-analysis"),
    marketplace: () => navigation.open("/marketplace"),
    "team-plaza": () => navigation.open("/settings/agent-team-plaza"),
    "device-sync": () => setOverlay("device-sync"),
  };

  // Shared by both versions of the chat page, so that a prop added here reaches each of them.
  const chatPage = {
    active: mode === "chat",
    conversationOpenRequest,
    onOpenModelSettings: () => navigation.open("/settings/model"),
    onOpenWebSearchSettings: () => navigation.open("/settings/web-search"),
  };
  // Applied to the header and the pages only. The overlays lie outside that view and get no insets
  // from it.
  const safeArea = {
    paddingTop: insets.top,
    paddingRight: insets.right,
    paddingBottom: insets.bottom,
    paddingLeft: insets.left,
  };
  // The drawer and the other overlays are siblings of InertView, because inside it the drawer
  // would become inert along with the pages. The keys of the library screens make React build them
  // anew for another document, so no local state carries over. For the chat, the session counts
  // too: library "a" with session "s1" has the key "a:s1", and a change to "s2" starts a new
  // screen.
  return (
    <View style={[styles.screen, { backgroundColor: colors.canvas }]}>
      <InertView inert={overlay === "drawer"} style={[styles.screen, safeArea]}>
        <KeyboardAvoidingContainer style={styles.screen}>
          <WorkspaceHeader
            mode={mode}
            drawerOpen={overlay === "drawer"}
            historyOpen={overlay === "history"}
            canStartNewConversation={canStartNewConversation}
            onChangeMode={changeMode}
            onOpenDrawer={() => {
              // A field below may still have the focus, and its keyboard would otherwise stay up
              // over the drawer.
              Keyboard.dismiss();
              setOverlay("drawer");
            }}
            onOpenHistory={() => setOverlay("history")}
            onNewConversation={() => void startNewConversation()}
          />
          <WorkspacePager
            mode={mode}
            onChangeMode={changeMode}
            chat={
              libraryDocument ? (
                <LibraryAssistantScreen
                  key={`${libraryDocument.selection.libraryId}:${librarySession}`}
                  {...chatPage}
                  document={libraryDocument}
                  onOpen={openLibraryTarget}
                />
              ) : (
                <AssistantScreen
                  {...chatPage}
                  onOpenProposalTarget={openProposalTarget}
                  onOpenLibraryTarget={openLibraryTarget}
                />
              )
            }
            writing={
              libraryDocument ? (
                <LibraryEditorScreen
                  key={libraryDocumentId(libraryDocument.selection)}
                  active={mode === "writing"}
                  document={libraryDocument}
                />
              ) : (
                <EditorScreen active={mode === "writing"} />
              )
            }
          />
        </KeyboardAvoidingContainer>
      </InertView>
      <WorkspaceDrawer
        visible={overlay === "drawer"}
        interactive={navigation.isFocused && !navigation.navigating}
        onClose={closeOverlay}
        onOpenAssistant={() => changeMode("chat")}
        onOpenLibrary={() => changeMode("writing")}
        onOpenAgentTeams={() => navigation.open("/settings/agent-teams")}
        onOpenFeature={(feature) => featureOpeners[feature]()}
        onOpenSettings={() => navigation.open("/settings")}
      />
      {overlay === "history" && (
        <WorkspaceHistory onSelect={selectConversation} onClose={closeOverlay} />
      )}
      {overlay === "device-sync" && <DeviceSyncScreen onClose={closeOverlay} />}
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
