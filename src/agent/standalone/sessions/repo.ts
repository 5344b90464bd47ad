import type { Session } from "./session";
import type { ForkSelection } from "./state";
import type { SessionIdentity } from "./storage";

export interface SessionRef {
  readonly id: string;
}

export interface SessionCreateOptions {
  /** A new `uuidv7` by default. */
  readonly id?: string;
  /** For a fork, the source's id by default. */
  readonly parentSessionId?: string;
  /** Only files keep these two. */
  readonly cwd?: string;
  readonly metadata?: Readonly<Record<string, unknown>>;
}

export type SessionForkOptions = SessionCreateOptions & ForkSelection;

/** What `list` returns serves as a reference. */
export interface SessionRepo<
  Metadata extends SessionIdentity = SessionIdentity,
  Ref extends SessionRef = SessionRef,
  Options extends SessionCreateOptions = SessionCreateOptions,
> {
  create(options: Options): Promise<Session<Metadata>>;
  open(ref: Ref): Promise<Session<Metadata>>;
  list(): Promise<Metadata[]>;
  /** A session that is gone already is no failure. */
  delete(ref: Ref): Promise<void>;
  fork(source: Ref, options: Options & ForkSelection): Promise<Session<Metadata>>;
}
