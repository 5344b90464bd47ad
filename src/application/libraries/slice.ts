/*
 * Assembles the library part of the application: first a shared context, then one object with the
 * actions of its feature modules. `createLibraryContext` must run first, since the action creators
 * take its result and so share one persistence and one reload. The saves defined here push held
 * reply deltas out before they write.
 */
import { DONE, failed, type Outcome } from "@/application/outcome";
import type { AgentExecutionCoordinator } from "@/application/runs/execution/coordinator";
import { toAppError } from "@/domain/core/app-error";
import { type CatalogActions, createCatalogActions } from "./catalog-actions";
import type { LibraryContext } from "./context";
import {
  createLibraryConversationActions,
  type LibraryConversationActions,
} from "./conversation-actions";
import { createLibraryProposalActions, type LibraryProposalActions } from "./decisions";
import { createLibraryDocumentActions, type LibraryDocumentActions } from "./document-actions";
import { createLibraryGeneration, type LibraryGenerationActions } from "./generation";
import { createLibraryPersistence } from "./persistence";
import { createLibraryReload } from "./reload";
import { createLibrarySettingsActions, type LibrarySettingsActions } from "./settings-actions";
import { isLibraryOpen } from "./state";
import { createLibrarySyncHooks } from "./sync-hooks";

export interface LibraryActions
  extends CatalogActions,
    LibraryDocumentActions,
    LibraryConversationActions,
    LibraryGenerationActions,
    LibraryProposalActions,
    LibrarySettingsActions {
  /** Saves the open library's text and conversation. */
  flushLibrary(): Promise<Outcome>;
  retryLibraryConversationSave(): Promise<Outcome>;
}

export function createLibraryContext(
  options: Omit<LibraryContext, "persistence" | "reload">,
): LibraryContext {
  const { store, service } = options;
  // Made before `reload`, which uses it to cancel scheduled writes and to hand over a loaded
  // conversation.
  const persistence = createLibraryPersistence(store, service);
  const reload = createLibraryReload(store, service.libraryManagement, persistence);
  return { ...options, persistence, reload };
}

export function createLibraryActions(
  context: LibraryContext,
  execution: AgentExecutionCoordinator,
): LibraryActions & {
  /** For when the app may soon be gone. Never fails. */
  flushLibraryBeforeLeaving(): Promise<void>;
} {
  const { store, persistence } = context;
  // `flushDeltas` is taken out here, so the spread below doesn't offer it as an action.
  const { flushDeltas, ...generation } = createLibraryGeneration(context, execution);

  // Having no open library counts as success, as there is nothing to write. A rejected save
  // becomes a failed outcome, so callers needn't catch.
  async function saveNow(save: () => Promise<void>): Promise<Outcome> {
    if (!isLibraryOpen(store.get())) return DONE;
    flushDeltas();
    return save().then(
      () => DONE,
      (failure) => failed(toAppError(failure)),
    );
  }

  // Only the catalog actions also get the hooks that flush the open library before a sync and
  // reload it afterwards.
  return {
    ...createCatalogActions({ ...context, ...createLibrarySyncHooks(context) }),
    ...createLibraryDocumentActions(context),
    ...createLibraryConversationActions(context),
    ...createLibraryProposalActions(context),
    ...createLibrarySettingsActions(context),
    ...generation,
    flushLibrary: () => saveNow(persistence.flush),
    retryLibraryConversationSave: () =>
      saveNow(() => persistence.conversations.flushConversation()),
    flushLibraryBeforeLeaving() {
      // Goes around `saveNow`: there is no check for an open library, and no outcome to look at.
      flushDeltas();
      return persistence.flushBeforeLeaving();
    },
  };
}
