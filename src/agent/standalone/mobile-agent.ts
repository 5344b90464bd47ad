import type { Agent } from "@/agent/loop/agent";
import {
  createMobileAgent as createAgentWithTools,
  type MobileAgentOptions,
} from "@/agent/loop/mobile-agent";
import type { AgentTool } from "@/agent/loop/tool";
import {
  createMobileExecutionEnv,
  type MobileExecutionEnv,
  type MobileExecutionEnvOptions,
} from "./environment/execution-env";
import { createMobileFileTools } from "./file-tools/bindings";

export interface StandaloneAgentOptions
  extends Omit<MobileAgentOptions, "tools">,
    Pick<MobileExecutionEnvOptions, "cwd" | "store"> {
  /** Replaces the file tools; the options below are then not read. */
  readonly tools?: readonly AgentTool[];
  readonly includeFileTools?: boolean;
  /** By default a new one in memory, made from `cwd` and `store`. */
  readonly env?: MobileExecutionEnv;
  /** Kept out of the file tools' error texts. */
  readonly secrets?: readonly string[];
}

const FILE_TOOL_NAMES = ["read", "write", "edit"];

/** The loop's `createMobileAgent`, with the file tools as the default. */
export function createMobileAgent(options: StandaloneAgentOptions): Agent {
  const { tools, includeFileTools = true, env, cwd, store, secrets, ...settings } = options;
  const defaultTools = () =>
    includeFileTools
      ? createMobileFileTools(env ?? createMobileExecutionEnv({ cwd, store }), secrets)
      : [];
  return createAgentWithTools({ ...settings, tools: tools ?? defaultTools() });
}

export function isMobileDefaultToolName(name: string): boolean {
  return FILE_TOOL_NAMES.includes(name);
}
