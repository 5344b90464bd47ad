/*
 * Gives callers a session API on top of a storage: a view bound to one lane, and the full session,
 * which is the view of "main" plus the operations on lanes, records and the log. Views keep no
 * session data of their own, so those of one session share its storage and read the lane's leaf
 * anew when they need it. Appended entries and records are first checked to be plain JSON data and
 * then handed to the storage.
 */
import type { AgentMessage } from "@/agent/loop/messages";
import { uuidv7 } from "@/agent/standalone/uuidv7";
import type { Random } from "@/platform/platform";
import { assertJsonSerializable } from "./durable-payload";
import { MAIN_LANE, type NewEntry, type NewRecord, type SessionEntry } from "./entries";
import { laneNotFound, SessionError } from "./errors";
import {
  assertValidEntryQuery,
  assertValidLogQuery,
  type BranchQuery,
  type EntryQuery,
  type Limited,
  type LogQuery,
  type RecordQuery,
} from "./queries";
import type { SessionIdentity, SessionStorage } from "./storage";

export interface IdGenerator {
  next(): string;
}

export function timeOrderedIds(random: Random): IdGenerator {
  return { next: () => uuidv7(random) };
}

/** A session as seen from one lane: the leaf, the branch queries and the appends are the lane's. */
export class SessionView<Metadata extends SessionIdentity = SessionIdentity> {
  constructor(
    protected readonly storage: SessionStorage<Metadata>,
    readonly idGenerator: IdGenerator,
    private readonly lane: string,
  ) {}

  /**
   * Throws for an unknown lane; null means that the lane exists but points at no entry.
   */
  async getLeafId(): Promise<string | null> {
    const found = (await this.storage.getLanes()).find(({ lane }) => lane === this.lane);
    if (!found) throw laneNotFound(this.lane);
    return found.leafId;
  }

  getEntry(id: string) {
    return this.storage.getEntry(id);
  }

  getStats() {
    return this.storage.getStats();
  }

  getName() {
    return this.storage.getName();
  }

  setName(name: string | undefined) {
    return this.storage.setName(name);
  }

  getLabel(id: string) {
    return this.storage.getLabel(id);
  }

  setLabel(id: string, label: string | undefined) {
    return this.storage.setLabel(id, label);
  }

  findEntries(query?: EntryQuery) {
    return this.storage.findEntries(query);
  }

  async findEntry(query: EntryQuery = {}): Promise<SessionEntry | undefined> {
    // The caller's limit is checked before 1 replaces it; otherwise a limit of 0 would pass
    // unnoticed.
    assertValidEntryQuery(query);
    return (await this.findEntries({ ...query, limit: 1 }))[0];
  }

  async findEntriesOnBranch(query: BranchQuery = {}): Promise<SessionEntry[]> {
    assertValidEntryQuery(query);
    // Null falls back to the lane's leaf just as an omitted start does, so the null tested below
    // is that of a lane without a leaf.
    const start = query.start ?? (await this.getLeafId());
    return start === null ? [] : this.storage.findEntriesOnBranch({ ...query, start });
  }

  async findEntryOnBranch(query: BranchQuery = {}): Promise<SessionEntry | undefined> {
    assertValidEntryQuery(query);
    return (await this.findEntriesOnBranch({ ...query, limit: 1 }))[0];
  }

  /** Returns the new entry's id. */
  async appendMessage(message: AgentMessage): Promise<string> {
    const entry = { type: "message", id: this.idGenerator.next(), message } as const;
    return (await this.commitEntry(entry, this.lane)).id;
  }

  async appendCustomEntry(customType: string, data?: unknown): Promise<string> {
    const id = this.idGenerator.next();
    // The key is left out for undefined data, as the payload check refuses a property that is
    // undefined.
    const entry = { type: "custom", id, customType, ...(data !== undefined && { data }) } as const;
    return (await this.commitEntry(entry, this.lane)).id;
  }

  /**
   * Being async, it turns a failed check into a rejection. No await precedes the storage call, so
   * appends reach the storage in the order they were made.
   */
  protected async commitEntry(entry: NewEntry, lane: string): Promise<SessionEntry> {
    assertJsonSerializable(entry);
    return this.storage.appendEntry(entry, lane);
  }
}

/** One stored session: the view of its lane "main", and what concerns all lanes. */
export class Session<
  Metadata extends SessionIdentity = SessionIdentity,
> extends SessionView<Metadata> {
  constructor(
    storage: SessionStorage<Metadata>,
    { idGenerator }: { readonly idGenerator: IdGenerator },
  ) {
    super(storage, idGenerator, MAIN_LANE);
  }

  getMetadata() {
    return this.storage.getMetadata();
  }

  /** The lane is not looked up until an operation needs its leaf. */
  view(lane: string): SessionView<Metadata> {
    // `this` is already the view of "main"; other lanes get a light object over the same storage
    // and id generator.
    return lane === MAIN_LANE ? this : new SessionView(this.storage, this.idGenerator, lane);
  }

  getLanes() {
    return this.storage.getLanes();
  }

  createLane(lane: string, leafId: string | null) {
    return this.storage.createLane(lane, leafId);
  }

  moveLane(lane: string, leafId: string | null) {
    return this.storage.moveLane(lane, leafId);
  }

  /**
   * Unlike in the message and custom appends, the caller picks the id and the lane.
   */
  appendEntry(entry: NewEntry, lane: string) {
    return this.commitEntry(entry, lane);
  }

  async appendRecord(record: NewRecord) {
    assertJsonSerializable(record);
    return this.storage.appendRecord(record);
  }

  async findRecords(query: RecordQuery = {}) {
    assertValidLogQuery(query);
    // Only start records carry an operation kind. The query must name that type, even though
    // leaving it out would match the same records.
    if (query.operationKind !== undefined && query.type !== "operation_started") {
      throw new SessionError("invalid_query", 'operationKind requires type "operation_started"');
    }
    return this.storage.findRecords(query);
  }

  findOpenOperations(lane: string, options?: Limited) {
    return this.storage.findOpenOperations(lane, options);
  }

  getLog(query?: LogQuery) {
    return this.storage.getLog(query);
  }
}
