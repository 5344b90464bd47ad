/*
 * Lists changed properties of objects, such as a character's type or aliases, as before and after
 * texts that a diff can show. For each create or edit operation it finds the object on both sides
 * of the batch, compares a fixed set of fields as text, and writes one labelled line per changed
 * field. Books and long novels store their objects differently, so each has its own lookup.
 */
import { agentTargetLane, type WritingAgentTarget } from "@/domain/agent/targets";
import { titledBookObjects } from "@/domain/books/objects";
import { DEFAULT_LONG_CHARACTER_TYPES } from "@/domain/novels/characters";
import { findLongObject } from "@/domain/novels/index-records/objects";
import { isLongRecordTarget } from "@/domain/novels/index-records/records";
import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { longProposalIndexViews } from "@/domain/proposals/batches/durable-batch";
import type { AgentProposal } from "@/domain/proposals/proposal";
import type { AgentProposalDocumentPreview } from "./record-previews";

type Fields = Readonly<Record<string, unknown>>;

const NAMES = { title: "标题", name: "姓名" };
const PROPERTIES = {
  group: "类型",
  aliases: "别名",
  description: "说明",
  wordCountRequirement: "字数要求",
};

/** What a change sets of objects besides their texts. Records of a novel's index are previewed whole. */
export function fieldPreviews(proposal: AgentProposal): readonly AgentProposalDocumentPreview[] {
  return proposal.operations.flatMap((operation) => {
    if (operation.kind !== "create" && operation.kind !== "edit") return [];
    // A new object has no earlier side, and the empty default makes each of its filled fields
    // count as changed.
    const { before = {}, after } = fieldsOf(proposal, operation.target);
    if (!after) return []; // also for a stored fragment that lacks the object
    // The texts of a new object are listed under its name.
    const labels = operation.kind === "create" ? PROPERTIES : { ...NAMES, ...PROPERTIES };
    // Fields are compared by their text, so a missing value, an empty string and an empty list are
    // all equal and give no change.
    const changed = Object.entries(labels).filter(
      ([field]) => textOf(before[field]) !== textOf(after[field]),
    );
    if (changed.length === 0) return [];
    const linesOf = (fields: Fields) =>
      changed.flatMap(([field, label]) => {
        // An empty value gives no line. Aliases going from 阿青 and 小青 to none leave "别名：阿青、小青"
        // before and nothing after, which reads as a removed line.
        const text = textOf(fields[field]);
        return text ? `${label}：${text}` : [];
      });
    // The prefix keeps this id apart from the text preview of the same object, whose id is the
    // bare lane.
    return {
      documentId: `fields:${agentTargetLane(operation.target)}`,
      documentLabel: `${textOf(after.title ?? after.name)} · 属性`,
      before: linesOf(before).join("\n"),
      after: linesOf(after).join("\n"),
    };
  });
}

interface Sides {
  readonly before?: Fields | undefined;
  readonly after?: Fields | undefined;
}

function fieldsOf(proposal: AgentProposal, target: WritingAgentTarget): Sides {
  const { bookOperationBatch: book, longOperationBatch: long } = proposal;
  if (book) {
    const find = (manifest: typeof book.baseManifest) =>
      titledBookObjects(manifest).find(({ id }) => id === target.id);
    return { before: find(book.baseManifest), after: find(book.resultManifest) };
  }
  // Index records are left out here because `longRecordPreviews` already shows them whole.
  if (!long || target.workspaceType !== "long" || isLongRecordTarget(target)) return {};
  const { base, result } = longProposalIndexViews(long);
  return { before: longFields(base, target), after: longFields(result, target) };
}

function longFields(
  index: LongWorkspaceIndex,
  { kind, id }: Extract<WritingAgentTarget, { readonly workspaceType: "long" }>,
): Fields | undefined {
  if (kind === "character_overview" || kind === "book_line") return undefined;
  const object = findLongObject(index, kind, id);
  // Only objects with a group need translating; others are returned as they are.
  if (!object || !("group" in object)) return object;
  // The novel's own types come first, so they win over a default with the same id. An id found in
  // neither list leaves the group undefined, which reads as empty.
  const types = [...index.characterTypes, ...DEFAULT_LONG_CHARACTER_TYPES];
  return { ...object, group: types.find((type) => type.id === object.group)?.title };
}

function textOf(value: unknown): string {
  if (Array.isArray(value)) return value.join("、");
  return typeof value === "string" ? value : "";
}
