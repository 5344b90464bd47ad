import type { ApiKeySource } from "@/agent/writing/session/services";
import { QuillmereError } from "@/domain/core/app-error";
import { LibraryRun } from "./run";
import type { LibraryAgentSession } from "./run-spec";
import type { LibraryAgentSessionOptions } from "./session-options";

export function createKilnLibraryAgentSession(
  secrets: ApiKeySource,
  options: LibraryAgentSessionOptions,
): LibraryAgentSession {
  let active: LibraryRun | undefined;
  return {
    async *run(spec) {
      if (active) throw new QuillmereError("busy", "已有一个资料库任务正在运行。");
      active = new LibraryRun(spec, { ...options, secrets });
      try {
        yield* active.events();
      } finally {
        active = undefined;
      }
    },
    stop(runId) {
      if (active?.spec.runId === runId) active.stop();
    },
  };
}
