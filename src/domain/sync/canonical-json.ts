import { isRecord } from "@/domain/core/is-record";
import { atOnce } from "@/domain/core/steps";

/**
 * The one text that a value has on every device, so that texts and their hashes can be compared:
 * members sorted by code units, those without a value left out, no white space.
 */
export function stableSyncJson(value: unknown): string {
  return atOnce(stableSyncJsonSteps(value));
}

/** The form of the JSON files that sync writes into a project. */
export function canonicalFile(content: unknown): string {
  return `${stableSyncJson(content)}\n`;
}

/** The same text, built in steps: that of a long novel's file list takes half a second. */
export function* stableSyncJsonSteps(value: unknown): Generator<void, string> {
  const isList = Array.isArray(value);
  if (!isList && !isRecord(value)) return JSON.stringify(value) ?? "null";
  const text = isList ? yield* listSteps(value) : yield* recordSteps(value);
  yield;
  return text;
}

function* listSteps(list: readonly unknown[]): Generator<void, string> {
  const elements: string[] = [];
  for (const element of list) elements.push(yield* stableSyncJsonSteps(element));
  return `[${elements.join(",")}]`;
}

function* recordSteps(record: Readonly<Record<string, unknown>>): Generator<void, string> {
  const members: string[] = [];
  for (const name of Object.keys(record).sort()) {
    const member = record[name];
    if (member === undefined) continue;
    members.push(`${JSON.stringify(name)}:${yield* stableSyncJsonSteps(member)}`);
  }
  return `{${members.join(",")}}`;
}

/** Whether both are absent, or have the same canonical text. That text is never built. */
export function syncEqual(a: unknown, b: unknown): boolean {
  return syncEqualExcept(NO_NAMES, a, b);
}

const NO_NAMES: ReadonlySet<string> = new Set();

/** Like `syncEqual`, but members with the given names don't count, at any depth. */
export function syncEqualExcept(ignored: ReadonlySet<string>, a: unknown, b: unknown): boolean {
  if (a === b) return true;
  if (a === undefined || b === undefined) return false;
  if (Array.isArray(a) && Array.isArray(b)) {
    if (a.length !== b.length) return false;
    for (let at = 0; at < a.length; at++) {
      if (!syncEqualExcept(ignored, a[at] ?? null, b[at] ?? null)) return false;
    }
    return true;
  }
  if (!isRecord(a) || !isRecord(b)) return isWrittenAsNull(a) && isWrittenAsNull(b);
  for (const name of Object.keys(a)) {
    const other = ownMember(b, name);
    if (a[name] === other || ignored.has(name)) continue;
    if (!syncEqualExcept(ignored, a[name], other)) return false;
  }
  return Object.keys(b).every(
    (name) => Object.hasOwn(a, name) || b[name] === undefined || ignored.has(name),
  );
}

/** A member of a map whose keys come from outside, never one that objects inherit. */
export function ownMember<T>(map: Readonly<Record<string, T>>, name: string): T | undefined {
  return Object.hasOwn(map, name) ? map[name] : undefined;
}

function isWrittenAsNull(value: unknown): boolean {
  return value === null || (typeof value === "number" && !Number.isFinite(value));
}
