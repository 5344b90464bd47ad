/*
 * Holds a session's state in memory: a change becomes a mutation that is applied at once, and a
 * fork is a new state fed with mutations drawn from the old one.
 */
import type { SessionMutation } from "./entries";
import { type ForkSelection, SessionState } from "./state";
import { type Change, copy, type SessionIdentity, SessionStorage } from "./storage";

export class InMemorySessionStorage extends SessionStorage {
  constructor(metadata: SessionIdentity) {
    super(copy(metadata), new SessionState());
  }

  fork(metadata: SessionIdentity, selection?: ForkSelection): InMemorySessionStorage {
    const fork = new InMemorySessionStorage(metadata);
    for (const mutation of this.state.createForkMutations(selection)) {
      fork.state.applyMutation(mutation);
    }
    return fork;
  }

  protected async commit<Mutation extends SessionMutation>(change: Change<Mutation>) {
    // No await may come between reading `nextSequence` and applying, or another commit could take
    // the same number.
    const mutation = change(this.state, this.state.nextSequence);
    this.state.applyMutation(mutation);
    return mutation;
  }
}
