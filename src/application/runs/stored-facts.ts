import type { QuillmereService } from "@/application/service";
import type { StoreAccess } from "@/application/state";
import { mergeConversationCommittedFacts } from "@/domain/conversation/committed-facts";
import { normalizeInterruptedConversation } from "@/domain/conversation/interrupted-work";

/**
 * The storage adds a proposal to its reply when it is staged, and a stop may swallow the event that
 * says so. This brings such facts into the shown conversation, which must be saved before.
 * No reply may be streaming.
 */
export async function showStoredFacts(
  { get, set }: StoreAccess,
  documents: Pick<QuillmereService["documents"], "readConversation">,
  now: string,
): Promise<void> {
  const { activeDocument } = get();
  if (activeDocument === null) return;
  const stored = await documents.readConversation(activeDocument);
  const merged = mergeConversationCommittedFacts(get().conversation, stored);
  // A prompt that was taken back may have reached the disk, with a reply that no run will end.
  set({ conversation: normalizeInterruptedConversation(merged, now) });
}
