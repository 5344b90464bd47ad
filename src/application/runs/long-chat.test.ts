/*
 * Sends 200 prompts through one chat and checks in the server's answer function what each request
 * carries. The function sorts requests into summaries, one refused prompt and ordinary prompts,
 * and records sizes and missing facts for the last kind. The checks at the end rely on these
 * records.
 */
import { beforeEach, expect, test, vi } from "vitest";
import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import { ESTIMATED_IMAGE_TOKENS, estimateTextTokens } from "@/domain/conversation/token-estimate";
import { resolveContextBudget } from "@/domain/models/context-budget";
import { memoryImage } from "@/platform/memory/pickers";
import type { Platform } from "@/platform/platform";
import { textFileAttachment } from "../../../tests/support/agent/chat-turns";
import { startAgentApp } from "../../../tests/support/apps/agent";
import { startLibraryApp } from "../../../tests/support/apps/library";
import { doneValue } from "../../../tests/support/apps/outcome";
import type { RecordedRequest } from "../../../tests/support/models/server";
import { required } from "../../../tests/support/required";

// Every summary request logs a diagnostic.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));

/**
 * The replies come to about 300,000 characters, far more than this window holds, so older turns
 * have to be summarised.
 */
const model = { contextWindow: 64_000, maxTokens: 8000 };
const device = (platform: Platform): Platform => ({
  ...platform,
  pickers: { ...platform.pickers, pickImages: async () => [memoryImage("街景", 40, 30)] },
});

const FIRST = "主角不能死";
/**
 * Told in prompt 100, whose request is refused. The fact must survive although that prompt never
 * got an answer.
 */
const FAILED = "反派叫沈砚";

test.each(["work", "library"])(
  "a %s's chat of 200 prompts, with pictures and files, stays in its budget and forgets nothing",
  async (kind) => {
    const isWork = kind === "work";
    const options = { model, device };
    const app = isWork ? await startAgentApp(options) : (await startLibraryApp(options)).app;
    const send = isWork ? app.state.sendPrompt : app.state.sendLibraryPrompt;
    const picture = required((await app.state.pickPromptAttachments("image"))[0]);
    const attachments = new Map<number, PromptAttachment>([
      [0, picture],
      [60, textFileAttachment("设定", "a".repeat(9000))],
      [130, picture],
    ]);

    const sizes: number[] = [];
    const forgotten: number[] = [];
    let prompts = 0;
    // Called for each request and reads the current value of prompts, so a request is judged by
    // the prompt that caused it.
    const answer = ({ body }: RecordedRequest) => {
      const text = JSON.stringify(body);
      const known = [FIRST, FAILED].filter((fact) => text.includes(fact));
      // The summary repeats only the facts found in its own request, so a fact that is lost once
      // stays lost.
      if (text.includes("上下文整理员")) return `用户要求：${known.join("，")}。`;
      if (prompts === 100) return { status: 401 };
      // Up to prompt 99 only the first fact has been told; after prompt 100 both must be present.
      if (known.length < (prompts < 100 ? 1 : 2)) forgotten.push(prompts);
      const pictures = text.split('"image_url":').length - 1;
      sizes.push(estimateTextTokens(text) + pictures * ESTIMATED_IMAGE_TOKENS);
      return { text: "雨".repeat(1500), chunkSize: 1500 };
    };
    // The 200 prompts take one answer each, which leaves 100 for summaries.
    app.server.reply(...Array(300).fill(answer));
    for (; prompts < 200; prompts++) {
      const text = { 0: FIRST, 100: FAILED }[prompts] ?? `第 ${prompts} 问`;
      const attachment = attachments.get(prompts);
      doneValue(await send(text, {}, attachment ? [attachment] : []));
    }

    expect(forgotten).toEqual([]);
    // All prompts but the refused one.
    expect(sizes).toHaveLength(199);
    const { working } = resolveContextBudget(model, app.state.preferences.contextCompaction);
    expect(Math.max(...sizes)).toBeLessThan(working);
  },
  60_000,
);
