/**
 * Where the author decides, the agent's edits may also drop words that it has read; saved by
 * themselves, they only add a mark. So a word can go in just two ways: with a delete that was staged
 * after it was written, or because a card has shown that.
 */
import assert from "node:assert";
import { isBlocked } from "@/application/busy-flags";
import type { Outcome } from "@/application/outcome";
import { proposalEffectOn } from "@/domain/proposals/documents";
import { type AgentProposal, isActiveProposalStatus } from "@/domain/proposals/proposal";
import { canDiscardAgentProposal, projectAgentProposals } from "@/domain/proposals/state";
import { findWorkspaceDocumentSelection } from "@/domain/workspace/work-documents";
import { NO_FAULTS } from "../disk/faulty-device";
import { required } from "../required";
import { type AgentDocument, agentTargets } from "./agent-targets";
import { assertSameIntent, assertShown } from "./card-checks";
import { type Inspection, inspect, wordsIn } from "./inspection";
import { sentencesIn } from "./prose";
import { ensureModel, playModel, type Script, whileTyping } from "./runs";
import type { WalkAction, Walker } from "./walker";

export const PROPOSAL_ACTIONS: Readonly<Record<string, WalkAction>> = {
  "run the agent": { weight: 40, run: runAgent },
  "decide on a proposal": {
    weight: 60,
    run: (walker) => keepingTypedWords(walker, () => decide(walker)),
  },
  "type where a proposal applies": { weight: 30, run: typeInTarget },
};

async function runAgent(walker: Walker): Promise<void> {
  const { dice } = walker;
  await ensureModel(walker);
  const open = walker.app.activeDocument;
  const isWork = walker.works.some(({ projectId }) => projectId === open?.projectId);
  if (!open || !isWork || walker.device.isDead) return;
  const approvalMode = dice.chance(35) ? "auto" : "request-approval";
  const targets = await agentTargets(walker.device.disk, open);
  const opened = targets.documents.find(({ documentId }) => documentId === open.documentId);
  let document = (dice.chance(60) && opened) || dice.pick(targets.documents);

  function* script(): Script {
    do {
      if (!document || dice.chance(20)) {
        yield { name: "create", arguments: dice.pick(targets.creations(walker.newTitle())) ?? {} };
      } else {
        const isReviewed = approvalMode === "request-approval";
        yield* dice.chance(60) ? edit(walker, document, isReviewed) : remove(walker, document);
      }
      if (dice.chance(40)) document = dice.pick(targets.documents);
    } while (dice.chance(45));
  }
  walker.log.push(`  ${approvalMode}`);
  await keepingTypedWords(walker, () =>
    whileTyping(walker, () =>
      playModel(walker, script(), walker.app.sendPrompt("改吧", { approvalMode }), {
        decide,
        stop: walker.app.stopRun,
      }),
    ),
  );
}

/** Rewrites the whole text, or changes some of its lines, each in a proposal of its own. */
function* edit(walker: Walker, { address }: AgentDocument, mayDrop: boolean): Script {
  const { dice } = walker;
  const answer: { content: string } = JSON.parse(yield { name: "read", arguments: address });
  const sentences = sentencesIn(answer.content).filter((sentence) => wordsIn(sentence).length > 0);
  const mark = () => `改${walker.newTitle()}。`;
  if (sentences.length === 0 || dice.chance(30)) {
    const kept = mayDrop ? sentences.filter(() => dice.chance(80)) : sentences;
    const content = [...kept, mark()].join(dice.pick(["", "\n\n"]));
    // A refused read shows no words either, and then nothing may be replaced.
    const allow_overwrite_existing = sentences.length > 0;
    yield { name: "edit", arguments: { ...address, content, allow_overwrite_existing } };
    return;
  }
  do {
    // Always a whole sentence: without its word, nobody could tell what became of the rest.
    const original_text = dice.pick(sentences) ?? "";
    const new_text = dice.pick([
      original_text.replace("〕", `〕改${walker.newTitle()}`),
      `${original_text}${mark()}`,
      `${original_text}\n\n${mark()}`,
      `${mark()}\n\n${original_text}`,
      ...(mayDrop ? [mark(), ""] : []),
    ]);
    const replacements = [{ original_text, new_text }];
    yield { name: "edit", arguments: { ...address, replacements } };
  } while (dice.chance(50));
}

