/*
 * Defines the filters for reading entries, records and the log, and the small functions that check
 * and apply them. A reader validates its query first, then orders the items or walks a branch, and
 * passes them to `firstMatches` with one of the predicates. Validation has to come first, since
 * the matching code does not check its numbers again.
 */
import type { OperationKind, SessionEntry, SessionRecord } from "./entries";
import { SessionError } from "./errors";

export interface Limited {
  readonly limit?: number;
}

interface Ordered extends Limited {
  /** Newest first by default. */
  readonly order?: "oldestFirst" | "newestFirst";
}

export interface EntryQuery extends Ordered {
  readonly type?: SessionEntry["type"];
  readonly customType?: string;
  /** The `seq` of the last entry of the previous page, in either order. */
  readonly cursor?: { readonly afterSeq: number };
}

/** The entry that stops a walk is still part of it. */
export interface BranchStop {
  readonly stopAtId?: string;
  readonly stopAtType?: SessionEntry["type"];
}

export interface BranchQuery extends EntryQuery, BranchStop {
  /** The newest entry of the branch. */
  readonly start?: string | null;
}

export interface LogQuery extends Limited {
  /** A lower bound, whatever the order. */
  readonly afterSeq?: number;
}

export interface RecordQuery extends Ordered, LogQuery {
  readonly lane?: string;
  readonly type?: SessionRecord["type"];
  readonly runId?: string;
  readonly operationKind?: OperationKind;
}

export function assertValidEntryQuery({ limit, cursor }: EntryQuery): void {
  assertValidLimit(limit);
  assertValidCursor(cursor?.afterSeq);
}

export function assertValidLogQuery({ limit, afterSeq }: LogQuery): void {
  assertValidLimit(limit);
  assertValidCursor(afterSeq);
}

export function assertValidLimit(limit: number | undefined): void {
  if (limit === undefined || (Number.isInteger(limit) && limit >= 1)) return;
  throw new SessionError("invalid_query", "limit must be a positive integer");
}

/**
 * Zero is allowed: numbering starts at 1, so as a lower bound it excludes nothing.
 */
function assertValidCursor(afterSeq: number | undefined): void {
  if (afterSeq === undefined || (Number.isInteger(afterSeq) && afterSeq >= 0)) return;
  throw new SessionError("invalid_query", "cursor sequence must be a non-negative integer");
}

export function matchesEntryQuery(entry: SessionEntry, query: EntryQuery): boolean {
  const { type, customType, cursor, order } = query;
  if (!allows(type, entry.type)) return false;
  if (!allows(customType, entry.type === "custom" ? entry.customType : undefined)) return false;
  if (!cursor) return true;
  // The cursor's own entry is left out: after 4, newest first goes on below 4 and oldest first
  // above it.
  return order === "oldestFirst" ? entry.seq > cursor.afterSeq : entry.seq < cursor.afterSeq;
}

export function matchesRecordQuery(record: SessionRecord, query: RecordQuery): boolean {
  // A start record has the run's id as its own `id`; other records name it in `runId`.
  const isStart = record.type === "operation_started";
  return (
    allows(query.lane, record.lane) &&
    allows(query.type, record.type) &&
    allows(query.runId, isStart ? record.id : record.runId) &&
    allows(query.operationKind, isStart ? record.intent.kind : undefined) &&
    record.seq > (query.afterSeq ?? 0)
  );
}

/**
 * An omitted criterion accepts everything, while a given one fails against a missing value.
 */
function allows<Value>(wanted: Value | undefined, actual: Value | undefined): boolean {
  return wanted === undefined || wanted === actual;
}

/**
 * Plain equality instead of `allows`: an omitted stop must match no entry, or the walk would end
 * at once.
 */
export function stopsWalk(entry: SessionEntry, { stopAtId, stopAtType }: BranchStop): boolean {
  return entry.id === stopAtId || entry.type === stopAtType;
}

/**
 * `toReversed` makes a copy; reversing in place would disorder the array that the caller still
 * uses.
 */
export function ordered<Item>(oldestFirst: readonly Item[], { order }: Ordered): readonly Item[] {
  return order === "oldestFirst" ? oldestFirst : oldestFirst.toReversed();
}

/** Reads no further than the limit needs. */
export function firstMatches<Item>(
  items: Iterable<Item>,
  { limit }: Limited,
  matches: (item: Item) => boolean,
): Item[] {
  const found: Item[] = [];
  for (const item of items) {
    if (matches(item)) found.push(item);
    // An undefined limit never equals a length, so all items are read. A limit of 0 would not stop
    // after a match, so callers must refuse it beforehand.
    if (found.length === limit) break;
  }
  return found;
}
