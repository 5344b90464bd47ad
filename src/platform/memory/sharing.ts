import type { SharedFile, Sharing } from "@/platform/platform";

export class MemorySharing implements Sharing {
  available = true;
  readonly sharedFiles: SharedFile[] = [];

  async isAvailable(): Promise<boolean> {
    return this.available;
  }

  async shareFile(file: SharedFile): Promise<void> {
    this.sharedFiles.push(file);
  }
}