function* remove(walker: Walker, { address, owner }: AgentDocument): Script {
  yield { name: "read", arguments: address };
  const summary = walker.newTitle();
  // A kill may come before the tool answers. Until it does, nothing typed counts as newer.
  walker.model.wordCountAtDelete.set(summary, Number.POSITIVE_INFINITY);
  try {
    yield { name: "delete", arguments: { ...owner, summary } };
  } finally {
    walker.model.wordCountAtDelete.set(summary, walker.model.wordCount);
  }
}

async function typeInTarget(walker: Walker): Promise<void> {
  const proposal = await pickProposal(walker);
  if (!proposal) return;
  const { documents } = await agentTargets(walker.device.disk, selectionOf(proposal, ""));
  const touched = documents.filter(({ documentId }) => touches(proposal, documentId));
  const { documentId = "" } = walker.dice.pick(touched) ?? {};
  const { workspaceTrees, selectWorkspaceDocument } = walker.app;
  const selection = findWorkspaceDocumentSelection(workspaceTrees, proposal.projectId, documentId);
  if (selection) await walker.unlessKilled(selectWorkspaceDocument(selection));
  if (walker.dice.chance(80)) walker.type();
}

async function decide(walker: Walker): Promise<void> {
  const proposal = await pickProposal(walker);
  if (!proposal) return;
  const { model, dice } = walker;
  const { wordCount } = model;
  const outcome = await carryOut(walker, proposal, actionFor(proposal, dice.chance(30)));

  // What a confirmation has replaced can always be had back, as long as nothing else has happened.
  const applied = walker.app.agentProposalState.proposalsById[proposal.id];
  const isConfirmed = proposal.status === "conflict" && outcome?.status === "done";
  const isUndisturbed = model.wordCount === wordCount && !isBlocked(walker.app, "work-change");
  if (!isConfirmed || !isUndisturbed || !applied?.undoSnapshot || dice.chance(50)) return;
  walker.device.faults = NO_FAULTS;
  const undone = await carryOut(walker, applied, "discardAgentProposal");
  assert(undone?.status === "done" || model.wordCount > wordCount, "A confirmation is final.");
  await walker.checkDisk();
}

/** Makes a decision, and tells the model what the disk says became of it. */
async function carryOut(walker: Walker, proposal: AgentProposal, action: keyof typeof PROMISED) {
  const { model } = walker;
  const { id, revision, status, targetLane } = proposal;
  const before = await inspect(walker.device.disk);
  const { activeDocument: open, document: text } = walker.app;
  const shown = { open, words: new Set(wordsIn(text)) };
  const firstNewWord = model.wordCount;
  // An earlier decision may be unfinished, or unknown to the card: its words have been settled.
  const wasSettled = before.proposals.get(id)?.revision !== revision;
  // A card may also bring back what the author has removed since, and then take it away again.
  const shownRemovals = new Set<string>();
  for (const { beforeContent, finalContent } of proposal.documentWrites) {
    const [old, next] = [wordsIn(beforeContent ?? ""), wordsIn(finalContent)];
    for (const word of old) if (!next.includes(word)) shownRemovals.add(word);
    model.release(next.filter((word) => !old.includes(word) && !model.isSaved(word)));
  }

  const outcome: Outcome | undefined = await whileTyping(walker, () =>
    walker.unlessKilled(walker.app[action]({ proposalId: id, proposalRevision: revision })),
  );
  const after = await inspect(walker.device.disk);
  const stored = after.proposals.get(id);
  const now = stored?.discardedAt ? "undone" : stored?.status;
  walker.log.push(`  ${action} ${targetLane}, ${status} → ${now}: ${JSON.stringify(outcome)}`);
  if (outcome?.status === "done") assert.equal(now, PROMISED[action], "The status is not stored.");
  if (wasSettled || !stored) return outcome;

  if (now === "conflict") assertSameIntent(proposal, stored);
  if (now === "undone") model.restore(id);
  if (now !== "applied" || status === "applied") return outcome;
  const texts = new Map(before.texts).set(open?.documentId ?? "", text);
  if (model.wordCount === firstNewWord) assertShown(proposal, texts, after.texts);
  const limit = mayRemoveBelow(walker, proposal);
  const isOpenTouched = shown.open !== null && touches(stored, shown.open.documentId);
  const wasInTarget = (word: string, number: number) =>
    liesIn(before, word, stored) ||
    (isOpenTouched && (shown.words.has(word) || number >= firstNewWord));
  model.replace(
    id,
    (word, number) =>
      (number < limit || shownRemovals.has(word)) &&
      wasInTarget(word, number) &&
      !after.placesOfWord.has(word),
  );
  return outcome;
}

