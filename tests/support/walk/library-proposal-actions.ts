/**
 * The agents only append a mark to the text that they were given, so no library proposal may cost a
 * word: neither one that is applied over newer text, nor one that is undone.
 */
import assert from "node:assert";
import type { LibraryDecision } from "@/application/libraries/decisions";
import { openLibrarySelection } from "@/application/libraries/state";
import type { Outcome } from "@/application/outcome";
import { libraryMutationSelection } from "@/domain/catalog/library/mutation";
import type { LibraryProposal } from "@/domain/catalog/library/proposal";
import { NO_FAULTS } from "../disk/faulty-device";
import { startOnCopy, wordsIn } from "./inspection";
import { ensureModel, playModel, type Script, whileTyping } from "./runs";
import type { WalkAction, Walker } from "./walker";

/**
 * `delegate` runs without `keepingDraft`, whose check ends early anyway when no library is open:
 * delegation closes the library before its run.
 */
export const LIBRARY_PROPOSAL_ACTIONS: Readonly<Record<string, WalkAction>> = {
  "run the library's agent": {
    weight: 25,
    run: (walker) => keepingDraft(walker, () => runLibraryAgent(walker)),
  },
  "delegate to a manager": { weight: 10, run: delegate },
  "decide on a library proposal": {
    weight: 30,
    run: (walker) => keepingDraft(walker, () => decide(walker)),
  },
};

async function runLibraryAgent(walker: Walker): Promise<void> {
  await ensureModel(walker);
  const open = openLibrarySelection(walker.app);
  // Setting up the model may already have ended in a kill, so the device is checked again before a
  // prompt is sent.
  if (!open || walker.device.isDead) return;
  const { sendLibraryPrompt, stopLibraryRun: stop } = walker.app;
  // A generator runs nothing until its first step is asked for, so its dice are rolled during the
  // run and not here.
  const script = changes(walker, open.entryId);
  await whileTyping(walker, () =>
    playModel(walker, script, sendLibraryPrompt("改吧", runOptions(walker)), { decide, stop }),
  );
}

async function delegate(walker: Walker): Promise<void> {
  await ensureModel(walker);
  await walker.unlessKilled(walker.app.closeLibrary());
  const library = walker.dice.pick(walker.app.catalogLibraries?.materials ?? []);
  const projectId = walker.app.activeDocument?.projectId;
  // `closeLibrary` may not have succeeded. A library that is still open would make `decide` act on
  // its page instead of on the work's chat.
  if (!library || !projectId || walker.app.libraryWorkspace || walker.device.isDead) return;
  const { id: libraryId, entries } = library;
  // The library is bound to the work before the prompt, so that the task can name it by its id.
  await bind(walker, projectId, libraryId);
  if (walker.device.isDead) return;

  function* script(): Script {
    const task = { subagent_id: "builtin:material-manager", library_id: libraryId, task: "记下" };
    // Picked once, so each round of the loop aims at the same entry. A library without entries
    // gives null, which sends the edits to the overview.
    const entryId = walker.dice.pick(entries)?.id ?? null;
    do {
      yield { name: "spawn_subagent", arguments: { tasks: [task] } };
      yield* changes(walker, entryId);
      yield undefined; // the manager's closing words
    } while (walker.dice.chance(40));
  }
  const { sendPrompt, stopRun: stop } = walker.app;
  await playModel(walker, script(), sendPrompt("记下", runOptions(walker)), { decide, stop });
}

async function bind(walker: Walker, projectId: string, libraryId: string): Promise<void> {
  await walker.unlessKilled(walker.app.loadAgentResourceState(projectId));
  // The save names the revision that it builds on, hence the load before it. A work without
  // bindings counts as revision 0.
  const expectedRevision = walker.app.agentResourceState.bindings?.revision ?? 0;
  const bindings = [{ domain: "material", kind: "other", libraryId }] as const;
  await walker.unlessKilled(
    walker.app.saveAgentResourceBindings({ projectId, expectedRevision, bindings }),
  );
}

function runOptions({ dice, log }: Walker) {
  const approvalMode = dice.chance(45) ? "auto" : "request-approval";
  log.push(`  ${approvalMode}`);
  return { approvalMode } as const;
}

function* changes(walker: Walker, entryId: string | null): Script {
  // Each round makes one change, and there is at least one. The answers to the calls are not
  // looked at, so an entry is edited whatever its read returned.
  do {
    const title = walker.newTitle();
    const append = { mode: "append", body: `改${title}` };
    if (walker.dice.chance(20)) {
      const entry = { stage_id: "other", title, name: title, description: "新" };
      yield { name: "create_material_entry", arguments: entry };
    } else if (entryId === null) {
      yield { name: "edit_material_library_overview", arguments: append };
    } else {
      yield { name: "read_material_entry", arguments: { entry_id: entryId } };
      yield { name: "edit_material_entry", arguments: { entry_id: entryId, ...append } };
    }
  } while (walker.dice.chance(45));
}

