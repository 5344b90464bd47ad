import type { Clock, Random } from "@/platform/platform";

export type CreateOperationId = () => string;

/** Names operations, their temporaries and their staging folders, each with a new id. */
export function operationIds(clock: Clock, random: Random): CreateOperationId {
  const createToken = newTokens(clock, random);
  return () => `operation_${createToken()}`;
}

/** Creates the unique part of ids: the time, followed by unique digits. */
export function newTokens(clock: Clock, random: Random): () => string {
  // Drawn once: every save needs an id, and the device's random source is slow.
  const run = Array.from(random.bytes(10), (byte) => (byte % 36).toString(36)).join("");
  let count = 0;
  return () => {
    count += 1;
    return `${clock.now().toString(36)}_${run}${count.toString(36)}`;
  };
}

/** Makes an id or a time safe as a file name suffix; the start-up cleanup matches this form. */
export function safeSuffix(text: string): string {
  return text.replace(/[^\w-]/g, "-") || "operation";
}
