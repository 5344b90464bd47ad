import { useState } from "react";
import { Keyboard, StyleSheet, View } from "react-native";
import { useSafeAreaInsets } from "react-native-safe-area-context";
import { canChangeWorkspace } from "@/application/busy-flags";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import { currentState, useAppStore } from "@/ui/app-store";
import { WorkspaceHistory } from "@/ui/chat/history/workspace-history";
import { AssistantScreen } from "@/ui/chat/screen";
import { EditorScreen } from "@/ui/editor/screen";
import { KeyboardAvoidingContainer } from "@/ui/kit/keyboard/avoiding-container";
import { InertView } from "@/ui/kit/modals/inert-view";
import { useTheme } from "@/ui/theme/provider";
import { WorkspaceDrawer } from "@/ui/workspace/drawer/drawer";
import { WorkspaceHeader } from "@/ui/workspace/header";
import type { WorkspaceMode } from "@/ui/workspace/modes";
import { WorkspacePager } from "@/ui/workspace/pager";
import { useWorkspaceDrawerNavigation } from "@/ui/workspace/use-workspace-drawer-navigation";

/** The main screen: the chat page beside the writing page, and one overlay at a time above them. */
export function WorkspaceScreen() {
  const { colors } = useTheme();
  const insets = useSafeAreaInsets();
  const canStartNewConversation = useAppStore(canChangeWorkspace);
  const [mode, setMode] = useState<WorkspaceMode>("chat");
  const [overlay, setOverlay] = useState<"drawer" | "history" | null>(null);
  const [conversationOpenRequest, setConversationOpenRequest] = useState(0);
  const closeOverlay = () => setOverlay(null);
  const navigation = useWorkspaceDrawerNavigation(closeOverlay);

  const showPage = (page: WorkspaceMode) => {
    closeOverlay();
    setMode(page);
  };
  const changeMode = (page: WorkspaceMode) => {
    if (page !== mode) Keyboard.dismiss();
    showPage(page);
  };
  const selectConversation = async (sessionId: string) => {
    changeMode("chat");
    const outcome = await currentState().selectConversation(sessionId);
    if (outcome.status === "done") setConversationOpenRequest((count) => count + 1);
  };
  const openProposalTarget = async (selection: WorkspaceDocumentSelection) => {
    const outcome = await currentState().selectWorkspaceDocument(selection);
    if (outcome.status === "done") {
      Keyboard.dismiss();
      showPage("writing");
    }
    return outcome;
  };

  const safeArea = {
    paddingTop: insets.top,
    paddingRight: insets.right,
    paddingBottom: insets.bottom,
    paddingLeft: insets.left,
  };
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
              Keyboard.dismiss();
              setOverlay("drawer");
            }}
            onOpenHistory={() => setOverlay("history")}
            onNewConversation={() => {
              changeMode("chat");
              void currentState().startNewConversation();
            }}
          />
          <WorkspacePager
            mode={mode}
            onChangeMode={changeMode}
            chat={
              <AssistantScreen
                active={mode === "chat"}
                conversationOpenRequest={conversationOpenRequest}
                onOpenProposalTarget={openProposalTarget}
                onOpenWebSearchSettings={() => navigation.open("/settings/web-search")}
              />
            }
            writing={<EditorScreen active={mode === "writing"} />}
          />
        </KeyboardAvoidingContainer>
      </InertView>
      <WorkspaceDrawer
        visible={overlay === "drawer"}
        interactive={navigation.isFocused && !navigation.navigating}
        onClose={closeOverlay}
        onOpenAssistant={() => changeMode("chat")}
        onOpenSettings={() => navigation.open("/settings")}
      />
      {overlay === "history" && (
        <WorkspaceHistory onSelect={selectConversation} onClose={closeOverlay} />
      )}
    </View>
  );
}

const styles = StyleSheet.create({ screen: { flex: 1 } });
