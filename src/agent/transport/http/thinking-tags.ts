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
    if (this.phase === "text") return { thinking: "", text: delta };
    this.held += delta;
    if (this.phase === "start") this.phase = this.takeOpening();
    const thinking = this.phase === "thinking" ? this.takeThinking() : "";
    if (this.phase === "gap") this.skipBlanks();
    return { thinking, text: this.phase === "text" ? this.takeHeld() : "" };
  }

  /** The rest of a text that has ended. */
  end(): Pieces {
    const rest = this.takeHeld();
    return this.phase === "thinking" ? { thinking: rest, text: "" } : { thinking: "", text: rest };
  }

  /** The phase that the text begins with; still "start" while that is open. */
  private takeOpening(): Phase {
    const begun = this.held.trimStart();
    if (!begun.startsWith(OPENING)) return OPENING.startsWith(begun) ? "start" : "text";
    this.held = begun.slice(OPENING.length);
    return "thinking";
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
