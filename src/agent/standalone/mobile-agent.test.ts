import { expect, test } from "vitest";
import { fauxAssistantMessage } from "@/agent/standalone/scripted/replies";
import { contentText } from "@/agent/transport/messages/system-messages";
import { webRandom } from "@/platform/web-random";
import { callsReply, testTool, transcriptOf } from "../../../tests/support/agent/agent-loop";
import { scriptedModels, sessionOnFile } from "../../../tests/support/agent/standalone";
import { compact } from "./compaction/compact";
import { prepareCompaction, shouldCompact } from "./compaction/preparation";
import { estimateContextTokens } from "./compaction/tokens";
import { createMobileExecutionEnv } from "./environment/execution-env";
import { convertToLlm } from "./messages";
import { createMobileAgent, type StandaloneAgentOptions } from "./mobile-agent";
import { getOrThrow } from "./results/result";
import { buildSessionContext } from "./sessions/context";
import type { Session } from "./sessions/session";

const branch = (session: Session) => session.findEntriesOnBranch({ order: "oldestFirst" });
const contextOf = async (session: Session) => buildSessionContext(await branch(session)).messages;

test("an agent works on files, and is stored, forked, compacted and reopened", async () => {
  const { faux, models, model } = scriptedModels();
  const { repo, session, ref, restart } = await sessionOnFile();
  const env = createMobileExecutionEnv();
  await env.writeFile("大纲.md", "雨夜。".repeat(2000));
  const agentOn = async (stored: Session) => {
    const messages = await contextOf(stored);
    const streamFn = models.streamSimple;
    const settings = { model, streamFn, convertToLlm, systemPrompt: "写作" };
    const agent = createMobileAgent({ ...settings, env, messages });
    agent.subscribe(async (event) => {
      if (event.type === "message_end") await stored.appendMessage(event.message);
    });
    return agent;
  };

  faux.setResponses([
    callsReply([{ name: "read", arguments: { path: "大纲.md" } }]),
    callsReply([{ name: "write", arguments: { path: "章/一.md", content: "他来了。\n" } }]),
    callsReply([{ name: "edit", arguments: { path: "章/一.md", oldText: "他", newText: "她" } }]),
    fauxAssistantMessage("写好了"),
    fauxAssistantMessage("四个字"),
  ]);
  const agent = await agentOn(session);
  await agent.prompt("写第一章");
  await agent.prompt("有多长？");
  expect(getOrThrow(await env.readTextFile("章/一.md"))).toBe("她来了。\n");
  expect(transcriptOf(agent).filter((line) => line.startsWith("toolResult"))).toEqual([
    `toolResult: ${"雨夜。".repeat(2000)}`,
    "toolResult: Successfully wrote 13 bytes to 章/一.md",
    "toolResult: Successfully replaced 1 block(s) in 章/一.md.",
  ]);

  const fork = await repo.fork(ref, { cwd: ref.cwd });
  const settings = { enabled: true, reserveTokens: 500, keepRecentTokens: 2 };
  const isFull = async (stored: Session) =>
    shouldCompact(estimateContextTokens(await contextOf(stored)).tokens, 2000, settings);
  expect(await isFull(fork)).toBe(true);
  const preparation = getOrThrow(prepareCompaction(await branch(fork), settings));
  faux.setResponses([fauxAssistantMessage("## Goal\n第一章")]);
  const { usage: _usage, ...compaction } = getOrThrow(
    await compact(preparation ?? expect.unreachable(), models, model, webRandom),
  );
  await fork.appendEntry({ type: "compaction", id: "compaction", ...compaction }, "main");
  expect(await isFull(fork)).toBe(false);

  const restarted = restart();
  const listed = (await restarted.list()).find(({ parentSessionId }) => parentSessionId === "one");
  const reopened = await restarted.open(listed ?? expect.unreachable());
  let sent: string[] = [];
  faux.setResponses([
    ({ messages }) => {
      sent = messages.map(({ content }) => contentText(content));
      return fauxAssistantMessage("好");
    },
  ]);
  await (await agentOn(reopened)).prompt("继续");
  const summary = expect.stringContaining(
    "<summary>\n## Goal\n第一章\n\n<read-files>\n大纲.md\n</read-files>\n\n<modified-files>\n章/一.md\n</modified-files>\n</summary>",
  );
  expect(sent).toEqual(["写作", summary, "有多长？", "四个字", "继续"]);
  expect(await contextOf(await restarted.open(ref))).toEqual(agent.state.messages.slice(1));
});

test.each<[StandaloneAgentOptions, string]>([
  [{}, "read write edit"],
  [{ includeFileTools: false }, ""],
  [{ tools: [testTool("own")] }, "own"],
])("the file tools are only a default: %j", (options, names) => {
  const { state } = createMobileAgent({
    streamFn: scriptedModels().faux.provider.api.stream,
    ...options,
  });
  expect(state.tools.map(({ name }) => name).join(" ")).toBe(names);
});
