import { encodeMutation, parseMutation } from "./codec";
import {
  labelFact,
  type NewEntry,
  type NewRecord,
  nameFact,
  type SessionEntry,
  type SessionMutation,
  type SessionRecord,
} from "./entries";
import { SessionError } from "./errors";
import type { BranchQuery, EntryQuery, Limited, LogQuery, RecordQuery } from "./queries";
import type { SessionState } from "./state";

/** What every storage knows of its session. */
export interface SessionIdentity {
  readonly id: string;
  readonly createdAt: number;
  readonly parentSessionId?: string;
}

/** Checks a change against the state as it is when the change is due, and builds its mutation. */
export type Change<Mutation> = (state: SessionState, seq: number) => Mutation;

/** The operations on one session, wherever it is kept. All that goes in or out is copied. */
export abstract class SessionStorage<Metadata extends SessionIdentity = SessionIdentity> {
  protected constructor(
    protected metadata: Metadata,
    protected state: SessionState,
  ) {}

  /** Stores and applies the change's mutation, after those of all earlier calls. */
  protected abstract commit<Mutation extends SessionMutation>(
    change: Change<Mutation>,
  ): Promise<Mutation>;

  async createLane(lane: string, leafId: string | null): Promise<void> {
    await this.change((state, seq) => {
      state.validateNewLane(lane);
      state.validateTarget(leafId);
      return { kind: "lane", seq, lane, leafId };
    });
  }

  async moveLane(lane: string, leafId: string | null): Promise<void> {
    await this.change((state, seq) => {
      state.requireLane(lane);
      state.validateTarget(leafId);
      return { kind: "lane", seq, lane, leafId };
    });
  }

  async appendEntry(given: NewEntry, lane: string): Promise<SessionEntry> {
    const fields = ownFields(given, ["kind", "lane"], ["parentId", "seq", "timestamp"]);
    const { entry } = await this.change((state, seq) => {
      const parentId = state.requireLane(lane);
      state.validateUnusedId(fields.id);
      return { kind: "entry", lane, entry: { ...fields, parentId, seq, timestamp: Date.now() } };
    });
    return copy(entry);
  }

  async appendRecord(given: NewRecord): Promise<SessionRecord> {
    const fields = ownFields(given, ["kind"], ["seq", "timestamp"]);
    const { record } = await this.change((state, seq) => {
      state.requireLane(fields.lane);
      state.validateUnusedId(fields.id);
      const [open] = state.findOpenOperations(fields.lane);
      if (open && fields.type === "operation_started") {
        const message = `Lane ${fields.lane} already has an open operation ${open.id}`;
        throw new SessionError("storage", message);
      }
      return { kind: "record", record: { ...fields, seq, timestamp: Date.now() } };
    });
    return copy(record);
  }

  async setName(name: string | undefined): Promise<void> {
    await this.change((_state, seq) => nameFact(seq, name));
  }

  async setLabel(targetId: string, label: string | undefined): Promise<void> {
    await this.change((state, seq) => {
      state.validateTarget(targetId);
      return labelFact(seq, targetId, label);
    });
  }

  private change<Mutation extends SessionMutation>(build: Change<Mutation>): Promise<Mutation> {
    return this.commit((state, seq) => {
      const mutation = build(state, seq);
      // One line that can't be read back would make the whole file unreadable.
      const decoded = parseMutation(encodeMutation(mutation));
      if (decoded.ok) return mutation;
      const message = `Session ${mutation.kind} ${decoded.error.message}`;
      throw new SessionError("invalid_payload", message, decoded.error);
    });
  }

  async getMetadata() {
    return copy(this.metadata);
  }

  async getLanes() {
    return this.state.getLanes();
  }

  async getEntry(id: string) {
    const entry = this.state.getEntry(id);
    return entry && copy(entry);
  }

  async findEntries(query?: EntryQuery) {
    return copy(this.state.findEntries(query));
  }

  async findEntriesOnBranch(query: BranchQuery & { readonly start: string | null }) {
    return copy(this.state.findEntriesOnBranch(query));
  }

  async findRecords(query?: RecordQuery) {
    return copy(this.state.findRecords(query));
  }

  async findOpenOperations(lane: string, options?: Limited) {
    return copy(this.state.findOpenOperations(lane, options));
  }

  async getLog(query?: LogQuery) {
    return copy(this.state.getLog(query));
  }

  async getName() {
    return this.state.getName();
  }

  async getLabel(id: string) {
    return this.state.getLabel(id);
  }

  async getStats() {
    return copy(this.state.getStats());
  }
}

/** Through JSON, so that the state holds exactly what reading its file again would give. */
export function copy<Value extends object>(value: Value): Value {
  return JSON.parse(JSON.stringify(value));
}

/** A copy without the fields that the storage stamps on. The reserved names are the line's own. */
function ownFields<Value extends object>(
  given: Value,
  reserved: readonly string[],
  stamped: readonly string[],
): Value {
  const fields = copy(given);
  const clash = reserved.find((name) => name in fields);
  if (clash) throw new SessionError("invalid_payload", `Field name is reserved: ${clash}`);
  for (const name of stamped) Reflect.deleteProperty(fields, name);
  return fields;
}
