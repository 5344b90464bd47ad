import { expect, test } from "vitest";
import type { LibraryEventPayload, LibraryRunEvent } from "@/domain/catalog/agent/events";
import { QuillmereError } from "@/domain/core/app-error";
import { modelConfig } from "../../../tests/support/models/configs";
import {
  createMutation,
  deviceWithLibrary,
  editMutation,
  typeInto,
} from "../../../tests/support/storage/libraries";
import type { LibraryAgentSession } from "./run-spec";
import { LibraryManagementService, type LibraryRunInput } from "./service";

/** A service whose agent says a word, asks for a new entry and a longer one, and ends. */
async function setUp() {
  const { libraries, storage, entry } = await deviceWithLibrary();
  const { domain, libraryId } = entry;
  const log: string[] = [];
  const payloads: LibraryEventPayload[] = [
    { type: "text-delta", delta: "好" },
    { type: "mutation", toolCallId: "a", mutation: createMutation(entry, "甲") },
    { type: "mutation", toolCallId: "b", mutation: editMutation(entry, "旧文", "旧文\n\n乙") },
    { type: "end", status: "completed" },
  ];
  const session: LibraryAgentSession = {
    async *run({ runId, profile }, signal) {
      log.push(`started ${profile.domain}`);
      signal.addEventListener("abort", () => log.push("stopped"));
      try {
        yield { type: "text-delta", delta: "别的", runId: "other", domain, libraryId };
        for (const payload of payloads) yield { ...payload, runId, domain, libraryId };
      } finally {
        log.push("closed");
      }
    },
  };
  const input: LibraryRunInput = {
    selection: entry,
    runId: "run",
    sessionId: "session",
    assistantMessageId: "reply",
    prompt: "记下来",
    history: [],
    model: modelConfig("model"),
    runSettings: { approvalMode: "auto", thinkingLevel: "off", temperature: 1 },
  };
  const service = new LibraryManagementService(libraries, session, storage.files.now);
  const stored = () => libraries.loadProposals(entry, "session");
  return { service, input, log, stored, type: (text: string) => typeInto(storage, entry, text) };
}

async function collect(run: AsyncIterable<LibraryRunEvent>) {
  const events: LibraryRunEvent[] = [];
  for await (const event of run) events.push(event);
  return events;
}

test("each change becomes a proposal, or a warning after which the run goes on", async () => {
  const { service, input, type } = await setUp();
  const failures = [new QuillmereError("storage", "未保存")];
  async function beforeMutation(): Promise<void> {
    const failure = failures.shift();
    if (failure) await type("我的");
    if (failure) throw failure;
  }
  expect(await collect(service.run({ ...input, beforeMutation }))).toMatchObject([
    { type: "text-delta", delta: "好" },
    { type: "warning", message: "未保存", runId: "run" },
    { type: "proposal", proposal: { status: "accepted", mutation: { text: "我的\n\n乙" } } },
    { type: "end" },
  ]);
});

test("one run at a time; a reader who leaves closes the session and frees the service", async () => {
  const { service, input, log } = await setUp();
  const first = service.run(input);
  await first.next();
  await expect(service.run(input).next()).rejects.toThrow("已有一个资料库任务正在运行。");
  await expect(service.run(input).next()).rejects.toThrow("已有一个资料库任务正在运行。");
  await first.return(undefined);
  expect(log).toEqual(["started material", "closed"]);
  expect(await collect(service.run(input))).toHaveLength(4);
});

test("a stop before the session ends the run at once; a later one drops its changes", async () => {
  const { service, input, log, stored } = await setUp();
  const early = collect(service.run(input));
  service.stop("run");
  expect(await early).toMatchObject([{ type: "end", status: "cancelled" }]);
  expect(log).toEqual([]);

  const late = service.run(input);
  await late.next();
  service.stop("run");
  expect(await collect(late)).toMatchObject([{ type: "end" }]);
  expect(log).toContain("stopped");
  expect(await stored()).toEqual([]);
});
