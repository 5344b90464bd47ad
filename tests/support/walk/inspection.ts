import assert from "node:assert";
import { createHash } from "node:crypto";
import { composeProposals } from "@/application/compose-proposals";
import {
  type Conversation,
  type ConversationSession,
  isUnread,
} from "@/domain/conversation/conversation";
import { conversationSessions } from "@/domain/conversation/sessions";
import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import type { WorkspaceDocumentSelection } from "@/domain/core/workspace-records";
import type { UserPreferences } from "@/domain/preferences/preferences";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Digests } from "@/platform/platform";
import { required } from "../required";
import { appStorageOn } from "../storage/workspace";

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
  /** The works' texts, by the document's id. */
  readonly texts: ReadonlyMap<string, string>;
  /** In the works for what could not go back into its document. */
  readonly foundWords: ReadonlySet<string>;
  readonly preferences: UserPreferences;
  readonly proposals: ReadonlyMap<string, AgentProposal>;
}

/** Works on a copy of the disk, so the running app notices nothing. */
export async function startOnCopy(disk: MemoryDisk) {
  const device = memoryPlatform({ disk: disk.afterPowerCut() });
  await device.claimWorkspace();
  const storage = appStorageOn({ ...device, digests: INSTANT_DIGESTS });
  const loaded = await storage.workspace.bootstrap();
  return { ...storage, ...composeProposals(storage), loaded };
}

/** The platform's digests answer from another thread, which would make a walk unrepeatable. */
export const INSTANT_DIGESTS: Digests = {
  sha256: async (bytes) => createHash("sha256").update(bytes).digest(),
};

/**
 * Fails when a manifest, an index or a proposal is invalid, when a transaction stays unfinished, or
 * when a document holds a text of the agent that no accepted card has shown.
 */
export async function inspect(disk: MemoryDisk): Promise<Inspection> {
  const { loaded, documents, agent, agentState, libraryManagement } = await startOnCopy(disk);
  const { workspace: view, document, conversation, preferences } = loaded;
  assert.deepEqual(agent.locks.lockedProjectIds(), [], "A work stays locked.");
  const proposals = new Map<string, AgentProposal>();
  const placesOfWord = new Map<string, readonly Place[]>();
  const foundWords = new Set<string>();
  const texts = new Map<string, string>();

  const addText = (text: string, place: Place) => {
    for (const word of wordsIn(text)) {
      placesOfWord.set(word, [...(placesOfWord.get(word) ?? []), place]);
    }
  };
  /** A start reads the open session only; each of the others must be readable all the same. */
  const addConversation = async (
    said: Conversation,
    projectId: string | null,
    readSession: (id: string) => Promise<ConversationSession | null>,
  ) => {
    for (const session of conversationSessions(said)) {
      const { id, messages } = isUnread(session)
        ? required(await readSession(session.id))
        : session;
      addText(messages.map(({ content }) => content).join(), { projectId, id });
    }
  };

  if (!view) {
    addText(document, { projectId: null, id: ROOT_DOCUMENT_ID });
    await addConversation(conversation, null, async () => null);
  }
  const trees = view?.trees ?? [];
  for (const tree of trees) {
    const { projectId, workspaceType } = tree;
    // Its card settles an approval that was cut off.
    const { proposals: waiting } = await agent.proposals.select(workspaceType, projectId);
    const cards = { proposalIds: waiting.map(({ id }) => id), assistantMessageIds: [] };
    await agentState.loadWorkspaceState(projectId, cards);
    const stored = await agent.proposals.select(workspaceType, projectId, () => true);
    assert.deepEqual(stored.invalid, [], "A proposal is damaged.");
    for (const proposal of stored.proposals) {
      assert.notEqual(proposal.status, "accepting", "A proposal is neither applied nor open.");
      proposals.set(proposal.id, proposal);
    }
    const isCopy = ({ title }: WorkspaceDocumentSelection) =>
      holdsFoundText(tree) && title.startsWith("1 ");
    const all = documentsOf(tree);
    for (const copy of all.filter(isCopy)) {
      for (const word of wordsIn((await documents.read(copy)).content)) foundWords.add(word);
    }
    const selections = all.filter((selection) => !isCopy(selection));
    const accepted = acceptedMarks(stored.proposals);
    for (const selection of selections) {
      const { content } = await documents.read(selection);
      addText(content, { projectId, id: selection.documentId });
      texts.set(selection.documentId, content);
      for (const mark of marksIn(content)) assert(accepted.has(mark), `${mark} was not accepted.`);
    }
    const [first] = selections;
    if (!first) continue;
    const { active } = await documents.load(first);
    await addConversation(active.conversation, projectId, (id) =>
      documents.readSession(first, id, "whole"),
    );
  }
  for (const { id: libraryId, entries } of (await libraryManagement.catalog()).materials) {
    const overview = { domain: "material", libraryId, entryId: null } as const;
    for (const entryId of [null, ...entries.map(({ id }) => id)]) {
      const { content } = await libraryManagement.loadDocument({ ...overview, entryId });
      addText(content, { projectId: libraryId, id: entryId ?? OVERVIEW_ID });
    }
    const { conversation: said } = await libraryManagement.load(overview);
    await addConversation(said, libraryId, (id) =>
      libraryManagement.readSession(overview, id, "whole"),
    );
  }
  const titles = new Map(trees.map(({ projectId, label }) => [projectId, label]));
  return { titles, placesOfWord, texts, foundWords, preferences, proposals };
}

function acceptedMarks(proposals: readonly AgentProposal[]): ReadonlySet<string> {
  const applied = proposals.filter(
    ({ status, discardedAt }) => status === "applied" && !discardedAt,
  );
  const writes = applied.flatMap(({ documentWrites }) => documentWrites);
  return new Set(
    writes.flatMap(({ beforeContent, finalContent }) => {
      const known = marksIn(beforeContent ?? "");
      return marksIn(finalContent).filter((mark) => !known.includes(mark));
    }),
  );
}

/** Each edit of the agent adds one of its own. */
function marksIn(text: string): readonly string[] {
  return text.match(/改题\d+/g) ?? [];
}

/** A work for a copy of what could not go back into its document. The walk leaves that copy alone. */
export function holdsFoundText({ label }: WorkspaceTreeNode): boolean {
  return label.startsWith("找回的文字");
}

function documentsOf(node: WorkspaceTreeNode): readonly WorkspaceDocumentSelection[] {
  const own = node.readOnly ? [] : [node.document, node.characterStateDocument];
  return [...own.filter((document) => document != null), ...node.children.flatMap(documentsOf)];
}

export const ROOT_DOCUMENT_ID = "root";
export const OVERVIEW_ID = "overview";

/** The walk writes nothing but numbered words, each of them once. */
export function wordsIn(text: string): readonly string[] {
  return text.match(/〔\d+〕/g) ?? [];
}
