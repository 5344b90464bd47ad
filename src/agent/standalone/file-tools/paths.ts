import type { FileSystem } from "@/agent/standalone/environment/file-system";
import { getOrThrow } from "@/agent/standalone/results/result";

/** Undoes what a path picks up in a chat: typographic spaces and the "@" of a mention. */
export function normalizeToolPath(path: string): string {
  return path.replace(/[\u00A0\u2000-\u200A\u202F\u205F\u3000]/g, " ").replace(/^@/, "");
}

export async function resolveToolPath(env: FileSystem, path: string, signal?: AbortSignal) {
  return getOrThrow(await env.absolutePath(normalizeToolPath(path), signal));
}

/** Also tries the spellings that look the same, as in the names that systems give screenshots. */
export async function resolveReadToolPath(env: FileSystem, path: string, signal?: AbortSignal) {
  const resolved = await resolveToolPath(env, path, signal);
  const decomposed = resolved.normalize("NFD");
  const candidates = new Set([
    resolved,
    resolved.replace(/ ([AP]M\.)/gi, "\u202F$1"),
    decomposed,
    resolved.replaceAll("'", "\u2019"),
    decomposed.replaceAll("'", "\u2019"),
  ]);
  for (const candidate of candidates) {
    if (getOrThrow(await env.exists(candidate, signal))) return candidate;
  }
  return resolved;
}
