import type { Conversation } from "@/domain/conversation/conversation";
import { conversationSessions } from "@/domain/conversation/sessions";
import type { UserPreferences } from "@/domain/preferences/preferences";
import type { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import { editableSelections } from "@/storage/workspace/session-recovery";
import { appStorageOn } from "../workspace";

/** A document or a conversation session. */
export interface Place {
  /** Null at the root. */
  readonly projectId: string | null;
  /** The id of the document or of the session. */
  readonly id: string;
}

/** Everything that the author could open after a power cut and a start without faults. */
export interface Inspection {
  readonly titles: ReadonlyMap<string, string>;
  readonly placesOfWord: ReadonlyMap<string, readonly Place[]>;
  readonly preferences: UserPreferences;
}

/** Works on a copy of the disk, so the running app notices nothing. */
export async function inspect(disk: MemoryDisk): Promise<Inspection> {
  const device = memoryPlatform({ disk: disk.afterPowerCut() });
  await device.claimWorkspace();
  const { workspace, documents } = appStorageOn(device);
  const { workspace: view, document, conversation, preferences } = await workspace.bootstrap();
  const placesOfWord = new Map<string, readonly Place[]>();

  const addText = (text: string, place: Place) => {
    for (const word of wordsIn(text)) {
      placesOfWord.set(word, [...(placesOfWord.get(word) ?? []), place]);
    }
  };
  const addConversation = (said: Conversation, projectId: string | null) => {
    for (const { id, messages } of conversationSessions(said)) {
      addText(messages.map(({ content }) => content).join(), { projectId, id });
    }
  };

  if (!view) {
    addText(document, { projectId: null, id: ROOT_DOCUMENT_ID });
    addConversation(conversation, null);
  }
  const trees = view?.trees ?? [];
  for (const tree of trees) {
    const { projectId } = tree;
    const selections = [...editableSelections([tree])];
    for (const selection of selections) {
      addText((await documents.read(selection)).content, { projectId, id: selection.documentId });
    }
    const [first] = selections;
    if (first) addConversation((await documents.load(first)).active.conversation, projectId);
  }
  const titles = new Map(trees.map(({ projectId, label }) => [projectId, label]));
  return { titles, placesOfWord, preferences };
}

export const ROOT_DOCUMENT_ID = "root";

/** The walk writes nothing but numbered words, each of them once. */
export function wordsIn(text: string): readonly string[] {
  return text.match(/〔\d+〕/g) ?? [];
}
