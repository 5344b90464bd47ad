/*
 * Wraps a platform so that a test can hold back its text writes, make them fail and see which ones
 * landed. The state sits on the instance, so the test can steer while writes are pending.
 */
import type { MemoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles } from "@/platform/platform";
import { faultyFiles } from "./faults";

/** The texts of documents that reach the disk, which can be held back or made to fail. */
export class DiskWrites {
  readonly texts: string[] = [];
  failNext: keyof DeviceFiles | null = null;
  failEvery = false;
  private gate = Promise.resolve();
  private open = () => {};

  over(platform: MemoryPlatform): MemoryPlatform {
    const { files } = platform;
    const step = async <T>(name: keyof DeviceFiles, take: () => Promise<T>): Promise<T> => {
      const fails = this.failNext === name;
      // The failure is claimed before the wait, so of two held writes the first one called fails.
      if (fails) this.failNext = null;
      if (name === "writeText") await this.gate;
      if (fails || (this.failEvery && name === "writeText")) throw new Error("The disk failed.");
      return take();
    };
    return {
      ...platform,
      files: {
        ...faultyFiles(files),
        writeText: (file, text) =>
          step("writeText", async () => {
            await files.writeText(file, text);
            if (file.includes(".body.md")) this.texts.push(text);
          }),
      },
    };
  }

  /**
   * Release before holding again: a second hold replaces `open`, and writes at the first gate
   * would wait for ever.
   */
  hold(): void {
    this.gate = new Promise((resolve) => {
      this.open = resolve;
    });
  }

  release(): void {
    this.open();
  }
}
