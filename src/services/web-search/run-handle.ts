import { withWebSearchPrompt } from "@/agent/web-search/prompt";
import type { WebSearchSession } from "@/agent/web-search/session";
import { withWebSearchTool } from "@/agent/web-search/tools";
import type { RunWebSearchHandle } from "@/agent/writing/session/services";
import { subagentsNeedWebSearch } from "@/domain/teams/member-web-search";
import type { SubagentDefinition } from "@/domain/teams/members";
import {
  createWebSearchSession,
  type WebSearchEnvironment,
  type WebSearchRuntime,
} from "./session";

export interface RunWebSearchOptions {
  resolver(): Promise<WebSearchRuntime | undefined>;
  /** The run's own switch. A member of its team may search without it. */
  readonly mainEnabled: boolean;
  readonly members?: readonly SubagentDefinition[] | undefined;
  /** Whose addresses may be opened. */
  readonly authorTexts?: readonly string[];
  /** The run's. It ends all calls. */
  readonly signal: AbortSignal;
}

/** Never fails: without usable settings the run goes without web tools. */
export async function openRunWebSearch(
  { resolver, mainEnabled, members, authorTexts, signal }: RunWebSearchOptions,
  environment: WebSearchEnvironment,
): Promise<RunWebSearchHandle> {
  const isWanted = mainEnabled || subagentsNeedWebSearch(members);
  const runtime = isWanted ? await resolver().catch(() => undefined) : undefined;
  if (!runtime) return handleOf(undefined, undefined);
  const session = createWebSearchSession(runtime, environment, signal, authorTexts);
  return handleOf(session, mainEnabled ? session : undefined);
}

function handleOf(
  session: WebSearchSession | undefined,
  mainSession: WebSearchSession | undefined,
): RunWebSearchHandle {
  return {
    session,
    mainSession,
    withWebSearchTool: (tools) => withWebSearchTool(tools, mainSession),
    withWebSearchPrompt,
  };
}
