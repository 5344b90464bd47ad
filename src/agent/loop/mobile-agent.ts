import { Agent, type AgentOptions } from "./agent";
import type { InitialAgentState } from "./state";
import type { AgentTool } from "./tool";

export interface MobileAgentOptions
  extends Omit<AgentOptions, "initialState">,
    Pick<InitialAgentState, "systemPrompt" | "model" | "messages"> {
  /** No default, which keeps the file tools out of the app's bundle; `agent/standalone` has one. */
  readonly tools: readonly AgentTool[];
}

/** Its thinking level is "off": the stream function applies the run's own settings. */
export function createMobileAgent(options: MobileAgentOptions): Agent {
  const { systemPrompt, model, tools, messages, ...settings } = options;
  return new Agent({ ...settings, initialState: { systemPrompt, model, tools, messages } });
}
