/*
 * Holds one session as an append-only log together with the indexes derived from it, such as
 * entries by id, lane leaves, open operations and totals. Changes come in through `applyMutation`,
 * which checks a mutation, updates the indexes and appends to the log last. The queries validate
 * their options and read without changing anything. A fork is made by turning part of the state
 * into fresh mutations numbered from 1, to be applied to an empty state in that order.
 */
import type { Usage } from "@/agent/transport/messages/message";
import { seenBefore } from "@/domain/core/lists/distinct";
import {
  type FactMutation,
  labelFact,
  MAIN_LANE,
  nameFact,
  type SessionEntry,
  type SessionLane,
  type SessionLogItem,
  type SessionMutation,
  type SessionRecord,
} from "./entries";
import { invalidMutation, laneNotFound, SessionError } from "./errors";
import {
  assertValidEntryQuery,
  assertValidLimit,
  assertValidLogQuery,
  type BranchQuery,
  type BranchStop,
  type EntryQuery,
  firstMatches,
  type Limited,
  type LogQuery,
  matchesEntryQuery,
  matchesRecordQuery,
  ordered,
  type RecordQuery,
  stopsWalk,
} from "./queries";

export interface SessionStats {
  /** On all branches. */
  messageCount: number;
  cachedTokens: number;
  uncachedTokens: number;
  totalTokens: number;
  costTotal: number;
}

export interface ForkSelection {
  /** One branch by default. */
  readonly scope?: "tree" | "branch";
  /** A message entry; by default the leaf of "main". */
  readonly entryId?: string;
  /** By default "before" a given entry, and "at" the leaf. */
  readonly position?: "at" | "before";
}

/** One session in memory. It hands out its own objects; the storages copy them. */
export class SessionState {
  /**
   * Shared by entries and records, so an id used by one is refused to the other.
   */
  private readonly usedIds = new Set<string>();
  private readonly entries: SessionEntry[] = [];
  private readonly entriesById = new Map<string, SessionEntry>();
  private readonly records: SessionRecord[] = [];
  private readonly openOperationsByLane = new Map<string, Map<string, SessionRecord>>();
  /**
   * Lane to leaf id. Null is a lane without a leaf; undefined from `get` means that the lane does
   * not exist.
   */
  private readonly lanes = new Map<string, string | null>([[MAIN_LANE, null]]);
  private readonly log: SessionLogItem[] = [];
  private readonly labels = new Map<string, string | undefined>();
  private name: string | undefined;
  private readonly stats: SessionStats = {
    messageCount: 0,
    cachedTokens: 0,
    uncachedTokens: 0,
    totalTokens: 0,
    costTotal: 0,
  };

  /**
   * Numbering has no gaps, so item n stands at index n - 1 of the log; `getLog` relies on this.
   */
  get nextSequence(): number {
    return this.log.length + 1;
  }

  /** Returns the lane's leaf. */
  requireLane(lane: string): string | null {
    const leafId = this.lanes.get(lane);
    if (leafId === undefined) throw laneNotFound(lane);
    return leafId;
  }

  validateNewLane(lane: string): void {
    if (!this.lanes.has(lane)) return;
    throw new SessionError("already_exists", `Lane already exists: ${lane}`);
  }

  validateTarget(id: string | null): void {
    if (!this.isTarget(id)) throw new SessionError("not_found", `Entry not found: ${id}`);
  }

  validateUnusedId(id: string): void {
    if (!this.usedIds.has(id)) return;
    throw new SessionError("already_exists", `Session id already exists: ${id}`);
  }

  /** A refused mutation leaves the state as it was. */
  applyMutation(mutation: SessionMutation): void {
    const item = logItemOf(mutation);
    check(item.seq === this.nextSequence, `has non-consecutive seq ${item.seq}`);
    // The apply methods make their checks before their first write. A new check belongs there too,
    // or a refusal could leave half a change.
    if (mutation.kind === "entry") this.applyEntry(mutation.entry, mutation.lane);
    else if (mutation.kind === "record") this.applyRecord(mutation.record);
    else if (mutation.kind === "lane") this.applyLane(mutation);
    else this.applyFact(mutation);
    this.log.push(item);
  }

