// What members and draw evaluators do alike: get a model, build an agent on it, and run it.
import type { Agent } from "@/agent/loop/agent";
import type { AgentMessage } from "@/agent/loop/messages";
import { createMobileAgent } from "@/agent/loop/mobile-agent";
import type { AgentTool } from "@/agent/loop/tool";
import { createModelConnection, type ModelConnection } from "@/agent/toolkit/model-connection";
import { safeWritingAgentToolError } from "@/agent/toolkit/tool-errors";
import { assertProviderToolSchemas } from "@/agent/transport/tools/schema-portability";
import type { SubagentOutcome } from "@/domain/teams/subagent-call";
import type { SubagentCallContext } from "./call-context";
import type { ChildRun } from "./child-run";
import { type AgentLifecycleInput, runAgentLifecycle } from "./lifecycle";
import type { SubagentModel } from "./models";
import { type ChildProjectionOptions, createChildEventProjector } from "./projection";

export interface ChildEquipment {
  readonly systemPrompt: string;
  readonly tools: readonly AgentTool[];
  /** They precede the task. */
  readonly messages: readonly AgentMessage[];
}

export interface ChildAgent {
  readonly agent: Agent;
  readonly model: SubagentModel;
  readonly connection: ModelConnection;
}

export type ChildPreparation =
  | { readonly status: "ready"; readonly child: ChildAgent }
  | { readonly status: "stopped" }
  | { readonly status: "failed"; readonly reason: string };

type ChildTask = Pick<AgentLifecycleInput, "task" | "finalSummary"> &
  Pick<ChildProjectionOptions, "directToolName">;

/** A stop doesn't wait for the key store: a preparation that ends later is dropped. */
export async function prepareChildAgent(
  context: SubagentCallContext,
  run: ChildRun,
  resolvingModel: Promise<SubagentModel>,
  equip: (model: SubagentModel) => ChildEquipment,
): Promise<ChildPreparation> {
  try {
    const model = await Promise.race([resolvingModel, run.stopped]);
    if (!model || !run.accepting()) return { status: "stopped" };
    return { status: "ready", child: createChildAgent(context, run, model, equip(model)) };
  } catch (failure) {
    if (!run.accepting()) return { status: "stopped" };
    return { status: "failed", reason: safeWritingAgentToolError(failure) };
  }
}

export function runChildAgent(
  { spec, options, now }: SubagentCallContext,
  run: ChildRun,
  { agent, model: { config, runSettings }, connection }: ChildAgent,
  { task, finalSummary, directToolName }: ChildTask,
): Promise<SubagentOutcome> {
  const { platform, usage } = options;
  const { thinkingLevel } = runSettings;
  run.emit({ type: "model", modelConfigId: config.id, label: config.label, thinkingLevel });
  const project = createChildEventProjector({ ...spec, model: config }, run, {
    clock: platform.clock,
    directToolName,
  });
  return runAgentLifecycle({
    run,
    agent,
    modelConfig: config,
    retry: connection,
    task,
    project,
    usage,
    now,
    finalSummary,
  });
}

function createChildAgent(
  { spec, options }: SubagentCallContext,
  run: ChildRun,
  model: SubagentModel,
  equipment: ChildEquipment,
): ChildAgent {
  assertProviderToolSchemas(equipment.tools);
  const connection = createModelConnection({ platform: options.platform, ...model });
  const agent = createMobileAgent({
    ...equipment,
    model: connection.model,
    streamFn: connection.streamFn,
    toolExecution: "sequential",
    sessionId: `${spec.runId}:${run.identity.childId}`,
  });
  return { agent, model, connection };
}
