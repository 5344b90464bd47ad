/*
 * Puts the messages of the open conversation above the composer and connects both to the store's
 * actions. From the store it takes flags rather than the messages, and these decide what can be
 * typed, sent or chosen. The draft, the model and its run settings meet in `useSend`: its `send`
 * goes to the composer, while its follow request goes to the message list. A conversation that
 * can't be read or a waiting question closes all of these controls, and the former also shows a
 * way to start anew.
 */
import { type ReactNode, useState } from "react";
import { StyleSheet, View } from "react-native";
import { isBlocked, isChangeInProgress } from "@/application/busy-flags";
import {
  type ChatTarget,
  isOpenConversationUnreadable,
  openConversation,
} from "@/application/conversation/open-chat";
import type { AppActions } from "@/application/store";
import { useAppStore } from "@/ui/app-store";
import { DamagedRecord } from "@/ui/kit/damaged-record";
import { spacing } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { useSessionWebSearch } from "@/ui/web-search/use-run-option";
import { ConversationComposer } from "./composer/composer";
import { type ComposerResources, NO_COMPOSER_RESOURCES } from "./composer/references/resources";
import { ChatMessages, type ChatRows } from "./messages";
import { useRunSettings } from "./run-settings/use-run-settings";
import { useDraft } from "./use-draft";
import { useSelectedModel } from "./use-selected-model";
import { useSend } from "./use-send";

/** What the workspace screen gives the chat of a work and of a library alike. */
export interface ChatHostProps {
  /** The chat page is the one in view. */
  readonly active: boolean;
  /** Incremented for each conversation opened from the history, which then shows its end. */
  readonly conversationOpenRequest: number;
  readonly onOpenModelSettings: () => void;
  readonly onOpenWebSearchSettings: () => void;
}

interface ChatPageProps extends ChatHostProps {
  readonly target: ChatTarget;
  readonly actions: Pick<AppActions, "sendPrompt" | "stopRun" | "selectModel" | "selectWebSearch">;
  readonly isRunning: boolean;
  readonly rows: ChatRows;
  /** Shown above the messages. */
  readonly notice?: ReactNode;
  /**
   * Without this the composer gets the shared empty default and a retry that does nothing.
   */
  readonly resources?: ComposerResources;
  readonly onRetryResources?: () => void;
  /** The agent waits for an answer, so nothing can be sent or chosen. */
  readonly hasQuestion?: boolean;
  readonly questionPanel?: ReactNode;
  /** Shown until the conversation has a message. */
  readonly renderContextSelector: (busy: boolean) => ReactNode;
}

