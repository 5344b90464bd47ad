/*
 * Picks the default writing context for a kind of work and measures such texts against one shared
 * limit.
 */
import { codePointCount } from "@/domain/core/text/code-points";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { DEFAULT_SCRIPT_WRITING_CONTEXT } from "./script-writing-context";
import { DEFAULT_SHORT_WRITING_CONTEXT } from "./short-writing-context";

export const BOOK_WRITING_CONTEXT_MAX_CHARACTERS = 10_000;

/**
 * Every type other than "script" gets the short-story text, so a new type would too.
 */
export function defaultBookWritingContext(workspaceType: WorkspaceType): string {
  return workspaceType === "script"
    ? DEFAULT_SCRIPT_WRITING_CONTEXT
    : DEFAULT_SHORT_WRITING_CONTEXT;
}

/** Counts code points, as the limit does. */
export function bookWritingContextCharacterCount(text: string): number {
  return codePointCount(text);
}
