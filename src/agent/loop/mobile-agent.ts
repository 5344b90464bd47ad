import { Agent, type AgentOptions } from "./agent";
import type { InitialAgentState } from "./state";
import type { AgentTool } from "./tool";

export interface MobileAgentOptions
  extends Omit<AgentOptions, "initialState">,
    Pick<InitialAgentState, "systemPrompt" | "model" | "messages"> {
  /** There is no default, so that the app's bundle carries no file tools and no environment. */
  readonly tools: readonly AgentTool[];
}

const FILE_TOOL_NAMES = ["read", "write", "edit"];

/** Its thinking level is "off": the stream function applies the run's own settings. */
export function createMobileAgent(options: MobileAgentOptions): Agent {
  const { systemPrompt, model, tools, messages, ...settings } = options;
  return new Agent({ ...settings, initialState: { systemPrompt, model, tools, messages } });
}

export function isMobileDefaultToolName(name: string): boolean {
  return FILE_TOOL_NAMES.includes(name);
}
