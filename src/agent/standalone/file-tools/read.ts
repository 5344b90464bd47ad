/*
 * Reads a file for a model, either as an attached image or as a range of lines. The leading bytes
 * decide which of the two it is, after the path has been matched to an existing spelling. Text
 * passes through two limits, first the range that the caller asked for and then the general cap on
 * output. Whenever lines remain, a notice gives the offset for the next call.
 */
import { type Static, Type } from "typebox";
import type { AgentToolResult } from "@/agent/loop/tool";
import { getOrThrow } from "@/agent/standalone/results/result";
import { type ExecutionTool, textResult } from "./execution-tool";
import { detectSupportedImageMimeType, encodeBase64, type ImageMimeType } from "./images";
import { resolveReadToolPath } from "./paths";
import {
  DEFAULT_MAX_BYTES,
  DEFAULT_MAX_LINES,
  formatSize,
  type TruncationResult,
  truncateHead,
  utf8ByteLength,
} from "./truncation";

export interface ReadToolOptions {
  /** Converts or shrinks an image before a model gets it. */
  readonly imageProcessor?: (
    bytes: Uint8Array,
    mimeType: ImageMimeType,
    options: { readonly autoResizeImages: boolean },
  ) => Promise<ProcessedImage>;
  /**
   * True when left out; it is only handed to the processor, so it has no effect without one.
   */
  readonly autoResizeImages?: boolean;
}

/**
 * A refusal is not an error: its message becomes the text of an ordinary result.
 */
export type ProcessedImage =
  | {
      readonly ok: true;
      /** Base64. */
      readonly data: string;
      readonly mimeType: string;
      readonly hints: readonly string[];
    }
  | { readonly ok: false; readonly message: string };

/**
 * Set only when the general cap cut the text; a `limit` from the caller leaves it undefined.
 */
export type ReadDetails = { readonly truncation: TruncationResult } | undefined;

const parameters = Type.Object({
  path: Type.String({ description: "Path to the file to read (relative or absolute)" }),
  offset: Type.Optional(
    Type.Number({ description: "Line number to start reading from (1-indexed)" }),
  ),
  limit: Type.Optional(Type.Number({ description: "Maximum number of lines to read" })),
});

type ReadArguments = Static<typeof parameters>;

export function createReadTool(
  options: ReadToolOptions = {},
): ExecutionTool<ReadArguments, ReadDetails> {
  return {
    name: "read",
    label: "read",
    description: `Read the contents of a file. Supports text files and images (jpg, png, gif, webp, bmp). Images are sent as attachments. For text files, output is truncated to ${DEFAULT_MAX_LINES} lines or ${DEFAULT_MAX_BYTES / 1024}KB (whichever is hit first). Use offset/limit for large files. When you need the full file, continue with offset until complete.`,
    parameters,
    async execute(_toolCallId, args, signal, _onUpdate, { env }) {
      const path = await resolveReadToolPath(env, args.path, signal);
      const bytes = getOrThrow(await env.readBinaryFile(path, signal));
      const mimeType = detectSupportedImageMimeType(bytes);
      if (mimeType) return showImage(bytes, mimeType, options);
      // Decoding drops a byte-order mark and replaces malformed bytes. A final line break leaves
      // an empty last line, so "a\n" counts as two lines here.
      return showLines(new TextDecoder().decode(bytes).split("\n"), args);
    },
  };
}

async function showImage(
  bytes: Uint8Array,
  mimeType: ImageMimeType,
  { imageProcessor = imageAsItIs, autoResizeImages = true }: ReadToolOptions,
): Promise<AgentToolResult<undefined>> {
  const image = await imageProcessor(bytes, mimeType, { autoResizeImages });
  if (!image.ok) return textResult(`Read image file [${mimeType}]\n${image.message}`, undefined);
  return {
    content: [
      { type: "text", text: [`Read image file [${image.mimeType}]`, ...image.hints].join("\n") },
      { type: "image", data: image.data, mimeType: image.mimeType },
    ],
    details: undefined,
  };
}

async function imageAsItIs(bytes: Uint8Array, mimeType: ImageMimeType): Promise<ProcessedImage> {
  // Without a processor the bytes go out unchanged, at their full size, except for BMP.
  if (mimeType !== "image/bmp") return { ok: true, data: encodeBase64(bytes), mimeType, hints: [] };
  const message = "[Image omitted: configure an imageProcessor to convert BMP images.]";
  return { ok: false, message };
}

function showLines(
  lines: readonly string[],
  { path, offset = 1, limit = lines.length }: ReadArguments,
): AgentToolResult<ReadDetails> {
  const total = lines.length;
  // An offset of 0 or -5 becomes 1, and 2.7 becomes 2.
  const first = Math.max(1, Math.floor(offset));
  if (first > total) {
    throw new Error(`Offset ${offset} is beyond end of file (${total} lines total)`);
  }
  const selected = lines.slice(first - 1, first - 1 + Math.max(0, limit));
  const truncation = truncateHead(selected.join("\n"));
  const { content, maxBytes } = truncation;

  // Must come before the general case: no line was kept, so the next offset would equal this one
  // and the reading would never advance.
  if (truncation.firstLineExceedsLimit) {
    const size = formatSize(utf8ByteLength(selected[0] ?? ""));
    const notice = `[Line ${first} is ${size}, exceeds ${formatSize(maxBytes)} limit. Use bash: sed -n '${first}p' ${path} | head -c ${maxBytes}]`;
    return textResult(notice, { truncation });
  }
  if (truncation.truncated) {
    const next = first + truncation.outputLines;
    const cause = truncation.truncatedBy === "bytes" ? ` (${formatSize(maxBytes)} limit)` : "";
    const notice = `[Showing lines ${first}-${next - 1} of ${total}${cause}. Use offset=${next} to continue.]`;
    return textResult(`${content}\n\n${notice}`, { truncation });
  }
  const next = first + selected.length;
  if (next > total) return textResult(content, undefined);
  const notice = `[${total - next + 1} more lines in file. Use offset=${next} to continue.]`;
  return textResult(`${content}\n\n${notice}`, undefined);
}