/** The open conversation and its composer. It does not subscribe to the messages; `ChatMessages` does. */
export function ChatPage({
  active,
  conversationOpenRequest,
  onOpenModelSettings,
  onOpenWebSearchSettings,
  target,
  actions: { sendPrompt, stopRun, selectModel, selectWebSearch },
  isRunning,
  rows,
  notice,
  resources = NO_COMPOSER_RESOURCES,
  onRetryResources = ignore,
  hasQuestion = false,
  questionPanel = null,
  renderContextSelector,
}: ChatPageProps) {
  const { colors } = useTheme();
  // The selector returns a boolean, so text streaming into a reply does not render the page; going
  // from empty to not empty does.
  const messagesEmpty = useAppStore((app) => openConversation(app).messages.length === 0);
  // Anything but true, such as a missing value, counts as off.
  const searchesWeb = useAppStore((app) => openConversation(app).webSearchEnabled === true);
  const isChanging = useAppStore(isChangeInProgress);
  const isUnreadable = useAppStore(isOpenConversationUnreadable);
  const isClosed = hasQuestion || isUnreadable;
  // The hook stands to the left of `||` here and in the next two lines. Swapped, the short circuit
  // would skip it while the conversation is closed and change the order of hooks. This flag holds
  // back the suggestions and the context selector.
  const busy = useAppStore((app) => isBlocked(app, "prompt")) || isClosed;
  // Typing and sending follow this flag and not `busy`, because the store is asked about them
  // under a different reason.
  const locked = useAppStore((app) => isBlocked(app, "prompt-typing")) || isClosed;
  const controlsDisabled = useAppStore((app) => isBlocked(app, "model-choice")) || isClosed;

  const { conversationKey, draftKey, draft, setDraft, addToDraft, restoreDraft } = useDraft(target);
  // What remains after the model and `hasModel` are taken out is passed on to the composer among
  // its choices.
  const { model, hasModel, ...modelChoices } = useSelectedModel();
  const { runSettings, changeRunSettings } = useRunSettings(model);
  const webSearch = useSessionWebSearch(searchesWeb, selectWebSearch, onOpenWebSearchSettings);
  // Starts at 0 and is then reported by the composer. An empty view of this height between the
  // messages and the composer reserves the room.
  const [composerHeight, setComposerHeight] = useState(0);
  const { send, follow, followRequest } = useSend({
    draft,
    enabled: hasModel && !locked,
    setDraft,
    restoreDraft,
    // Adds the run settings of the current render, so the composer hands over just the prompt and
    // attachments.
    sendPrompt: (prompt, attachments) => sendPrompt(prompt, runSettings, attachments),
  });

  // Undefined for a work. The composer's key then ends after the colon, while for a library it
  // also holds the entry's id: conversation "c1" with entry "e2" gives "c1:e2". Moving to another
  // entry therefore mounts a new composer and drops the local state of the old one.
  const library = target.kind === "library" ? target.selection : undefined;
  return (
    <View style={[styles.page, { backgroundColor: colors.canvas }]}>
      {isUnreadable && <UnreadableConversation isLibrary={target.kind === "library"} />}
      {notice}
      <ChatMessages
        active={active}
        target={target}
        rows={rows}
        hasModel={hasModel}
        busy={busy}
        isRunning={isRunning}
        runSettings={runSettings}
        openRequest={conversationOpenRequest}
        followRequest={followRequest}
        onFollow={follow}
        onSuggestion={addToDraft}
        onOpenModelSettings={onOpenModelSettings}
      />
      <View style={{ height: composerHeight }} />
      <ConversationComposer
        key={`${conversationKey}:${library?.entryId ?? ""}`}
        active={active}
        libraryDomain={library?.domain}
        draftKey={draftKey}
        draft={draft}
        hasModel={hasModel}
        isBusy={locked}
        isRunning={isRunning}
        switchingWorkspace={isChanging}
        choices={{
          ...modelChoices,
          runSettings,
          webSearch,
          controlsDisabled,
          onSelectModel: selectModel,
          onChangeRunSettings: changeRunSettings,
        }}
        resources={resources}
        contextSelector={messagesEmpty && renderContextSelector(busy)}
        questionPanel={questionPanel}
        onChangeDraft={setDraft}
        onSend={send}
        onStop={stopRun}
        onRetryResources={onRetryResources}
        onHeightChange={setComposerHeight}
      />
    </View>
  );
}

/**
 * Offers to set the damaged record aside, with the store action that belongs to a library or to a
 * work.
 */
function UnreadableConversation({ isLibrary }: { readonly isLibrary: boolean }) {
  // Asks the store itself instead of taking the page's `busy`, which is true whenever this notice
  // is shown and would keep the button disabled.
  const isBusy = useAppStore((app) => isBlocked(app, "work-change"));
  const setAside = useAppStore((app) =>
    isLibrary ? app.setLibraryConversationAside : app.setConversationAside,
  );
  return (
    <View style={styles.damaged}>
      <DamagedRecord
        message="这里的对话记录无法读取，正文不受影响。原记录会保留在本机，之后就可以开始新对话。"
        action="保留原记录，开始新对话"
        disabled={isBusy}
        onSetAside={setAside}
      />
    </View>
  );
}

/**
 * Declared once at module level, so the default retry callback has the same identity on every
 * render.
 */
function ignore(): void {}

const styles = StyleSheet.create({ page: { flex: 1 }, damaged: { padding: spacing.lg } });
