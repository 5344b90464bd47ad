// The lines of a session file: a header, then one mutation a line, each a compact JSON object.
// Checked by hand, because the order of the checks decides which refusal a line gets.
import { err, ok, type Result } from "@/agent/standalone/results/result";
import { isRecord } from "@/domain/core/is-record";
import {
  ENTRY_TYPES,
  type FactMutation,
  labelFact,
  nameFact,
  OPERATION_KINDS,
  RECORD_TYPES,
  type SessionEntry,
  type SessionMutation,
  type SessionRecord,
} from "./entries";
import { JsonlDecodeError } from "./errors";

type Fields = Readonly<Record<string, unknown>>;

export interface SessionHeader {
  readonly kind: "header";
  readonly version: 4;
  readonly id: string;
  readonly createdAt: number;
  readonly cwd: string;
  readonly parentSessionId?: string;
  /** Only other programs write it. */
  readonly legacyParentSessionPath?: string;
  readonly metadata?: Fields;
}

export interface SessionMetadata extends Omit<SessionHeader, "kind" | "version"> {
  readonly path: string;
  /** When the file was last read or listed; appends don't update it. */
  readonly modifiedAt: number;
  readonly sourceFormat: 4;
}

export function metadataFromHeader(
  { kind: _kind, version, id, createdAt, cwd, ...optional }: SessionHeader,
  path: string,
  modifiedAt: number,
): SessionMetadata {
  return { id, createdAt, cwd, path, modifiedAt, sourceFormat: version, ...optional };
}

export function encodeHeader(header: SessionHeader): string {
  return `${JSON.stringify(header)}\n`;
}

export function encodeMutation(mutation: SessionMutation): string {
  return `${JSON.stringify(flattened(mutation))}\n`;
}

function flattened(mutation: SessionMutation): object {
  if (mutation.kind === "entry") return { kind: "entry", lane: mutation.lane, ...mutation.entry };
  return mutation.kind === "record" ? { kind: "record", ...mutation.record } : mutation;
}

export function parseHeader(line: string): Result<SessionHeader, JsonlDecodeError> {
  return asResult(() => decodeHeader(line));
}

export function parseMutation(line: string): Result<SessionMutation, JsonlDecodeError> {
  return asResult(() => decodeMutation(line));
}

export function decodeHeader(line: string): SessionHeader {
  const fields = parseObject(line);
  if (fields.kind !== "header") refuse("is not a header");
  if (fields.version !== 4) refuse("has unsupported session version");
  const parentSessionId = optionalText(fields.parentSessionId, "parentSessionId");
  const legacyPath = optionalText(fields.legacyParentSessionPath, "legacyParentSessionPath");
  if (parentSessionId !== undefined && legacyPath !== undefined) {
    refuse("has both parentSessionId and legacyParentSessionPath");
  }
  const metadata = fields.metadata === undefined ? undefined : object(fields.metadata, "metadata");
  return {
    kind: "header",
    version: 4,
    id: text(fields.id, "id"),
    createdAt: integer(fields.createdAt, "timestamp"),
    cwd: text(fields.cwd, "cwd"),
    ...(parentSessionId !== undefined && { parentSessionId }),
    ...(legacyPath !== undefined && { legacyParentSessionPath: legacyPath }),
    ...(metadata && { metadata }),
  };
}

export function decodeMutation(line: string): SessionMutation {
  const { kind, ...fields } = parseObject(line);
  const seq = integer(fields.seq, "seq", 1);
  switch (kind) {
    case "entry":
      return decodeEntry(fields);
    case "record":
      return decodeRecord(fields);
    case "lane":
      return { kind, seq, lane: text(fields.lane, "lane"), leafId: link(fields.leafId, "leafId") };
    case "fact":
      return decodeFact(seq, fields);
    default:
      return refuse("has unknown mutation kind");
  }
}

function decodeEntry({ lane: givenLane, ...entry }: Fields): SessionMutation {
  const lane = optionalText(givenLane, "lane");
  text(entry.id, "id");
  oneOf(ENTRY_TYPES, entry.type, "entry type");
  link(entry.parentId, "parentId");
  integer(entry.timestamp, "timestamp");
  if (entry.type === "custom") text(entry.customType, "customType");
  // The other fields of an entry are the business of whoever reads them.
  const checked = entry as unknown as SessionEntry;
  return { kind: "entry", ...(lane !== undefined && { lane }), entry: checked };
}

function decodeRecord(record: Fields): SessionMutation {
  text(record.id, "id");
  text(record.lane, "lane");
  oneOf(RECORD_TYPES, record.type, "record type");
  integer(record.timestamp, "timestamp");
  if (record.type === "operation_started") {
    oneOf(OPERATION_KINDS, object(record.intent, "intent").kind, "operation kind");
  }
  if (record.type === "operation_finished") text(record.runId, "runId");
  if (record.type === "usage") checkUsage(object(record.usage, "usage"));
  return { kind: "record", record: record as SessionRecord };
}

/** The counts that a session's totals add up. */
function checkUsage({ input, cacheRead, cacheWrite, totalTokens, cost }: Fields): void {
  const counts = [input, cacheRead, cacheWrite, totalTokens, object(cost, "usage").total];
  if (!counts.every(Number.isFinite)) refuse("has invalid usage");
}

function decodeFact(seq: number, fields: Fields): FactMutation {
  if (fields.fact === "name") return nameFact(seq, optionalText(fields.name, "name"));
  if (fields.fact !== "label") refuse("has unknown fact type");
  const label = optionalText(fields.label, "label");
  return labelFact(seq, text(fields.targetId, "targetId"), label);
}

function parseObject(line: string): Fields {
  let value: unknown;
  try {
    value = JSON.parse(line);
  } catch (cause) {
    throw new JsonlDecodeError("syntax", "is not valid JSON", { cause });
  }
  return isRecord(value) ? value : refuse("is not a JSON object");
}

function text(value: unknown, name: string): string {
  return typeof value === "string" ? value : refuse(`has invalid ${name}`);
}

function optionalText(value: unknown, name: string): string | undefined {
  return value === undefined ? undefined : text(value, name);
}

function link(value: unknown, name: string): string | null {
  return value === null ? null : text(value, name);
}

function integer(value: unknown, name: string, least = 0): number {
  const fits = typeof value === "number" && Number.isSafeInteger(value) && value >= least;
  return fits ? value : refuse(`has invalid ${name}`);
}

function object(value: unknown, name: string): Fields {
  return isRecord(value) ? value : refuse(`has invalid ${name}`);
}

function oneOf(known: readonly string[], value: unknown, name: string): void {
  if (!known.includes(text(value, name))) refuse(`has unknown ${name} ${value}`);
}

function refuse(reason: string): never {
  throw new JsonlDecodeError("schema", reason);
}

function asResult<Value>(decode: () => Value): Result<Value, JsonlDecodeError> {
  try {
    return ok(decode());
  } catch (failure) {
    if (failure instanceof JsonlDecodeError) return err(failure);
    throw failure;
  }
}