/** Decides in whichever chat is open. A decision that is called done must be on disk. */
async function decide(walker: Walker): Promise<void> {
  const { dice } = walker;
  // Filtered before it is cut: of five proposals that can be decided, the last three are
  // candidates, however many settled ones lie between them.
  const proposal = dice.pick((await shownProposals(walker)).filter(isDecidable).slice(-3));
  if (!proposal || walker.device.isDead) return;
  // Rolled even for an accepted proposal, which then ignores it and is discarded.
  const ofPending = dice.chance(20) ? "reject" : "approve";
  const decision = proposal.status === "accepted" ? "discard" : ofPending;
  const outcome = await walker.unlessKilled(carryOut(walker, proposal, decision));
  const { id, sessionId, mutation } = proposal;
  walker.log.push(`  ${decision} ${mutation.operation}: ${JSON.stringify(outcome)}`);
  // A failed or killed decision promises nothing, so the disk is checked only after "done".
  if (outcome?.status !== "done") return;

  // The copy starts from the disk as a power cut would leave it, so a decision that was held only
  // in memory fails here.
  const { libraryManagement: libraries } = await startOnCopy(walker.device.disk);
  const stored = (await libraries.loadProposals(mutation, sessionId)).find((one) => one.id === id);
  // An earlier decision that was called failed may have landed, and stands.
  assert(stored && ["accepted", "rejected"].includes(stored.status), "The status is not stored.");
  if (decision !== "discard") return;
  // The check above also passes for a proposal that is merely accepted, so the status can't prove
  // an undo. The document must hold exactly the text that the proposal started from.
  const { content } = await libraries.loadDocument(libraryMutationSelection(mutation));
  assert.equal(content, proposal.baseContent, "The undo is not stored.");
}

/**
 * An open library lists its own proposals. Otherwise they are found through the references in the
 * work's messages, and `walker.app` is read again after the load because the values taken out
 * before it are older.
 */
async function shownProposals(walker: Walker): Promise<readonly LibraryProposal[]> {
  const { libraryWorkspace, conversation, loadDelegatedLibraryProposals: load } = walker.app;
  if (libraryWorkspace) return libraryWorkspace.proposals;
  const references = conversation.messages.flatMap((one) => one.libraryProposalRefs ?? []);
  await walker.unlessKilled(load(references));
  return Object.values(walker.app.delegatedLibraryProposals);
}

function isDecidable({ status, undoSnapshot, discardedAt }: LibraryProposal): boolean {
  // An accepted proposal can only be undone, which needs its snapshot and no earlier undo. A
  // rejected one is final; any other status still waits for a decision.
  return status === "accepted" ? undoSnapshot !== undefined && !discardedAt : status !== "rejected";
}

function carryOut(
  { app }: Walker,
  { id, mutation: { domain, libraryId } }: LibraryProposal,
  decision: LibraryDecision,
): Promise<Outcome> {
  // The decision is part of the action's name: "approve" calls `approveLibraryProposal`. Renaming
  // such an action breaks this lookup.
  if (app.libraryWorkspace) return app[`${decision}LibraryProposal`](id);
  // Without an open library, the id alone does not say where the proposal belongs, so its domain
  // and library go along.
  return app.decideDelegatedLibraryProposal({ id, domain, libraryId }, decision);
}

/**
 * Every word that the editor shows during a task is still there afterwards. Where a proposal has
 * landed under the draft, the next save carries the draft over.
 */
async function keepingDraft(walker: Walker, task: () => Promise<void>): Promise<void> {
  const shown = new Set(wordsIn(walker.app.libraryDraft));
  // Words are only ever added: with 〔4〕 in the draft at the start and 〔7〕 seen just once during
  // the task, both must be there at the end.
  const unsubscribe = walker.store.subscribe(({ libraryDraft }) => {
    for (const word of wordsIn(libraryDraft)) shown.add(word);
  });
  await task();
  unsubscribe();
  const open = walker.app.libraryWorkspace?.document;
  if (!open || walker.device.isDead) return;

  const { libraryManagement: libraries } = await startOnCopy(walker.device.disk);
  // A difference means that the stored text is not the one the open page was loaded with.
  // Reopening must bring in the stored text and still keep the draft's words.
  if ((await libraries.loadDocument(open.selection)).content !== open.content) {
    // With faults switched off, a failure to reopen can't be blamed on the disk.
    walker.device.faults = NO_FAULTS;
    const outcome = await walker.app.openLibrary(open.selection);
    assert.equal(outcome.status, "done", "A changed document can't be reopened.");
  }
  for (const word of shown) {
    assert(walker.app.libraryDraft.includes(word), `${word} was typed and is lost.`);
  }
}
