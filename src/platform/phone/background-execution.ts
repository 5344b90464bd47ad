import { requireOptionalNativeModule } from "expo";
import { AppRegistry, PermissionsAndroid, Platform } from "react-native";
import type { AgentExecutionModule, BackgroundExecution } from "@/platform/platform";

/** Android 13. Earlier versions show notifications without asking. */
const FIRST_API_WITH_NOTIFICATION_PERMISSION = 33;

/** The script's side of modules/agent-execution. Undefined in a build without it, as in Expo Go. */
export function phoneBackgroundExecution(): BackgroundExecution | undefined {
  const native = requireOptionalNativeModule<AgentExecutionModule>("QuillmereAgentExecution");
  if (!native) return undefined;
  let headlessTask: ((payload: unknown) => Promise<void>) | undefined;
  let hasAskedPermission = false;

  const start = async (runId: string) => {
    // Where the task cannot be launched, it runs right here, and pauses when the app does.
    await native.start(runId).catch(() => void headlessTask?.({ runId }));
    if (hasAskedPermission) return;
    hasAskedPermission = true;
    askNotificationPermission();
  };

  return {
    module: {
      start,
      acknowledge: (runId) => native.acknowledge(runId),
      update: (runId, status) => native.update(runId, status),
      finish: (runId, result) => native.finish(runId, result),
      addListener: (event, listener) => native.addListener(event, listener),
    },
    registerTask(name, task) {
      headlessTask = task;
      AppRegistry.registerHeadlessTask(name, () => task);
    },
  };
}

/**
 * Asked while the author waits for the first reply since the app was opened. Android itself stops
 * showing the dialog once it is allowed, or refused twice.
 */
function askNotificationPermission(): void {
  if (Number(Platform.Version) < FIRST_API_WITH_NOTIFICATION_PERMISSION) return;
  // Whatever the answer, the service runs; only its notification is hidden.
  PermissionsAndroid.request("android.permission.POST_NOTIFICATIONS").catch(() => {});
}
