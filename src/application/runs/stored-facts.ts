import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { mergeConversationCommittedFacts } from "@/domain/conversation/committed-facts";

/**
 * The storage adds a proposal to its reply when it is staged, and a stop may swallow the event that
 * says so. This brings such facts into the shown conversation, which must be saved before.
 */
export async function showStoredFacts(
  { get, set }: StoreAccess,
  documents: Pick<QuillmereService["documents"], "readConversation">,
): Promise<void> {
  const { activeDocument } = get();
  if (activeDocument === null) return;
  const stored = await documents.readConversation(activeDocument);
  set({ conversation: mergeConversationCommittedFacts(get().conversation, stored) });
}
