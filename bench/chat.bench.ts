import { type Browser, chromium, type Page } from "playwright-core";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { createEmptyConversation } from "@/domain/conversation/conversation";
import { button, manuscript, showPage } from "../tests/support/browser/author";
import { addModel, promptField, waitForRunEnd } from "../tests/support/browser/chat";
import { findChromium } from "../tests/support/browser/chromium";
import { PHONE } from "../tests/support/browser/pages";
import {
  type ModelServer,
  type StreamedReply,
  startModelServer,
} from "../tests/support/models/server";
import { generatedChapterText, generatedNovel } from "../tests/support/works/novel";
import { type Preview, withPreview } from "./preview-with-novel";
import type { Bench } from "./run";
import { typeAndDelete } from "./type-and-delete";

const CHAPTER = 2900;
const WRITTEN_AT = "2026-03-10T12:00:00.000Z";
const STREAMING_MS = 2000;

/** What a long chat and a streaming reply cost the page, with a novel of 3,000 chapters open. */
const chat: Bench = (compare) =>
  withPreview(async (preview) => {
    const browser = await chromium.launch({ executablePath: findChromium() });
    const server = await startModelServer({
      fallback: { text: "雨还在下，灯塔的光扫过窗台。\n\n".repeat(2000), chunkDelayMs: 50 },
    });
    const long = await openChat(browser, preview, server, 2000);
    const short = await openChat(browser, preview, server, 20);
    await compare({
      what: "open a chat from the history (main thread)",
      ours: ["2,000 messages", () => reopen(long)],
      beside: ["20 messages", () => reopen(short)],
      rounds: 5,
    });
    const stream = (page: Page) =>
      duringRun(page, () => mainThreadTime(page, () => page.waitForTimeout(STREAMING_MS)));
    await compare({
      what: "two seconds of a streaming reply (main thread)",
      ours: ["2,000 messages", () => stream(long)],
      beside: ["20 messages", () => stream(short)],
      rounds: 5,
    });
    const streamAfter = (turns: number) => {
      server.reply(...Array.from({ length: turns }, (_, turn) => workingTurn(turn)));
      return duringRun(short, async () => {
        await short.getByText(`第 ${turns} 轮`).last().waitFor({ timeout: 120_000 });
        await short.waitForTimeout(STREAMING_MS);
        return mainThreadTime(short, () => short.waitForTimeout(STREAMING_MS));
      });
    };
    await compare({
      what: "two seconds of a streaming reply, by what it holds (main thread)",
      ours: ["40 turns, 200 tool calls", () => streamAfter(40)],
      beside: ["one turn", () => streamAfter(1)],
      rounds: 3,
    });
    await compare({
      what: "type and delete 15 letters in the editor",
      ours: ["during a run", () => duringRun(long, () => typeInEditor(long))],
      beside: ["without one", () => typeInEditor(long)],
      rounds: 5,
    });
    await Promise.all([browser.close(), server.close()]);
  });

async function openChat(
  browser: Browser,
  preview: Preview,
  server: ModelServer,
  count: number,
): Promise<Page> {
  const documentId = `file_chapter_${CHAPTER}:body`;
  const messages = Array.from({ length: count }, (_, at) => message(at));
  const page = await preview.openNovel(await browser.newContext({ viewport: PHONE }), {
    novel: generatedNovel({ recorded: CHAPTER - 1 }),
    documentId,
    texts: { [documentId]: generatedChapterText(CHAPTER, 5000) },
    conversation: { ...createEmptyConversation(WRITTEN_AT), messages },
  });
  await addModel(page, "主力", server.baseUrl, new URL(page.url()).origin);
  return page;
}

function message(at: number): ChatMessage {
  const isPrompt = at % 2 === 0;
  return {
    id: `message_${at}`,
    role: isPrompt ? "user" : "assistant",
    content: isPrompt ? "接着写" : "雨下了一夜。".repeat(10),
    status: "complete",
    createdAt: WRITTEN_AT,
    proposalIds: [],
  };
}

function workingTurn(turn: number): StreamedReply {
  const read = (call: number) => ({
    name: "read",
    arguments: { id: `chapter_${turn * 5 + call}`, document: "card" },
  });
  return {
    thinking: "先看看前文。",
    text: `第 ${turn + 1} 轮`,
    toolCalls: [1, 2, 3, 4, 5].map(read),
  };
}

async function reopen(page: Page): Promise<number> {
  await button(page, "新建对话").click();
  await button(page, "历史对话").click();
  await button(page, "打开对话：接着写").click({ trial: true });
  return mainThreadTime(page, async () => {
    await button(page, "打开对话：接着写").click();
    await button(page, "新建对话").click({ trial: true }); // enabled once the change is saved
  });
}

async function duringRun(page: Page, measure: () => Promise<number>): Promise<number> {
  await promptField(page).fill("写长一点");
  await button(page, "发送消息").click();
  await button(page, "停止生成").waitFor();
  await page.waitForTimeout(STREAMING_MS); // the start of a run is not a batch
  const time = await measure();
  await button(page, "停止生成").click();
  await waitForRunEnd(page);
  return time;
}

async function typeInEditor(page: Page): Promise<number> {
  await showPage(page, "写作");
  await manuscript(page).click();
  const time = await page.evaluate(typeAndDelete, 15);
  await showPage(page, "聊天");
  return time;
}

/** CPU time, which other work on the machine disturbs less than the clock. */
async function mainThreadTime(page: Page, task: () => Promise<unknown>): Promise<number> {
  const debug = await page.context().newCDPSession(page);
  await debug.send("Performance.enable", { timeDomain: "threadTicks" });
  const seconds = async () => {
    const { metrics } = await debug.send("Performance.getMetrics");
    return metrics.find(({ name }) => name === "TaskDuration")?.value ?? Number.NaN;
  };
  const before = await seconds();
  await task();
  const time = ((await seconds()) - before) * 1000;
  await debug.detach();
  return time;
}

export default chat;
