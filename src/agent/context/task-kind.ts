import type { BookStage } from "@/domain/agent/profiles";
import type { WritingAgentRuntimeContext } from "@/domain/agent/runtime-context";
import type { WorkspaceType } from "@/domain/core/workspace-records";

/** What a conversation is about, which decides what its summary has to keep. */
export type ContextTaskKind =
  | "long"
  | "script"
  | "short-plot"
  | "short-character"
  | "short-draft"
  | "library-skill"
  | "library-material"
  | "subagent-authoring"
  | "general";

export type TaskContext =
  | { readonly kind: "book"; readonly workspaceType: WorkspaceType; readonly stage?: BookStage }
  | { readonly kind: "library"; readonly domain: "skill" | "material" }
  | { readonly kind: "subagent-authoring" }
  | { readonly kind: "unbound" };

export function resolveContextTaskKind(context: TaskContext): ContextTaskKind {
  switch (context.kind) {
    case "book":
      return context.workspaceType === "short"
        ? `short-${context.stage ?? "draft"}`
        : context.workspaceType;
    case "library":
      return `library-${context.domain}`;
    case "subagent-authoring":
      return "subagent-authoring";
    case "unbound":
      return "general";
  }
}

export function contextTaskKindForWritingSpec(spec: {
  readonly workspaceType: WorkspaceType | null;
  readonly runtimeContext: Pick<WritingAgentRuntimeContext, "directory"> | null;
}): ContextTaskKind {
  const { workspaceType, runtimeContext } = spec;
  if (!workspaceType) return resolveContextTaskKind({ kind: "unbound" });
  const directory = runtimeContext?.directory;
  const stage = directory?.kind === "book" && { stage: directory.stage };
  return resolveContextTaskKind({ kind: "book", workspaceType, ...stage });
}
