import { createWorkspaceStableId } from "@/domain/core/workspace-ids";

const FNV_OFFSET_BASIS = 2_166_136_261;
const FNV_PRIME = 16_777_619;

/** The id of what a tool call creates. The same call always gives the same id. */
export function provisionalId(prefix: string, runId: string, toolCallId: string): string {
  return createWorkspaceStableId(prefix, stableToken(`${runId}:${toolCallId}`));
}

/** 32-bit FNV-1a over the text's UTF-16 units. */
export function stableToken(text: string): string {
  let hash = FNV_OFFSET_BASIS;
  for (let at = 0; at < text.length; at++) {
    hash = Math.imul(hash ^ text.charCodeAt(at), FNV_PRIME);
  }
  return `rt_${(hash >>> 0).toString(16)}`;
}
