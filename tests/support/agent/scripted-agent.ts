import { createDefaultAppService } from "@/application/compose";
import type { QuillmereService } from "@/application/service";
import { type AppStore, createAppStore } from "@/application/store";
import type { WritingAgentEvent } from "@/domain/agent/run-events";
import type { WritingAgentRunRequest } from "@/domain/agent/run-request";
import type { Platform } from "@/platform/platform";
import { appStorageOn } from "../storage/workspace";

type Without<Event, Key extends PropertyKey> = Event extends unknown ? Omit<Event, Key> : never;

/** An event without the fields that all events of a run have. */
export type EventBody = Without<WritingAgentEvent, keyof RunFields> & Partial<RunFields>;
type RunFields = Pick<
  WritingAgentEvent,
  "runId" | "projectId" | "workspaceType" | "sequence" | "occurredAt"
>;

/** Makes the events of one run, numbered from 1. */
export function eventsOf({
  runId,
  workspace,
}: Pick<WritingAgentRunRequest, "runId" | "workspace">): (body: EventBody) => WritingAgentEvent {
  const { projectId = null, workspaceType = null } = workspace ?? {};
  let sequence = 0;
  return (body) => {
    sequence += 1;
    const occurredAt = new Date(sequence * 1000).toISOString();
    return { runId, projectId, workspaceType, sequence, occurredAt, ...body };
  };
}

/** The real store, with some of its services replaced. */
export function composeWith(
  replace: (real: QuillmereService) => Partial<QuillmereService>,
): (platform: Platform) => AppStore {
  return (platform) => {
    const storage = appStorageOn(platform);
    const real = createDefaultAppService(platform, storage);
    return createAppStore({
      service: { ...real, ...replace(real) },
      clipboard: platform.clipboard,
      markStartup: () => {},
      createId: platform.random.uuid,
      now: storage.files.now,
    });
  };
}

/** An agent whose every run yields these events. */
export function scriptedAgent(
  script: () => Iterable<EventBody> | AsyncIterable<EventBody>,
): QuillmereService["agent"] {
  return {
    async *run(request) {
      const event = eventsOf(request);
      for await (const body of script()) yield event(body);
    },
    stop() {},
  };
}
