// What a proposal's card has shown to the author, beside what became of the texts.
import assert from "node:assert";
import type { AgentProposalDocumentWrite } from "@/domain/proposals/changes";
import { proposalEffectOn } from "@/domain/proposals/documents";
import type { AgentProposal } from "@/domain/proposals/proposal";
import { type Inspection, wordsIn } from "./inspection";
import { sentencesIn } from "./prose";

type Texts = Inspection["texts"];
type Write = Pick<AgentProposalDocumentWrite, "beforeContent" | "finalContent">;

/** Sentence by sentence, a text has changed just as the card has shown. */
export function assertShown(proposal: AgentProposal, before: Texts, after: Texts): void {
  const { projectId, workspaceType } = proposal;
  for (const [documentId, text] of after) {
    const selection = { projectId, workspaceType, documentId, documentPath: "", title: "" };
    const effect = proposalEffectOn(proposal, selection);
    if (effect.kind !== "write") continue;
    const shown = changedCounts(effect.write);
    const changes = { beforeContent: before.get(documentId) ?? "", finalContent: text };
    for (const [sentence, count] of changedCounts(changes)) {
      const planned = shown.get(sentence) ?? 0;
      const isShown = count > 0 ? count <= planned : count >= planned;
      assert(isShown, `The card has not shown what became of "${sentence}".`);
    }
  }
}

/** A card that was compared anew still wants the same: no new sentence goes, and no word comes twice. */
export function assertSameIntent(proposal: AgentProposal, renewed: AgentProposal): void {
  for (const [at, write] of renewed.documentWrites.entries()) {
    const planned = proposal.documentWrites[at];
    if (!planned || write.finalContent === "") continue;
    const contents = [planned, write].map((one) => [one.beforeContent, one.finalContent]);
    const shown = JSON.stringify(contents);
    const words = wordsIn(write.finalContent);
    assert(new Set(words).size === words.length, `A word would come twice: ${shown}`);

    const removed = wordsIn(removedSentences(planned).join());
    const isReplaced = removed.some((word) => !write.beforeContent?.includes(word));
    if (removed.length === 0 || isReplaced) continue; // the author has written that anew
    if (wordsIn(planned.finalContent).length === 0) continue; // it replaces the whole text
    for (const sentence of removedSentences(write)) {
      if (write.finalContent.includes(sentence)) continue; // what stood before it has lost its end
      const own = wordsIn(sentence);
      const isPlanned = own.length === 0 || own.some((word) => removed.includes(word));
      assert(isPlanned, `"${sentence}" would go: ${shown}`);
    }
  }
}

function removedSentences(write: Write): readonly string[] {
  return [...changedCounts(write)].filter(([, count]) => count < 0).map(([sentence]) => sentence);
}

/** How often each sentence comes or goes. */
function changedCounts({ beforeContent, finalContent }: Write): ReadonlyMap<string, number> {
  const counts = new Map<string, number>();
  const add = (text: string, by: number) => {
    for (const sentence of sentencesIn(text)) {
      counts.set(sentence, (counts.get(sentence) ?? 0) + by);
    }
  };
  add(beforeContent ?? "", -1);
  add(finalContent, 1);
  return new Map([...counts].filter(([, by]) => by !== 0));
}
