import { type JsonRecord, list, num, record, str } from "@/agent/transport/http/json-values";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";

/** Folds the parts of Responses' message items into text blocks; a refusal is a text too. */
export class ResponsesText {
  constructor(private readonly state: MobileStreamState) {}

  consume(event: JsonRecord, itemKey: string): void {
    switch (event.type) {
      case "response.output_text.delta":
      case "response.refusal.delta": {
        const delta = str(event.delta);
        if (delta !== "") this.state.text(partKey(itemKey, event.content_index), delta);
        break;
      }
      case "response.output_text.done":
        this.snapshot(partKey(itemKey, event.content_index), str(event.text));
        break;
      case "response.refusal.done":
        this.snapshot(partKey(itemKey, event.content_index), str(event.refusal));
        break;
      case "response.content_part.added":
      case "response.content_part.done":
        this.takePart(partKey(itemKey, event.content_index), record(event.part));
        break;
      case "response.output_item.added":
      case "response.output_item.done":
        this.takeItem(itemKey, record(event.item));
        break;
    }
  }

  takeItem(itemKey: string, item: JsonRecord): void {
    if (item.type !== "message" || item.role !== "assistant") return;
    list(item.content).forEach((part, index) => {
      this.takePart(partKey(itemKey, index), record(part));
    });
  }

  private takePart(key: string, part: JsonRecord): void {
    if (part.type === "output_text") this.snapshot(key, str(part.text));
    else if (part.type === "refusal") this.snapshot(key, str(part.refusal));
  }

  private snapshot(key: string, text: string): void {
    const present = this.state.received(key);
    if (present.startsWith(text)) return;
    if (!text.startsWith(present)) throw new Error("Conflicting response text protocol");
    this.state.text(key, text.slice(present.length));
  }
}

function partKey(itemKey: string, contentIndex: unknown): string {
  return `${itemKey}:text:${num(contentIndex)}`;
}
