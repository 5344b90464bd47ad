import type { HttpFetch } from "@/platform/platform";
import { fetchOf, sseText } from "../agent/wire-apis";

export interface ToolCall {
  readonly name: string;
  readonly arguments: object;
}

export interface ModelTurn {
  /** What the last tool has answered; at first, the prompt. */
  readonly lastMessage: string;
  /** Without a call, the reply ends the run. */
  answer(call?: ToolCall): void;
}

/** A model in this process, each of whose turns waits until the walk answers it. */
export class ScriptedModel {
  private waiting: ModelTurn | undefined;
  private calls = 0;

  readonly fetch: HttpFetch = (url, request) =>
    new Promise((resolve) => {
      const { messages } = JSON.parse(String(request?.body));
      this.waiting = {
        lastMessage: JSON.stringify(messages.at(-1)),
        answer: (call) => resolve(fetchOf(this.reply(call))(url, request)),
      };
    });

  takeTurn(): ModelTurn | undefined {
    const turn = this.waiting;
    this.waiting = undefined;
    return turn;
  }

  private reply(call: ToolCall | undefined): string {
    this.calls += 1;
    const called = call && { name: call.name, arguments: JSON.stringify(call.arguments) };
    const delta = called
      ? { tool_calls: [{ index: 0, id: `call_${this.calls}`, type: "function", function: called }] }
      : { content: "好。" };
    const choice = { index: 0, delta, finish_reason: call ? "tool_calls" : "stop" };
    return `${sseText([{ choices: [choice] }])}data: [DONE]\n\n`;
  }
}