  /**
   * Without a lane, as in a fork, the entry is only stored and no leaf moves. With one, it must
   * continue from the current leaf and becomes the new leaf. The parent must be present already,
   * so parents are applied before their children.
   */
  private applyEntry(entry: SessionEntry, lane: string | undefined): void {
    check(!this.usedIds.has(entry.id), `contains duplicate id ${entry.id}`);
    if (lane !== undefined) {
      check(this.lanes.has(lane), `references missing lane ${lane}`);
      check(this.lanes.get(lane) === entry.parentId, "does not chain to the lane leaf");
    }
    check(this.isTarget(entry.parentId), `references missing parent ${entry.parentId}`);
    this.usedIds.add(entry.id);
    this.entries.push(entry);
    this.entriesById.set(entry.id, entry);
    if (lane !== undefined) this.lanes.set(lane, entry.id);
    if (entry.type === "message") this.stats.messageCount += 1;
  }

  private applyRecord(record: SessionRecord): void {
    check(this.lanes.has(record.lane), `references missing lane ${record.lane}`);
    check(!this.usedIds.has(record.id), `contains duplicate id ${record.id}`);
    this.usedIds.add(record.id);
    this.records.push(record);
    const open = this.openOperationsByLane.get(record.lane) ?? new Map<string, SessionRecord>();
    this.openOperationsByLane.set(record.lane, open);
    if (record.type === "operation_started") open.set(record.id, record);
    if (record.type === "operation_finished") open.delete(record.runId);
    if (record.type === "usage") this.addUsage(record.usage);
  }

  /**
   * Tokens written to the cache count as uncached; the total is added as reported, not computed.
   */
  private addUsage(usage: Usage): void {
    this.stats.cachedTokens += usage.cacheRead;
    this.stats.uncachedTokens += usage.input + usage.cacheWrite;
    this.stats.totalTokens += usage.totalTokens;
    this.stats.costTotal += usage.cost.total;
  }

  /**
   * Creates and moves alike. `set` keeps an existing lane's place, so `getLanes` lists lanes in
   * order of creation, "main" first. `validateNewLane` is the check for callers that must not
   * overwrite one.
   */
  private applyLane({ lane, leafId }: SessionLane): void {
    check(this.isTarget(leafId), `references missing lane target ${leafId}`);
    this.lanes.set(lane, leafId);
  }

  private applyFact(fact: FactMutation): void {
    if (fact.fact === "name") {
      this.name = fact.name;
      return;
    }
    check(this.isTarget(fact.targetId), `references missing label target ${fact.targetId}`);
    this.labels.set(fact.targetId, fact.label);
  }

  private isTarget(id: string | null): boolean {
    return id === null || this.entriesById.has(id);
  }

  getLanes(): SessionLane[] {
    return [...this.lanes].map(([lane, leafId]) => ({ lane, leafId }));
  }

  getEntry(id: string): SessionEntry | undefined {
    return this.entriesById.get(id);
  }

  getName(): string | undefined {
    return this.name;
  }

  getLabel(id: string): string | undefined {
    return this.labels.get(id);
  }

  /**
   * The live object: its numbers change with later mutations.
   */
  getStats(): Readonly<SessionStats> {
    return this.stats;
  }

  findEntries(query: EntryQuery = {}): SessionEntry[] {
    assertValidEntryQuery(query);
    const matches = (entry: SessionEntry) => matchesEntryQuery(entry, query);
    return firstMatches(ordered(this.entries, query), query, matches);
  }

  /** The stop conditions and the limit act in the order of the result. */
  findEntriesOnBranch(query: BranchQuery & { readonly start: string | null }): SessionEntry[] {
    assertValidEntryQuery(query);
    const { start, order } = query;
    const walk =
      order === "oldestFirst" ? this.walkFromRoot(start, query) : this.walkToRoot(start, query);
    // The filter acts after the walk, so an entry it drops can still end the walk: newest first,
    // with messages only and a stop at compactions, a A b B c (capitals are compactions) gives
    // just c.
    return firstMatches(walk, query, (entry) => matchesEntryQuery(entry, query));
  }

  /**
   * Lazy: the target is checked at the first step, and the walk goes no further than its reader
   * asks. A null start yields nothing.
   */
  *walkToRoot(start: string | null, stop: BranchStop = {}): Generator<SessionEntry> {
    this.validateTarget(start);
    const seen = new Set<string>();
    for (let id = start; id !== null; ) {
      const entry = this.getEntry(id);
      if (!entry) throw new SessionError("invalid_entry", `Entry not found: ${id}`);
      // Without this, parents that form a loop would keep the walk going forever.
      if (seenBefore(seen, id)) {
        throw new SessionError("invalid_entry", `Session branch contains a cycle at ${id}`);
      }
      yield entry;
      id = stopsWalk(entry, stop) ? null : entry.parentId;
    }
  }

