import { useEffect, useState } from "react";
import { Keyboard, StyleSheet, View } from "react-native";
import { isBlocked, isChangeInProgress, isRunActive } from "@/application/busy-flags";
import { failureMessage } from "@/application/outcome";
import type { PromptAttachment } from "@/domain/conversation/attachments";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useTheme } from "@/ui/theme/provider";
import { useSessionWebSearch } from "@/ui/web-search/use-run-option";
import { ConversationComposer } from "./composer/composer";
import { useConversationResources } from "./composer/references/use-resources";
import { ChatContextSelector } from "./context-selector";
import { ChatMessages } from "./messages";
import { usePendingQuestion } from "./questions/use-pending-question";
import { useRunSettings } from "./run-settings/use-run-settings";
import { useDraft } from "./use-draft";
import type { OpenDocument } from "./use-proposal-actions";
import { useSelectedModel } from "./use-selected-model";
import { useSetupNotice } from "./use-setup-notice";

interface AssistantScreenProps {
  /** The chat page is the one in view. */
  readonly active: boolean;
  /** Incremented for each conversation opened from the history, which then shows its end. */
  readonly conversationOpenRequest: number;
  readonly onOpenProposalTarget: OpenDocument;
  readonly onOpenWebSearchSettings: () => void;
}

/** The chat page of the open work. It does not subscribe to the messages; `ChatMessages` does. */
export function AssistantScreen({
  active,
  conversationOpenRequest,
  onOpenProposalTarget,
  onOpenWebSearchSettings,
}: AssistantScreenProps) {
  const { colors } = useTheme();
  const { showError } = useAppToast();
  const projectId = useAppStore((app) => app.activeDocument?.projectId ?? null);
  const messagesEmpty = useAppStore((app) => app.conversation.messages.length === 0);
  const isRunning = useAppStore(isRunActive);
  const isChanging = useAppStore(isChangeInProgress);
  const isPromptBlocked = useAppStore((app) => isBlocked(app, "prompt"));
  const isChoiceBlocked = useAppStore((app) => isBlocked(app, "model-choice"));
  const sendPrompt = useAppStore((app) => app.sendPrompt);
  const stopRun = useAppStore((app) => app.stopRun);
  const selectModel = useAppStore((app) => app.selectModel);
  const searchesWeb = useAppStore((app) => app.conversation.webSearchEnabled === true);
  const selectWebSearch = useAppStore((app) => app.selectWebSearch);

  const { draftKey, draft, setDraft, restoreDraft } = useDraft();
  const { models, model, selectedModelId, credentialConfiguredByModelId, hasModel } =
    useSelectedModel();
  const { runSettings, changeRunSettings } = useRunSettings(model);
  const webSearch = useSessionWebSearch(searchesWeb, selectWebSearch, onOpenWebSearchSettings);
  const { resources, retry } = useConversationResources(active, projectId);
  const { question, questionPanel } = usePendingQuestion();
  const [composerHeight, setComposerHeight] = useState(0);
  const [followRequest, setFollowRequest] = useState(0);
  useAgentWorkspaceState(active, projectId);
  useSetupNotice(active, hasModel);

  const busy = isPromptBlocked || question !== null;
  const follow = () => setFollowRequest((count) => count + 1);

  const send = async (attachments: readonly PromptAttachment[]) => {
    const prompt = draft.trim();
    if ((prompt === "" && attachments.length === 0) || busy || !hasModel) return false;
    Keyboard.dismiss();
    setDraft("");
    follow();
    const outcome = await sendPrompt(prompt, runSettings, attachments).catch((failure) => {
      restoreDraft(prompt);
      throw failure;
    });
    if (outcome.status === "done") return true;
    restoreDraft(prompt);
    showError(failureMessage(outcome, "消息未发送。"));
    return false;
  };

  return (
    <View style={[styles.page, { backgroundColor: colors.canvas }]}>
      <ChatMessages
        active={active}
        hasModel={hasModel}
        busy={busy}
        runSettings={runSettings}
        openRequest={conversationOpenRequest}
        followRequest={followRequest}
        onFollow={follow}
        onSuggestion={setDraft}
        onOpenProposalTarget={onOpenProposalTarget}
      />
      <View style={{ height: composerHeight }} />
      <ConversationComposer
        key={draftKey}
        active={active}
        draft={draft}
        hasModel={hasModel}
        isBusy={busy}
        isRunning={isRunning}
        switchingWorkspace={isChanging}
        choices={{
          models,
          selectedModelId,
          credentialConfiguredByModelId,
          runSettings,
          webSearch,
          controlsDisabled: isChoiceBlocked || question !== null,
          onSelectModel: selectModel,
          onChangeRunSettings: changeRunSettings,
        }}
        resources={resources}
        contextSelector={messagesEmpty && <ChatContextSelector busy={busy} />}
        questionPanel={questionPanel}
        questionPanelDocked // or it would cover the end of the reply, which the question is about
        onChangeDraft={setDraft}
        onSend={send}
        onStop={stopRun}
        onRetryResources={retry}
        onHeightChange={setComposerHeight}
      />
    </View>
  );
}

/** Loads the proposals and questions of the conversation in view. The store reports a failure. */
function useAgentWorkspaceState(active: boolean, projectId: string | null): void {
  const sessionId = useAppStore((app) => app.conversation.activeSessionId);
  const load = useAppStore((app) => app.loadAgentWorkspaceState);
  // biome-ignore lint/correctness/useExhaustiveDependencies: again for each conversation
  useEffect(() => {
    if (active && projectId !== null) void load();
  }, [active, projectId, sessionId, load]);
}

const styles = StyleSheet.create({ page: { flex: 1 } });
