import { beforeEach, expect, test, vi } from "vitest";
import { textFileAttachment } from "../../../tests/support/agent/chat-turns";
import { startAgentApp } from "../../../tests/support/apps/agent";
import { startLibraryApp } from "../../../tests/support/apps/library";
import { doneValue } from "../../../tests/support/apps/outcome";

// Every summary request logs a diagnostic.
beforeEach(() => void vi.spyOn(console, "warn").mockImplementation(() => {}));

const NOTICE = "部分历史附件未进入本轮上下文，需要时请重新添加。";

test.each(["short", "long", "library"] as const)(
  "the author of a %s hears once of an attachment that a summary takes, or a failed run",
  async (kind) => {
    const model = { contextWindow: 128_000, maxTokens: 16_000 };
    const isLibrary = kind === "library";
    const app = isLibrary
      ? (await startLibraryApp({ model })).app
      : await startAgentApp({ model, work: kind });
    const send = isLibrary ? app.state.sendLibraryPrompt : app.state.sendPrompt;
    const notices: unknown[] = [];
    const ask = async (text: string, content?: string) => {
      doneValue(await send(text, {}, content ? [textFileAttachment(text, content)] : []));
      notices.push(app.state.attachmentContextNotice);
    };

    const manuscript = "稿".repeat(90_000);
    app.server.reply("读完了。", "前一半", "摘要", "好。", "好。");
    await ask("读稿子", manuscript);
    expect(app.server.requests).toHaveLength(1); // an empty history isn't summarised
    await ask("主角是谁");
    await ask("他几岁");
    expect(notices.splice(0)).toEqual([null, NOTICE, null]);

    app.server.reply({ status: 401 }, "好。", "好。");
    await ask("读设定", "设定");
    await ask("再读一次", "设定");
    await ask("继续");
    expect(notices.splice(0)).toEqual([null, null, null]);

    app.server.reply({ status: 401 }, "好。", "好。");
    await ask("读大纲", "大纲");
    await ask("继续");
    await ask("继续");
    expect(notices).toEqual([null, NOTICE, null]);
  },
);
