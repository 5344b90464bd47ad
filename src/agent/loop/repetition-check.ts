import { failureTexts } from "@/agent/transport/http/failure-texts";
import type { AssistantMessage, ToolResultMessage } from "@/agent/transport/messages/message";
import { toolCallsOf } from "./messages";

const MOST_IN_A_ROW = 5;

/**
 * Ends a run whose model sends one and the same call again and again, as a weak one does when it is
 * refused. A refusal need not be an error, but a call that changes something has other details each
 * time.
 */
export class RepetitionCheck {
  private last = "";
  private count = 0;

  /** Throws when too many replies in a row have made the same calls and got the same results. */
  observe(reply: AssistantMessage, results: readonly ToolResultMessage[]): void {
    const calls = toolCallsOf(reply).map(({ name, arguments: given }) => [name, given]);
    const answers = results.map(({ content, details }) => [content, details]);
    const turn = calls.length > 0 ? JSON.stringify([calls, answers]) : "";
    this.count = turn !== "" && turn === this.last ? this.count + 1 : 1;
    this.last = turn;
    if (this.count >= MOST_IN_A_ROW) throw new Error(failureTexts.sameCalls);
  }
}
