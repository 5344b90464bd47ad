import { hooks } from "pdfjs-dist/prepared/pdf.worker.mjs";

/** A whole Chinese font, the largest stream that a text needs, has about 20 MiB. */
const MAX_STREAM_BYTES = 32 * 2 ** 20;
const MAX_PAGE_BYTES = 128 * 2 ** 20;
const MAX_WORK_MS = 60_000;
/** How long pdf.js may keep the screen from drawing. */
const SLICE_MS = 100;

/** The hooks don't tell documents apart, so two that are read at once both pay for the work. */
const running = new Set<ReadBudget>();

hooks.allocate = (size, previousSize) => {
  for (const budget of running) budget.allocate(size, previousSize);
};
hooks.pause = () => Promise.all([...running].map((budget) => budget.pause()));

/**
 * The memory and time that one document may take. pdf.js runs on the app's thread, and a file of a
 * few kilobytes can hold gigabytes, or forms that draw each other a billion times.
 */
export class ReadBudget {
  private pageBytes = 0;
  /** Without the pauses, which last as long as the app is in the background. */
  private workMs = 0;
  private sliceStart = 0;
  private failure: Error | undefined;

  /** Opens the document or reads one page. */
  async run<T>(task: () => Promise<T>): Promise<T> {
    this.pageBytes = 0;
    this.sliceStart = performance.now();
    running.add(this);
    try {
      const result = await task();
      this.endSlice();
      this.check(); // pdf.js swallows most errors, and would give a page with text missing
      return result;
    } finally {
      running.delete(this);
    }
  }

  allocate(size: number, previousSize: number): void {
    if (size > previousSize) this.pageBytes += size - previousSize;
    if (size > MAX_STREAM_BYTES || this.pageBytes > MAX_PAGE_BYTES) {
      this.failure ??= new Error("The PDF needs too much memory.");
    }
    this.check();
  }

  async pause(): Promise<void> {
    if (performance.now() - this.sliceStart >= SLICE_MS) {
      this.endSlice();
      await new Promise((resolve) => setTimeout(resolve));
      this.sliceStart = performance.now();
    }
    this.check();
  }

  private endSlice(): void {
    const now = performance.now();
    this.workMs += now - this.sliceStart;
    this.sliceStart = now;
    if (this.workMs > MAX_WORK_MS) this.failure ??= new Error("The PDF takes too long to read.");
  }

  private check(): void {
    if (this.failure) throw this.failure;
  }
}
