import type { AgentMessage } from "./messages";

export type QueueMode = "all" | "one-at-a-time";

/** Messages that wait for the loop's next poll; the mode says how many a poll takes. */
export class PendingMessageQueue {
  private messages: AgentMessage[] = [];

  constructor(public mode: QueueMode) {}

  enqueue(message: AgentMessage): void {
    this.messages.push(message);
  }

  hasItems(): boolean {
    return this.messages.length > 0;
  }

  peek(): AgentMessage[] {
    return this.mode === "all" ? [...this.messages] : this.messages.slice(0, 1);
  }

  drain(): AgentMessage[] {
    return this.messages.splice(0, this.peek().length);
  }

  clear(): void {
    this.messages = [];
  }
}
