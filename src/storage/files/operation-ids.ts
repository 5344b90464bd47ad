import type { Clock, Random } from "@/platform/platform";

export type CreateOperationId = () => string;

/** Names operations, their temporaries and their staging folders, each with a new id. */
export function operationIds(clock: Clock, random: Random): CreateOperationId {
  const createToken = newTokens(clock, random);
  return () => `operation_${createToken()}`;
}

/** Gives what follows the kind in a new id: the time, then digits that no other id has. */
export function newTokens(clock: Clock, random: Random): () => string {
  // Drawn once: every save needs an id, and asking the device for randomness takes longer than all else.
  const run = Array.from(random.bytes(10), (byte) => (byte % 36).toString(36)).join("");
  let count = 0;
  return () => {
    count += 1;
    return `${clock.now().toString(36)}_${run}${count.toString(36)}`;
  };
}

/** The form in which an id or a time may end a file's name; start-up knows leftovers by it. */
export function safeSuffix(text: string): string {
  return text.replace(/[^\w-]/g, "-") || "operation";
}
