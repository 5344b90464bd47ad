// What a provider keeps for a session, such as a connection, is released through this list.

export type SessionResourceCleanup = (sessionId?: string) => void;

const cleanups = new Set<SessionResourceCleanup>();

/** The result unregisters the callback; a clean-up does not. */
export function registerSessionResourceCleanup(cleanup: SessionResourceCleanup): () => void {
  cleanups.add(cleanup);
  return () => void cleanups.delete(cleanup);
}

/** Calls all callbacks, also when some fail. */
export function cleanupSessionResources(sessionId?: string): void {
  const failures: unknown[] = [];
  for (const cleanup of cleanups) {
    try {
      cleanup(sessionId);
    } catch (failure) {
      failures.push(failure);
    }
  }
  if (failures.length === 0) return;
  throw new AggregateError(failures, "Failed to cleanup session resources");
}
