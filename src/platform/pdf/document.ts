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
  for (let chunk = await reader.read(); !chunk.done; chunk = await reader.read()) {
    for (const item of chunk.value.items) {
      if ("str" in item) pieces.push(item.str, item.hasEOL ? "\n" : "");
    }
  }
  return pieces.join("");
}
