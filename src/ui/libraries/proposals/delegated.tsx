/*
 * Lists the library proposals that a reply refers to as approvals and passes them to a render
 * function. The message holds just references, so an effect asks the store to load the proposals,
 * and each row is rebuilt from what the store then has. A reference ends as one of three rows: a
 * note that the library is gone, the full proposal card, or a button to load it. Decisions go back
 * to the store by reference, and a refused one shows a toast.
 */
import { type ReactNode, useEffect } from "react";
import { Text, View } from "react-native";
import type { LibraryDecision } from "@/application/libraries/decisions";
import { delegatedProposalOf } from "@/application/libraries/state";
import { failureMessage } from "@/application/outcome";
import { isLibraryGone } from "@/domain/catalog/library/presence";
import type { LibrarySelection } from "@/domain/catalog/library/selection";
import type { ChatMessage, LibraryProposalReference } from "@/domain/conversation/chat-message";
import { currentState, useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { type ConversationApproval, LIBRARY_GONE_LABEL } from "@/ui/messages/changes/approval";
import { useProposalCardStyles } from "@/ui/messages/proposals/card";
import { libraryApproval, libraryApprovalId } from "./approval";

interface DelegatedLibraryProposalsProps {
  readonly message: ChatMessage;
  readonly onOpen: (selection: LibrarySelection) => void;
  /**
   * Gets one approval for each reference, in the same order, and an empty list when the message
   * has none.
   */
  readonly children: (approvals: readonly ConversationApproval[]) => ReactNode;
}

/**
 * Fallback texts for failureMessage, keyed by the decision that didn't go through.
 */
const REFUSALS = {
  approve: "提案未能接受。",
  reject: "提案未能拒绝。",
  discard: "修改未能撤销。",
} as const;

/** Loads the library proposals that a reply of the writing agent refers to, and offers their cards. */
export function DelegatedLibraryProposals({
  message: { id, runId, createdAt, libraryProposalRefs: references },
  onOpen,
  children,
}: DelegatedLibraryProposalsProps) {
  const { showError } = useAppToast();
  const proposals = useAppStore((app) => app.delegatedLibraryProposals);
  const catalog = useAppStore((app) => app.catalogLibraries);
  // Compares with this reply's own run, so a run for another reply doesn't make its auto-approve
  // proposals look as if they were about to save themselves.
  const isRunning = useAppStore((app) => runId === app.activeRunId);
  const load = useAppStore((app) => app.loadDelegatedLibraryProposals);
  // Runs again when the references array is replaced. The outcome isn't reported here; a proposal
  // that didn't arrive keeps its load button, which serves as the retry.
  useEffect(() => {
    if (references) void load(references);
  }, [references, load]);

  const decide = async (reference: LibraryProposalReference, decision: LibraryDecision) => {
    const outcome = await currentState().decideDelegatedLibraryProposal(reference, decision);
    if (outcome.status !== "done") showError(failureMessage(outcome, REFUSALS[decision]));
  };
  const approvals = (references ?? []).map((reference): ConversationApproval => {
    // The part shared by the rows without a proposal. The id is built as in libraryApproval, so a
    // row keeps its identity once its proposal loads, given that the proposal names this message
    // as its assistant message.
    const unloaded = { id: libraryApprovalId(id, reference.id), createdAt, toolCallIds: [] };
    // Checked before the lookup: even a proposal that is already loaded gives way to the note, so
    // nobody can decide on a library that is gone.
    if (isLibraryGone(catalog, reference)) {
      return { ...unloaded, statusLabel: LIBRARY_GONE_LABEL, render: () => <GoneNote /> };
    }
    const proposal = delegatedProposalOf(proposals, { id, runId }, reference.id);
    if (proposal) {
      return libraryApproval(proposal, isRunning, {
        onOpen,
        // The reference is bound here, since the card passes just the decision.
        onDecide: (decision) => decide(reference, decision),
      });
    }
    // Without the proposal there is no status or file change to show, so both are left out.
    return { ...unloaded, render: () => <LoadButton reference={reference} /> };
  });
  return children(approvals);
}

function GoneNote() {
  const styles = useProposalCardStyles();
  return (
    <View style={styles.section}>
      <Text style={styles.summary}>目标资料库已不可用。</Text>
    </View>
  );
}

function LoadButton({ reference }: { readonly reference: LibraryProposalReference }) {
  // Looks for this one id, so loading one proposal doesn't put the other buttons into their
  // loading state.
  const isLoading = useAppStore((app) => app.delegatedLibraryLoadingIds.includes(reference.id));
  return (
    <AppButton
      tone="secondary"
      label="加载资料库提案"
      loading={isLoading}
      onPress={() => currentState().loadDelegatedLibraryProposals([reference])}
    />
  );
}
