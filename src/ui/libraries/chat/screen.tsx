/*
 * Fits the shared chat page to the open library: it reads the run, the actions and the workspace
 * from the store and passes them on as props. Messages are drawn by the library's own row, and the
 * context selector sits in the page's slot for it. Next to that it tells the author about two
 * states of the workspace, a shortened context as a standing notice and load warnings as a toast.
 */
import { useEffect } from "react";
import { StyleSheet, Text } from "react-native";
import type { AppState } from "@/application/state";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import type { LibraryDocument } from "@/domain/catalog/library/management";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import { useAppStore } from "@/ui/app-store";
import { type ChatHostProps, ChatPage } from "@/ui/chat/page";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";
import type { ConversationWelcome } from "@/ui/messages/empty-conversation";
import { spacing, typography } from "@/ui/theme/design-tokens";
import { themedStyles } from "@/ui/theme/themed-styles";
import { LibraryContextSelector } from "./context-selector";
import { LibraryMessageRow } from "./message-row";

interface LibraryAssistantScreenProps extends ChatHostProps {
  readonly document: LibraryDocument;
  /** Opens a library document on the writing page. */
  readonly onOpen: (selection: LibrarySelection) => void;
}

/** The chat page of the open library, mounted anew for each library and session. */
export function LibraryAssistantScreen({
  document: { selection, libraryTitle, title },
  onOpen,
  ...host
}: LibraryAssistantScreenProps) {
  const styles = useStyles();
  const isTruncated = useAppStore(isContextTruncated);
  // Any library run counts here, whereas a message row compares its own run with the active one.
  const isRunning = useAppStore((app) => app.libraryRunId !== null);
  const proposalCount = useAppStore((app) => app.libraryWorkspace?.proposals.length ?? 0);
  const sendPrompt = useAppStore((app) => app.sendLibraryPrompt);
  const stopRun = useAppStore((app) => app.stopLibraryRun);
  const selectModel = useAppStore((app) => app.selectLibraryModel);
  const selectWebSearch = useAppStore((app) => app.selectLibraryWebSearch);
  useLoadWarnings(host.active);

  // The selector labels its library part with title, so libraryTitle goes there and the document's
  // title becomes documentTitle.
  const context = { selection, title: libraryTitle, documentTitle: title };
  return (
    <ChatPage
      {...host}
      target={{ kind: "library", selection }}
      actions={{ sendPrompt, stopRun, selectModel, selectWebSearch }}
      isRunning={isRunning}
      rows={{
        loadedDetails: proposalCount,
        welcome: welcomeOf(selection.domain),
        // The message and onOpen come after the spread, so they win over editing props of the same
        // name.
        render: (message, editing) => (
          <LibraryMessageRow {...editing} message={message} onOpen={onOpen} />
        ),
      }}
      notice={
        isTruncated && (
          <Text style={styles.notice}>
            本轮上下文有截断，未完整载入的内容不会被修改。请缩小目标范围后重试。
          </Text>
        )
      }
      renderContextSelector={(busy) => <LibraryContextSelector context={context} disabled={busy} />}
    />
  );
}

/**
 * One sign of shortening is enough: no omitted entries and a whole overview still give true if a
 * single entry is truncated. The counts and flags default to 0 and false when absent, and without
 * a workspace the answer is false.
 */
function isContextTruncated({ libraryWorkspace }: AppState): boolean {
  if (!libraryWorkspace) return false;
  const { omittedEntryCount = 0, overviewTruncated = false, entries } = libraryWorkspace.context;
  return omittedEntryCount > 0 || overviewTruncated || entries.some(({ truncated }) => truncated);
}

/** What was repaired when the conversation was loaded. */
function useLoadWarnings(active: boolean): void {
  const { showWarning } = useAppToast();
  // Joined into one string, the warnings are compared by their text, so a new array with the same
  // lines does not start the effect again.
  const warnings = useAppStore((app) => app.libraryWorkspace?.warnings.join("\n") ?? "");
  useEffect(() => {
    // An inactive page stays silent. The warnings are shown once it becomes active, and again each
    // time it returns to active while they are still in the store.
    if (active && warnings !== "") showWarning(warnings);
  }, [active, warnings, showWarning]);
}

/**
 * The domain's noun fills the texts; "skill" gives the title 从创建一个技能开始.
 */
function welcomeOf(domain: CatalogDomain): ConversationWelcome {
  const { noun } = LIBRARY_WORDS[domain];
  return {
    title: `从创建一个${noun}开始`,
    description: "",
    questions: ["初始化库介绍", `创建一个${noun}`, `整理一个${noun}`],
  };
}

const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    notice: {
      ...typography.caption,
      paddingHorizontal: spacing.lg,
      paddingVertical: spacing.sm,
      color: colors.faint,
    },
  }),
);
