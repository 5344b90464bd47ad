/*
 * Collects the reasoning parts of each item and shows them in order as one growing thinking block.
 * Deltas go to `append` directly, while snapshots pass through `snapshot`, which reduces them to
 * the text still missing. `append` stores the text by part index and passes it on to the shared
 * state as far as the parts have no gap. The state can only be added to, so `show` always checks
 * that the new text continues what the state has received.
 */
import { GrowingText } from "@/agent/transport/http/growing-text";
import { type JsonRecord, list, num, record, str } from "@/agent/transport/http/json-values";
import type { MobileStreamState } from "@/agent/transport/http/stream-state";

/** An item has a summary of its reasoning, the reasoning itself, or both. */
type Source = "summary" | "content";

interface Item {
  readonly key: string;
  /**
   * The block that the state handed out, kept so that `takeItem` can set its signature.
   */
  readonly block: { thinkingSignature?: string };
  readonly parts: Map<number, GrowingText>;
  /** The one that arrived first; the other is never shown. */
  source?: Source;
  lastShownPart?: GrowingText | undefined;
}

const PART_TYPES = { summary: "summary_text", content: "reasoning_text" } as const;

/** Folds each reasoning item of Responses into one thinking block, with its parts as paragraphs. */
export class ResponsesReasoning {
  private readonly items = new Map<string, Item>();

  constructor(private readonly state: MobileStreamState) {}

  consume(event: JsonRecord, key: string): void {
    switch (event.type) {
      case "response.reasoning_summary_text.delta":
        this.append(key, "summary", num(event.summary_index), str(event.delta));
        break;
      case "response.reasoning_text.delta":
        this.append(key, "content", num(event.content_index), str(event.delta));
        break;
      case "response.reasoning_summary_text.done":
        this.snapshot(key, "summary", num(event.summary_index), str(event.text));
        break;
      case "response.reasoning_text.done":
        this.snapshot(key, "content", num(event.content_index), str(event.text));
        break;
      case "response.reasoning_summary_part.added":
      case "response.reasoning_summary_part.done":
        this.takePart(key, "summary", num(event.summary_index), record(event.part));
        break;
      case "response.content_part.added":
      case "response.content_part.done":
        this.takePart(key, "content", num(event.content_index), record(event.part));
        break;
      case "response.output_item.added":
      case "response.output_item.done":
        this.takeItem(key, record(event.item));
        break;
    }
  }

  /** The whole item is the signature: later requests send it back as it is. */
  takeItem(key: string, item: JsonRecord): void {
    if (item.type !== "reasoning") return;
    // If an item arrives whole with both kinds, the summary comes first here and is the one shown.
    for (const source of ["summary", "content"] as const) {
      list(item[source]).forEach((part, index) => {
        this.takePart(key, source, index, record(part));
      });
    }
    // `itemAt` creates the block if needed, so an item with no readable text still keeps its
    // signature. A later snapshot of the item replaces an earlier signature.
    this.itemAt(key).block.thinkingSignature = JSON.stringify(item);
  }

  /** At the end, a part that never came no longer holds back those after it. */
  showAllParts(): void {
    for (const item of this.items.values()) {
      // Parts are stored in order of arrival, so they are sorted by index. With parts 0 and 2,
      // just part 0 was shown so far, and part 2 now follows it.
      const parts = [...item.parts].sort(([a], [b]) => a - b).map(([, part]) => part);
      this.show(item, parts);
    }
  }

  private takePart(key: string, source: Source, index: number, part: JsonRecord): void {
    if (part.type === PART_TYPES[source]) this.snapshot(key, source, index, str(part.text));
  }

  private snapshot(key: string, source: Source, index: number, text: string): void {
    const item = this.itemAt(key);
    if (item.source && item.source !== source) return;
    const present = item.parts.get(index)?.read() ?? "";
    // With "ab" present, a snapshot "a" or "ab" adds nothing, "abc" appends "c", and "ax" throws.
    if (present.startsWith(text)) return;
    if (!text.startsWith(present)) throw new Error("Conflicting reasoning summary protocol");
    this.append(key, source, index, text.slice(present.length));
  }

  private append(key: string, source: Source, index: number, delta: string): void {
    const item = this.itemAt(key);
    // An empty delta returns before `source` is set, so it cannot decide which kind is shown.
    if (delta === "" || (item.source && item.source !== source)) return;
    item.source = source;
    const part = item.parts.get(index) ?? new GrowingText();
    item.parts.set(index, part);
    part.append(delta);
    // Growth of the last shown part goes straight through. Any other part means joining the text
    // anew, as it may open a paragraph or fill a gap.
    if (part === item.lastShownPart) this.state.text(key, delta, true);
    else this.show(item, partsBeforeFirstGap(item));
  }

  private show(item: Item, parts: readonly GrowingText[]): void {
    const text = parts.map((part) => part.read()).join("\n\n");
    const shown = this.state.received(item.key);
    // After "A" and a new part "B" the text is "A\n\nB", so "\n\nB" is sent. If the first part
    // then grew to "Ax", the text would no longer start with what was shown, and this throws.
    if (!text.startsWith(shown)) throw new Error("Out of order reasoning summary protocol");
    this.state.text(item.key, text.slice(shown.length), true);
    // With no part to show yet this is undefined, so the next delta takes the long way again.
    item.lastShownPart = parts.at(-1);
  }

  private itemAt(key: string): Item {
    const known = this.items.get(key);
    if (known) return known;
    // Adding an empty text makes the state create the block, or return the one it has under this
    // key, which may be of another type.
    const block = this.state.text(key, "", true);
    if (block.type !== "thinking") throw new Error("Invalid reasoning block protocol");
    const item: Item = { key, block, parts: new Map() };
    this.items.set(key, item);
    return item;
  }
}

function partsBeforeFirstGap(item: Item): GrowingText[] {
  const parts: GrowingText[] = [];
  // The length of the list is the next index wanted: parts 0, 1 and 3 give 0 and 1, and without
  // part 0 the list is empty.
  for (let part = item.parts.get(0); part; part = item.parts.get(parts.length)) parts.push(part);
  return parts;
}
