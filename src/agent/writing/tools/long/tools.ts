/*
 * Builds the tool list of a long work by pairing each tool's contract, looked up by name, with a
 * function that turns the model's arguments into an intent. A call goes through that function to
 * `executeIntent`, with the executor and host that the list shares. The question tool takes
 * another path: its handler asks the host, and no intent is made.
 */
import type { AgentTool } from "@/agent/loop/tool";
import type { WritingAgentToolExecutor } from "@/agent/writing/gateway/tool-executor";
import {
  executableTool,
  executeIntent,
  type ToolRunContext,
  type WritingToolHost,
} from "@/agent/writing/tools/execution";
import { questionHandler } from "@/agent/writing/tools/question";
import { normalizeLoadSkill, normalizeMaterialQuery } from "@/agent/writing/tools/resources";
import type { WritingAgentToolIntent } from "@/domain/agent/tools/intents";
import type { WritingAgentToolName } from "@/domain/agent/tools/names";
import { longToolContract } from "./contracts";
import {
  type LongRun,
  longCommitIntent,
  longCreateIntent,
  longDeleteIntent,
  longEditIntent,
  longListIntent,
  longReadIntent,
} from "./intents";

/** All tools for a novel. They keep no state: the executor knows what the run has proposed. */
export function createKilnLongWritingAgentTools(
  run: ToolRunContext,
  executor: WritingAgentToolExecutor,
  host: WritingToolHost,
): AgentTool[] {
  // `toIntent` runs inside the handler and before `executeIntent`, so a refusal that it throws
  // fails the call with nothing executed. Functions that need only the arguments, such as
  // `normalizeLoadSkill`, fit as well.
  const tool = <Arguments>(
    name: WritingAgentToolName,
    toIntent: (args: Arguments, run: LongRun, toolCallId: string) => WritingAgentToolIntent,
  ) =>
    executableTool(longToolContract(name), (args: Arguments, call) =>
      executeIntent(toIntent(args, run, call.id), call, executor, host),
    );
  return [
    tool("list", longListIntent),
    tool("read", longReadIntent),
    tool("create", longCreateIntent),
    tool("edit", longEditIntent),
    tool("delete", longDeleteIntent),
    tool("propose_continuity_commit", longCommitIntent),
    executableTool(longToolContract("ask_user_question"), questionHandler(run, host)),
    tool("query_linked_material_entries", normalizeMaterialQuery),
    tool("load_skill", normalizeLoadSkill),
  ];
}