const PROMISED = {
  approveAgentProposal: "applied",
  retryAgentProposal: "applied",
  rejectAgentProposal: "rejected",
  discardAgentProposal: "undone",
} as const;

function actionFor({ status }: AgentProposal, rejects: boolean): keyof typeof PROMISED {
  if (status === "applied") return "discardAgentProposal";
  if (rejects) return "rejectAgentProposal";
  return status === "pending" ? "approveAgentProposal" : "retryAgentProposal";
}

/** Whatever has happened, the author can dismiss every card that still asks for a decision, the last first. */
export async function settleProposals(walker: Walker): Promise<void> {
  await walker.app.loadAgentWorkspaceState();
  const { agentProposalState, activeDocument, rejectAgentProposal } = walker.app;
  const proposals = projectAgentProposals(agentProposalState, activeDocument?.projectId ?? "");
  const latestFirst = proposals.toSorted((a, b) => b.createdAt.localeCompare(a.createdAt));
  const cardOf = (id: string) => required(walker.app.agentProposalState.proposalsById[id]);
  for (const { id } of latestFirst) {
    // The card of another conversation may be out of date. The refusal loads it anew.
    for (let presses = 0; presses < 2 && isActiveProposalStatus(cardOf(id).status); presses += 1) {
      await rejectAgentProposal({ proposalId: id, proposalRevision: cardOf(id).revision });
    }
    const { status } = cardOf(id);
    assert(!isActiveProposalStatus(status), `${status} for ever: ${walker.app.lastError?.message}`);
  }
}

/** The number of the first word that a delete must leave alone, unless its card shows it. */
function mayRemoveBelow({ model }: Walker, { summary }: AgentProposal): number {
  return model.wordCountAtDelete.get(summary) ?? 0;
}

/** One of the open work's latest proposals on which the author can still decide. */
async function pickProposal(walker: Walker): Promise<AgentProposal | undefined> {
  await walker.unlessKilled(walker.app.loadAgentWorkspaceState());
  const { agentProposalState, activeDocument } = walker.app;
  if (!activeDocument || walker.device.isDead) return undefined;
  const mayUndo = walker.dice.chance(40);
  const open = projectAgentProposals(agentProposalState, activeDocument.projectId).filter(
    (proposal) =>
      ["pending", "conflict", "error"].includes(proposal.status) ||
      (mayUndo && canDiscardAgentProposal(proposal)),
  );
  return walker.dice.pick(
    open.toSorted((a, b) => a.createdAt.localeCompare(b.createdAt)).slice(-3),
  );
}

/** Saved or not, every word that the editor shows during a task is still there afterwards. */
async function keepingTypedWords(walker: Walker, task: () => Promise<void>): Promise<void> {
  const shown = new Set(wordsIn(walker.app.document));
  const unsubscribe = walker.store.subscribe(({ document }) => {
    for (const word of wordsIn(document)) shown.add(word);
  });
  await task();
  unsubscribe();
  if (walker.device.isDead) return;
  const gone = [...shown].filter(
    (word) => !walker.app.document.includes(word) && !walker.model.isReleased(word),
  );
  if (gone.length === 0) return;
  const { placesOfWord } = await inspect(walker.device.disk);
  for (const word of gone) assert(placesOfWord.has(word), `${word} was typed and is lost.`);
}

function liesIn({ placesOfWord }: Inspection, word: string, proposal: AgentProposal): boolean {
  const places = placesOfWord.get(word) ?? [];
  return places.some(
    ({ id, projectId }) => projectId === proposal.projectId && touches(proposal, id),
  );
}

function touches(proposal: AgentProposal, documentId: string): boolean {
  return proposalEffectOn(proposal, selectionOf(proposal, documentId)).kind !== "none";
}

function selectionOf({ projectId, workspaceType }: AgentProposal, documentId: string) {
  return { projectId, workspaceType, documentId, documentPath: "", title: "" };
}
