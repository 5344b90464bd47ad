import { expect, test } from "vitest";
import type { DelegationServices } from "@/agent/library/delegation";
import { WRITING_AGENT_PROFILES_V1 } from "@/domain/agent/profiles";
import { type WritingAgentEvent, writingAgentEventSchema } from "@/domain/agent/run-events";
import type { AgentWorkspacePort } from "@/domain/agent/workspace-port";
import { DEFAULT_LIBRARY_AGENT_SETTINGS } from "@/domain/catalog/agent/defaults";
import type { LibraryManagementRepository } from "@/domain/catalog/library/management";
import { QuillmereError } from "@/domain/core/app-error";
import { parse } from "@/domain/core/schema";
import { defaultLibraryManagerSettings } from "@/domain/teams/manager-settings";
import type { SubagentDefinition } from "@/domain/teams/members";
import { runRequest, runtimeContext } from "../../../tests/support/agent/runtime-contexts";
import type { WritingAgentRunContext } from "./run-context";
import { type WritingAgentServiceOptions, WritingAgentServiceV1 } from "./service";

const MEMBER = { id: "editor" } as SubagentDefinition;

/** For a work without libraries. */
function libraryManagement(
  loadSettings: LibraryManagementRepository["loadSettings"],
): DelegationServices {
  const libraries: Partial<LibraryManagementRepository> = {
    loadSettings,
    loadManagerSettings: async () => defaultLibraryManagerSettings(),
  };
  return {
    resources: { loadBindings: async () => [] },
    libraries: libraries as LibraryManagementRepository,
    now: () => "",
  };
}

/** The service over a session that starts, and ends when its next event is asked for. */
function serviceWith(options: Partial<WritingAgentServiceOptions> = {}) {
  const session = { runs: [] as WritingAgentRunContext[], stops: [] as string[], closed: 0 };
  const workspacePort: Partial<AgentWorkspacePort> = {
    loadRuntimeContext: async ({ workspaceType }) => runtimeContext(workspaceType),
    capabilities: async (_, type) => ({
      toolNames: WRITING_AGENT_PROFILES_V1[type].supportedTools,
      longV2Complete: true,
      diagnostics: [],
    }),
  };
  const service = new WritingAgentServiceV1(
    {
      async *run(context, signal) {
        session.runs.push(context);
        signal.addEventListener("abort", () => session.stops.push(context.runId));
        try {
          yield { type: "run-start" } as WritingAgentEvent;
          yield { type: "run-end" } as WritingAgentEvent;
        } finally {
          session.closed += 1;
        }
      },
    },
    {
      workspacePort: workspacePort as AgentWorkspacePort,
      clock: { now: () => 0 },
      libraryManagement: libraryManagement(async () => DEFAULT_LIBRARY_AGENT_SETTINGS),
      agentTeams: { resolve: async () => ({ definitions: [], models: [], parallel: false }) },
      ...options,
    },
  );
  return { service, session };
}

async function drain(stream: AsyncIterable<WritingAgentEvent>) {
  const events: WritingAgentEvent[] = [];
  for await (const event of stream) events.push(event);
  return events;
}

test("a stop at any moment either keeps the session from starting or reaches it", async () => {
  const outcomes = new Set<string>();
  for (let ticks = 0; ticks < 40; ticks += 1) {
    const { service, session } = serviceWith({
      agentTeams: { resolve: async () => ({ definitions: [MEMBER], models: [], parallel: false }) },
    });
    const stream = service.run(runRequest("short", { agentTeamMode: "team" }));
    const first = stream.next();
    for (let tick = 0; tick < ticks; tick += 1) await Promise.resolve();
    service.stop("run_1");
    const events = [(await first).value, ...(await drain(stream))];

    outcomes.add(session.runs.length > 0 ? "forwarded" : "prevented");
    expect(session.stops).toHaveLength(session.runs.length);
    if (session.runs.length > 0) continue;
    expect(events.map((event) => parse(writingAgentEventSchema, event))).toMatchObject([
      { type: "run-start", sequence: 1 },
      { type: "run-end", sequence: 2, status: "cancelled", message: "写作运行已停止。" },
    ]);
  }
  expect(outcomes.size).toBe(2);
});

test("a second run is refused until the first has ended, also by being abandoned", async () => {
  const { service, session } = serviceWith();
  const first = service.run(runRequest("short"));
  await first.next();
  const second = runRequest("short", { runId: "run_2" });
  await expect(drain(service.run(second))).rejects.toThrow("已有一个生成任务正在运行。");

  await first.return();
  expect(session.closed).toBe(1);
  expect(await drain(service.run(second))).toHaveLength(2);
});

test("team mode needs a work and a member, and its refusal frees the service", async () => {
  const { service, session } = serviceWith({
    agentTeams: { resolve: async () => ({ definitions: [], models: [], parallel: false }) },
  });
  const team = { agentTeamMode: "team" } as const;
  await expect(drain(service.run(runRequest(undefined, team)))).rejects.toThrow("团队模式仅适用于");
  await expect(drain(service.run(runRequest("long", team)))).rejects.toThrow(
    "没有已启用且含可用成员",
  );
  await drain(service.run(runRequest()));
  expect(session.runs).toMatchObject([{ toolExecutor: null }]);
});

test("the system prompt tells of the library managers; their failure stands only in the message", async () => {
  let isDamaged = false;
  const { service, session } = serviceWith({
    libraryManagement: libraryManagement(async () => {
      if (isDamaged) throw new QuillmereError("storage", "资料库损坏。");
      return DEFAULT_LIBRARY_AGENT_SETTINGS;
    }),
  });
  await drain(service.run(runRequest("short")));
  isDamaged = true;
  await drain(service.run(runRequest("short")));

  const [delegating, alone] = session.runs;
  expect(delegating?.systemPrompt).toMatch(/\n\n本作品没有绑定可写入的.*$/);
  expect(alone?.userMessage).toMatch(/\n\n【运行诊断】\n本轮资料库管理委派不可用：资料库损坏。$/);
  expect(alone?.libraryManagement).toBeUndefined();
});