  /**
   * Parent links lead only towards the root, so the whole path is read and reversed before the
   * stop is looked for. For a A b B c and a stop at compactions, the index found is 1 and the
   * slice gives a and A.
   */
  private walkFromRoot(end: string | null, stop: BranchStop = {}): SessionEntry[] {
    const path = [...this.walkToRoot(end)].reverse();
    const last = path.findIndex((entry) => stopsWalk(entry, stop));
    return last < 0 ? path : path.slice(0, last + 1);
  }

  findRecords(query: RecordQuery = {}): SessionRecord[] {
    assertValidLogQuery(query);
    const matches = (record: SessionRecord) => matchesRecordQuery(record, query);
    return firstMatches(ordered(this.records, query), query, matches);
  }

  /** The newest first. */
  findOpenOperations(lane: string, { limit }: Limited = {}): SessionRecord[] {
    assertValidLimit(limit);
    return [...(this.openOperationsByLane.get(lane)?.values() ?? [])].reverse().slice(0, limit);
  }

  getLog(query: LogQuery = {}): SessionLogItem[] {
    assertValidLogQuery(query);
    // An `afterSeq` of 5 skips indexes 0 to 4, which are numbers 1 to 5, and starts at 6.
    return this.log.slice(query.afterSeq).slice(0, query.limit);
  }

  /** What a new session needs to hold a copy of the selection. Records are left behind. */
  createForkMutations(selection: ForkSelection = {}): SessionMutation[] {
    const { entries, lanes } =
      selection.scope === "tree"
        ? { entries: this.entries, lanes: this.getLanes() }
        : this.selectBranch(selection);
    // Ids and parents stay; `seq` is renumbered on a shallow copy, so the source keeps its own
    // numbers. For a branch a, x with numbers 1 and 7 they become 1 and 2; the lane, a name and
    // two labels would follow as 3 to 6.
    const mutations = entries.map(
      (entry, at): SessionMutation => ({ kind: "entry", entry: { ...entry, seq: at + 1 } }),
    );
    const nextSeq = () => mutations.length + 1;
    // Lanes and labels come after the entries because `applyMutation` refuses a target it does not
    // know yet.
    for (const lane of lanes) mutations.push({ kind: "lane", seq: nextSeq(), ...lane });
    if (this.name !== undefined) mutations.push(nameFact(nextSeq(), this.name));
    for (const { id } of entries) {
      const label = this.labels.get(id);
      if (label !== undefined) mutations.push(labelFact(nextSeq(), id, label));
    }
    return mutations;
  }

  /**
   * Whatever lane the branch grew on, it becomes "main" in the fork.
   */
  private selectBranch(selection: ForkSelection) {
    const leafId = this.branchEnd(selection);
    return { entries: this.walkFromRoot(leafId), lanes: [{ lane: MAIN_LANE, leafId }] };
  }

  private branchEnd({ entryId, position }: ForkSelection): string | null {
    const targetId = entryId ?? this.requireLane(MAIN_LANE);
    if (targetId === null) return null;
    const target = this.getEntry(targetId);
    // Also refuses an unknown id, and a leaf of "main" that is not a message.
    if (target?.type !== "message") {
      const message = `Fork target is not a message entry: ${targetId}`;
      throw new SessionError("invalid_fork_target", message);
    }
    const end = position ?? (entryId === undefined ? "at" : "before");
    // Before a first message the parent is null, which selects no entries.
    return end === "at" ? target.id : target.parentId;
  }
}

/**
 * An entry's log item does not keep the lane it was appended to; lane and fact mutations serve as
 * log items unchanged.
 */
function logItemOf(mutation: SessionMutation): SessionLogItem {
  if (mutation.kind === "entry") {
    return { kind: "entry", seq: mutation.entry.seq, entry: mutation.entry };
  }
  if (mutation.kind === "record") {
    return { kind: "record", seq: mutation.record.seq, record: mutation.record };
  }
  return mutation;
}

function check(holds: boolean, detail: string): void {
  if (!holds) throw invalidMutation(detail);
}
