import type { PickedFile, PickedImage, Pickers } from "@/platform/platform";

type Choice<Item> = readonly Item[] | Promise<readonly Item[]>;

/** Each pick takes the first choice of its list. With none left, the author cancels. */
export class MemoryPickers implements Pickers {
  readonly documentChoices: Choice<PickedFile>[] = [];
  readonly imageChoices: Choice<PickedImage>[] = [];

  async pickDocuments(): Promise<readonly PickedFile[]> {
    return this.documentChoices.shift() ?? [];
  }

  async pickFile(): Promise<PickedFile | null> {
    return (await this.pickDocuments())[0] ?? null;
  }

  async pickImages(): Promise<readonly PickedImage[]> {
    return this.imageChoices.shift() ?? [];
  }
}

export function memoryFile(name: string, content: string | Uint8Array): PickedFile {
  const bytes = typeof content === "string" ? new TextEncoder().encode(content) : content;
  return { name, size: bytes.length, bytes: async () => bytes };
}

/** It has no pixels: its encoded bytes are its name and the size that was asked for. */
export function memoryImage(name: string | null, width: number, height: number): PickedImage {
  return {
    name,
    size: null,
    width,
    height,
    encode: async (asked) => ({
      width: asked.width,
      height: asked.height,
      bytes: new TextEncoder().encode(`${name} ${asked.width}x${asked.height}`),
    }),
  };
}
