import { controllerFollowing } from "@/agent/transport/http/abort";
import type { ApiKeySource } from "@/agent/writing/session/services";
import { QuillmereError } from "@/domain/core/app-error";
import { LibraryRun } from "./run";
import type { LibraryAgentSession } from "./run-spec";
import type { LibraryAgentSessionOptions } from "./session-options";

export function createKilnLibraryAgentSession(
  secrets: ApiKeySource,
  options: LibraryAgentSessionOptions,
): LibraryAgentSession {
  let isRunning = false;
  return {
    async *run(spec, stop) {
      if (isRunning) throw new QuillmereError("busy", "已有一个资料库任务正在运行。");
      isRunning = true;
      const controller = controllerFollowing(stop);
      try {
        yield* new LibraryRun(spec, { ...options, secrets }, controller.signal).events();
      } finally {
        controller.abort();
        isRunning = false;
      }
    },
  };
}
