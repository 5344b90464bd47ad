// Which files the summarised work read and changed, by the paths that the tool calls gave.
import { type AgentMessage, toolCallsOf } from "@/agent/loop/messages";
import type { FileLists } from "@/agent/standalone/sessions/entries";
import { list } from "@/agent/transport/http/json-values";

export interface FileOperations {
  readonly read: Set<string>;
  readonly written: Set<string>;
  readonly edited: Set<string>;
}

export function createFileOps(): FileOperations {
  return { read: new Set(), written: new Set(), edited: new Set() };
}

export function extractFileOpsFromMessage(message: AgentMessage, fileOps: FileOperations): void {
  // Stored messages are not checked against their types.
  if (message.role !== "assistant" || !Array.isArray(message.content)) return;
  for (const call of toolCallsOf(message)) {
    const path = call.arguments?.path;
    if (typeof path !== "string" || path === "") continue;
    if (call.name === "read") fileOps.read.add(path);
    if (call.name === "write") fileOps.written.add(path);
    if (call.name === "edit") fileOps.edited.add(path);
  }
}

/** Carries over the lists that an earlier summary's entry holds. */
export function addFileLists(details: Partial<FileLists> | undefined, fileOps: FileOperations) {
  for (const path of list(details?.readFiles)) fileOps.read.add(String(path));
  for (const path of list(details?.modifiedFiles)) fileOps.edited.add(String(path));
}

export function computeFileLists({ read, written, edited }: FileOperations): FileLists {
  const modified = new Set([...edited, ...written]);
  return {
    readFiles: [...read].filter((path) => !modified.has(path)).sort(),
    modifiedFiles: [...modified].sort(),
  };
}

/** The text that is appended to a summary. */
export function formatFileOperations(
  readFiles: readonly string[],
  modifiedFiles: readonly string[],
): string {
  return fileBlock("read-files", readFiles) + fileBlock("modified-files", modifiedFiles);
}

function fileBlock(tag: string, paths: readonly string[]): string {
  return paths.length === 0 ? "" : `\n\n<${tag}>\n${paths.join("\n")}\n</${tag}>`;
}
