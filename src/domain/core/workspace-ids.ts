import * as v from "valibot";

/** What the prefix of an id names. Ids made elsewhere may carry others.
 * @public as a list for readers
 */
export const WORKSPACE_ID_PREFIXES = [
  "book", // a short story
  "script",
  "longbook",
  "doc", // a document of a short story or script
  "stage", // a plot stage of a short story or script
  "section", // a draft section of a short story or script
  "file", // a file of a novel
  "world", // a worldbuilding category
  "worlditem",
  "chartype", // a character type made by the author
  "character",
  "volume",
  "arc",
  "storyplot",
  "chapter", // a chapter card
  "event",
  "connection", // between two story events
  "placement", // where a story event is told
  "foreshadow", // a foreshadowing thread
  "beat", // a foreshadowing beat
  "commit", // of the continuity ledger
  "batch", // of operations
  "proposal",
  "question",
  "option", // of a question
  "operation", // one of a batch
] as const;

/** The form of the ids that this app makes, for works and libraries alike. */
export const CANONICAL_ID = /^[a-z][a-z0-9]*_[a-z0-9][a-z0-9_-]{0,126}$/;
const TOKEN = /^[a-z0-9][a-z0-9_-]{0,126}$/;
/** The form of ids made elsewhere, such as those of other editions. */
export const EXTENDED_ID = /^[a-z][a-z0-9-]*_[A-Za-z0-9](?:[A-Za-z0-9._:-]*[A-Za-z0-9])?$/;
export const ID_MAX_LENGTH = 160;
const SEED_MAX_LENGTH = 96;

export function isWorkspaceStableId(id: string): boolean {
  return CANONICAL_ID.test(id) || (id.length <= ID_MAX_LENGTH && EXTENDED_ID.test(id));
}

export function workspaceIdHasPrefix(id: string, prefix: string): boolean {
  return id.startsWith(`${prefix}_`) && isWorkspaceStableId(id);
}

export function assertWorkspaceStableId(id: string, prefix?: string): string {
  const valid = prefix === undefined ? isWorkspaceStableId(id) : workspaceIdHasPrefix(id, prefix);
  if (!valid) {
    const kind = prefix === undefined ? "workspace id" : `${prefix}_ id`;
    throw new Error(`Invalid ${kind}: ${JSON.stringify(id)}`);
  }
  return id;
}

/** Joins a prefix and a token that the caller knows to be unique. */
export function createWorkspaceStableId(prefix: string, token: string): string {
  if (!TOKEN.test(token)) throw new Error(`Invalid workspace id token: ${JSON.stringify(token)}`);
  return assertWorkspaceStableId(`${prefix}_${token}`, prefix);
}

export interface IdFactory {
  next(prefix: string): string;
}

/** Gives the same ids for the same seed, so that building a template is reproducible. */
export function createDeterministicWorkspaceIdFactory(seed: string): IdFactory {
  if (!TOKEN.test(seed) || seed.length > SEED_MAX_LENGTH) {
    throw new Error(`Invalid deterministic id seed: ${JSON.stringify(seed)}`);
  }
  return countingIdFactory(seed, createWorkspaceStableId);
}

export function countingIdFactory(
  seed: string,
  createId: (prefix: string, token: string) => string,
): IdFactory {
  let count = 0;
  return {
    next(prefix) {
      count += 1;
      return createId(prefix, `${seed}_${count.toString(36)}`);
    },
  };
}

export const workspaceStableIdSchema = v.pipe(
  v.string(),
  v.maxLength(ID_MAX_LENGTH),
  v.check(isWorkspaceStableId, "Expected a stable workspace id."),
);

export function prefixedWorkspaceIdSchema(prefix: string) {
  return v.pipe(
    workspaceStableIdSchema,
    v.check((id) => id.startsWith(`${prefix}_`), `Expected an id with the ${prefix}_ prefix.`),
  );
}
