// "prepared" is written by scripts/prepare-pdfjs.mjs.
import {
  getDocument,
  type PDFPageProxy,
  PDFWorker,
  VerbosityLevel,
} from "pdfjs-dist/prepared/pdf.mjs";
import { WorkerMessageHandler } from "pdfjs-dist/prepared/pdf.worker.mjs";
import type { PdfDocument } from "@/platform/platform";
import { ReadBudget } from "./budget";
import { withErrorCode } from "./error";
import { LoopbackPort } from "./loopback-port";

type TextContent = Awaited<ReturnType<PDFPageProxy["getTextContent"]>>;
type TextItem = Extract<TextContent["items"][number], { str: string }>;

export async function openPdf(bytes: Uint8Array, password?: string): Promise<PdfDocument> {
  const worker = workerOnThisThread();
  const task = getDocument({
    data: new Uint8Array(bytes), // pdf.js takes them over, and repairs fonts in place
    password,
    worker,
    BinaryDataFactory: BundledCMaps,
    verbosity: VerbosityLevel.ERRORS,
    isEvalSupported: false,
    disableFontFace: true,
    useWorkerFetch: false,
    useWasm: false,
    isOffscreenCanvasSupported: false,
    isImageDecoderSupported: false,
  });
  const close = () => task.destroy().finally(() => worker.destroy());
  const budget = new ReadBudget();
  try {
    const pdf = await budget.run(() => task.promise);
    return {
      getPageCount: () => pdf.numPages,
      async extractTextFromPage(page) {
        await new Promise((resolve) => setTimeout(resolve)); // lets the screen draw between pages
        return budget.run(async () => textOf(await pdf.getPage(page)));
      },
      close,
    };
  } catch (error) {
    await close();
    throw withErrorCode(error);
  }
}

/** A phone has no web workers. */
function workerOnThisThread(): PDFWorker {
  const port = new LoopbackPort();
  WorkerMessageHandler.initializeFromPort(port);
  return PDFWorker.create({ port: port as unknown as Worker, verbosity: VerbosityLevel.ERRORS });
}

/** Without its CMap, text in a Chinese font that is not embedded comes out empty. */
class BundledCMaps {
  async fetch({ filename }: { filename: string }): Promise<Uint8Array> {
    const cMaps: Record<string, string> = (await import("pdfjs-dist/prepared/cmaps.json")).default;
    const base64 = cMaps[filename];
    if (typeof base64 !== "string") throw new Error(`${filename} is not bundled.`);
    return Uint8Array.from(atob(base64), (character) => character.charCodeAt(0));
  }
}

/** Uses a reader, since not every browser can iterate over a stream as `getTextContent` does. */
async function textOf(page: PDFPageProxy): Promise<string> {
  const reader: ReadableStreamDefaultReader<TextContent> = page.streamTextContent().getReader();
  const pieces: string[] = [];
  const isRepeated = repetitionFinder();
  let lineEnds = "";
  let last: TextItem | undefined;
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    for (const item of chunk.value.items) {
      if (!("str" in item)) continue;
      if (item.str !== "") {
        if (!last || !continuesColumn(last, item)) pieces.push(lineEnds);
        if (!isRepeated(item)) pieces.push(item.str);
        lineEnds = "";
        last = item;
      }
      if (item.hasEOL) lineEnds += "\n";
    }
  }
  return legible(pieces.join("") + lineEnds);
}

/** In vertical text each character is an item of its own, right below the one before. */
function continuesColumn(above: TextItem, { str, transform }: TextItem): boolean {
  const [size = 0, , , , x = 0, y = 0] = above.transform as number[];
  const [otherSize, , , , otherX = 0, otherY = 0] = transform as number[];
  const isSingle = [...above.str].length === 1 && [...str].length === 1;
  const isNear = Math.abs(otherX - x) < size * 0.1 && Math.abs(y - otherY - size) < size * 0.1;
  return isSingle && otherSize === size && isNear;
}

const MAX_SHIFT = 0.15;
const MAX_PLACES = 50;

/** Tells when a text is drawn once more, almost where it is already: to look bold, or as a shadow. */
function repetitionFinder(): (item: TextItem) => boolean {
  const placesOf = new Map<string, (readonly number[])[]>();
  return ({ str, transform }) => {
    if (str.trim() === "") return false;
    const [, , c = 0, d = 0, x = 0, y = 0] = transform as number[];
    const reach = MAX_SHIFT * Math.hypot(c, d);
    const places = placesOf.get(str) ?? [];
    const isNear = ([otherX = 0, otherY = 0]: readonly number[]) =>
      Math.abs(x - otherX) < reach && Math.abs(y - otherY) < reach;
    if (places.some(isNear)) return true;
    places.push([x, y]);
    if (places.length > MAX_PLACES) places.shift();
    placesOf.set(str, places);
    return false;
  };
}

// biome-ignore lint/suspicious/noControlCharactersInRegex: they stand for glyphs without a character
const UNKNOWN_GLYPH = /[\0-\x08\x0B\f\x0E-\x1F\x7F-\x9F\uFFFD\ud800-\udfff]/gu;

/** The dots between a title and its page number. U+FFFD stands for any glyph, so its rows tell nothing. */
const UNKNOWN_LEADER = new RegExp(`(?!\\uFFFD)(${UNKNOWN_GLYPH.source})(?: ?\\1){2,}`, "gu");

/**
 * A bullet in each line or a few ligatures may lack their character. Where more do, the rest is not
 * the text that is seen either, and the page counts as one without any.
 */
function legible(pageText: string): string {
  const text = pageText.replace(UNKNOWN_LEADER, " ");
  const known = text.replace(UNKNOWN_GLYPH, "");
  const mostUnknown = Math.max(text.split("\n").length, text.length * 0.05);
  return text.length - known.length > mostUnknown ? "" : known;
}
