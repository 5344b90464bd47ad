import type { FileSystem } from "@/agent/standalone/environment/file-system";
import { KeyedLock } from "@/agent/standalone/keyed-lock";
import { getOrThrow } from "@/agent/standalone/results/result";
import { memoizeWeakly } from "@/domain/core/memoize-weakly";

const locksOf = memoizeWeakly((_env: FileSystem) => ({
  registrations: new KeyedLock(),
  files: new KeyedLock(),
}));

/** Changes of one file run one at a time, in the order of the calls. */
export async function withFileMutationQueue<Value>(
  env: FileSystem,
  path: string,
  operation: () => Promise<Value>,
): Promise<Value> {
  const { registrations, files } = locksOf(env);
  // Finding a key takes time, so calls register in order. The result is wrapped so that the next
  // registration does not wait for the operation.
  const { result } = await registrations.withLock("all", async () => ({
    result: files.withLock(await getMutationQueueKey(env, path), operation),
  }));
  return result;
}

async function getMutationQueueKey(env: FileSystem, path: string): Promise<string> {
  const absolute = getOrThrow(await env.absolutePath(path));
  const canonical = await env.canonicalPath(absolute);
  if (canonical.ok) return canonical.value;
  const { code } = canonical.error;
  if (code === "not_found" || code === "not_supported") return absolute;
  throw canonical.error;
}
