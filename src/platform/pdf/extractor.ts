import type { PdfExtractor } from "@/platform/platform";
import { installPdfJsPolyfills } from "./polyfills";

/** pdf.js on every device. It is large, so it loads when the first PDF is opened. */
export const pdfJsExtractor: PdfExtractor = {
  async open(bytes, password) {
    installPdfJsPolyfills();
    const { openPdf } = await import("./document");
    return openPdf(bytes, password);
  },
};
