import { isRecord } from "@/domain/core/is-record";
import { throwIfAborted } from "./abort";
import { MobileNetworkError, mobileProviderError, WebPageError } from "./errors";
import { type JsonRecord, parsedJson } from "./json-values";
import { withBodyReader } from "./response-body";

export interface SseListener {
  onRecord(record: JsonRecord): void;
  /** The body has said "[DONE]". */
  onDone(): void;
  /** Bytes have arrived, be it only a comment that keeps the connection alive. */
  onActivity(): void;
}

/** In UTF-16 units, so that a server can't make the app hold text without bounds. */
const EVENT_LIMIT = 4 * 2 ** 20;

/**
 * Reads the JSON record of each event, until the body ends or says "[DONE]". The records go to a
 * callback, since a promise for each would cost more than parsing it.
 */
export function readMobileSse(
  body: ReadableStream<Uint8Array>,
  signal: AbortSignal,
  listener: SseListener,
): Promise<void> {
  return withBodyReader(body, signal, async (reader) => {
    const decoder = new TextDecoder();
    const parser = new SseParser(listener);
    while (!parser.ended) {
      let chunk: ReadableStreamReadResult<Uint8Array>;
      try {
        chunk = await reader.read();
      } catch (cause) {
        throw new MobileNetworkError("network read failed", { cause });
      }
      throwIfAborted(signal);
      if (chunk.done) return parser.end(decoder.decode());
      if (chunk.value.length > 0) listener.onActivity();
      parser.push(decoder.decode(chunk.value, { stream: true }));
    }
  });
}

function parseRecord(data: string): JsonRecord {
  let value: unknown;
  try {
    value = JSON.parse(data);
  } catch (cause) {
    throw new Error("Invalid SSE JSON protocol", { cause });
  }
  if (!isRecord(value)) throw new Error("Invalid SSE protocol");
  return value;
}

/** Cuts text that arrives in any pieces into events, and looks at each character once. */
class SseParser {
  ended = false;
  private unfinishedLine: string[] = [];
  private afterCarriageReturn = false;
  private eventLength = 0;
  private data = "";
  private hasData = false;
  /** A body that is no stream but one JSON record, by which some providers report an error. */
  private plainBody = "";

  constructor(private readonly listener: Omit<SseListener, "onActivity">) {}

  push(piece: string): void {
    if (piece === "") return;
    const text = this.afterCarriageReturn && piece.startsWith("\n") ? piece.slice(1) : piece;
    this.afterCarriageReturn = piece.endsWith("\r");
    const lines = text.includes("\r") ? text.split(/\r\n?|\n/) : text.split("\n");
    const rest = lines.pop() ?? "";
    for (const lineEnd of lines) {
      this.count(lineEnd);
      this.takeLine(this.unfinishedLine.length > 0 ? this.finishLine(lineEnd) : lineEnd);
      if (this.ended) return;
    }
    this.count(rest);
    if (rest !== "") this.unfinishedLine.push(rest);
  }

  /**
   * The last event counts even without its blank line, if its JSON is whole. Half of one is no
   * fault of the protocol but a connection that was closed early, and is left out.
   */
  end(piece: string): void {
    this.push(piece);
    if (this.ended) return;
    if (this.unfinishedLine.length > 0) this.takeLine(this.finishLine(""));
    if (this.plainBody !== "") throw mobileProviderError(parsedJson(this.plainBody));
    if (parsedJson(this.data) !== undefined) this.endEvent();
  }

  private count(text: string): void {
    this.eventLength += text.length;
    if (this.eventLength > EVENT_LIMIT) throw new Error("SSE event exceeds limit");
  }

  private finishLine(lineEnd: string): string {
    const line = [...this.unfinishedLine, lineEnd].join("");
    this.unfinishedLine = [];
    return line;
  }

  private takeLine(line: string): void {
    const start = this.hasData ? "" : line.trimStart().slice(0, 1);
    if (start === "<" && this.plainBody === "") throw new WebPageError();
    if (this.plainBody !== "" || start === "{") {
      this.plainBody += line;
    } else if (line === "") this.endEvent();
    else if (line.startsWith("data:")) {
      this.hasData = true;
      const value = line.slice("data:".length).trimStart();
      this.data = this.data === "" ? value : `${this.data}\n${value}`;
    }
  }

  private endEvent(): void {
    const data = this.data.trimEnd();
    this.data = "";
    this.eventLength = 0;
    if (data === "[DONE]") {
      this.ended = true;
      this.listener.onDone();
    } else if (data !== "") this.listener.onRecord(parseRecord(data));
  }
}
