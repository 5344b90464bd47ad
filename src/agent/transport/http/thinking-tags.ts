import { GrowingText } from "./growing-text";

const OPENING = "<think>";
const CLOSING = "</think>";

type Phase = "start" | "thinking" | "gap" | "text";

interface Pieces {
  readonly thinking: string;
  readonly text: string;
}

/** Some servers leave a model's thinking at the start of its text, between tags. This parts them. */
export class ThinkingTags {
  /** All that has arrived, tags included. */
  readonly received = new GrowingText();
  private phase: Phase = "start";
  /** What may still turn out to be a part of a tag. */
  private held = "";

  push(delta: string): Pieces {
    this.received.append(delta);
    if (this.isIn("text")) return { thinking: "", text: delta };
    this.held += delta;
    if (this.isIn("start")) this.findOpening();
    const thinking = this.isIn("thinking") ? this.takeThinking() : "";
    if (this.isIn("gap")) this.skipBlanks();
    return { thinking, text: this.isIn("text") ? this.takeHeld() : "" };
  }

  /** The rest of a text that has ended. */
  end(): Pieces {
    const rest = this.takeHeld();
    return this.isIn("thinking") ? { thinking: rest, text: "" } : { thinking: "", text: rest };
  }

  private isIn(phase: Phase): boolean {
    return this.phase === phase;
  }

  private findOpening(): void {
    const begun = this.held.trimStart();
    if (begun.startsWith(OPENING)) {
      this.held = begun.slice(OPENING.length);
      this.phase = "thinking";
    } else if (!OPENING.startsWith(begun)) this.phase = "text";
  }

  private takeThinking(): string {
    const { held } = this;
    const end = held.indexOf(CLOSING);
    if (end >= 0) {
      this.held = held.slice(end + CLOSING.length);
      this.phase = "gap";
      return held.slice(0, end);
    }
    const tag = held.lastIndexOf("<");
    const mayClose = tag >= 0 && CLOSING.startsWith(held.slice(tag));
    this.held = mayClose ? held.slice(tag) : "";
    return mayClose ? held.slice(0, tag) : held;
  }

  private skipBlanks(): void {
    this.held = this.held.trimStart();
    if (this.held !== "") this.phase = "text";
  }

  private takeHeld(): string {
    const { held } = this;
    this.held = "";
    return held;
  }
}
