import { requireOptionalNativeModule } from "expo";
import { AppRegistry } from "react-native";
import type { AgentExecutionModule, BackgroundExecution } from "@/platform/platform";

/** Nothing in a build without the native module. */
export function phoneBackgroundExecution(): BackgroundExecution | undefined {
  const module = requireOptionalNativeModule<AgentExecutionModule>("QuillmereAgentExecution");
  if (!module) return undefined;
  return {
    module,
    registerTask: (name, task) => AppRegistry.registerHeadlessTask(name, () => task),
  };
}
