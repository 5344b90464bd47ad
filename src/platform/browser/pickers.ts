/*
 * Lets the author choose documents and images through the browser's file dialog. Each pick goes
 * through a temporary file input, and what was chosen comes back as items that hold on to their
 * `File` or loaded image: bytes are read, and images encoded, only when the caller asks. Images
 * are loaded before their pick resolves, since the items state width and height.
 */
import type {
  EncodedImage,
  ImageEncoding,
  PickedFile,
  PickedImage,
  Pickers,
} from "@/platform/platform";

export const browserPickers: Pickers = {
  pickDocuments: async () => (await chooseFiles({ accept: "", multiple: true })).map(pickedFile),
  async pickFile(mediaTypes) {
    const [file] = await chooseFiles({ accept: mediaTypes.join(), multiple: false });
    return file ? pickedFile(file) : null;
  },
  // One image that fails to load rejects the whole pick.
  pickImages: async () =>
    Promise.all((await chooseFiles({ accept: "image/*", multiple: true })).map(pickedImage)),
};

async function chooseFiles(
  options: Pick<HTMLInputElement, "accept" | "multiple">,
): Promise<readonly File[]> {
  const input = document.createElement("input");
  Object.assign(input, { type: "file", hidden: true, ...options });
  document.body.append(input);
  try {
    // Cancelling resolves too and leaves no files, so callers get an empty list, or null from
    // `pickFile`.
    await new Promise((resolve) => {
      input.addEventListener("change", resolve);
      input.addEventListener("cancel", resolve);
      input.showPicker(); // throws when the browser refuses; after `click()` we would wait for ever
    });
    return [...(input.files ?? [])];
  } finally {
    input.remove();
  }
}

function pickedFile(file: File): PickedFile {
  const { name, size } = file;
  return { name, size, bytes: () => bytesOf(file) };
}

async function pickedImage(file: File): Promise<PickedImage> {
  const image = await loadImage(file);
  return {
    name: file.name,
    size: file.size,
    width: image.naturalWidth,
    height: image.naturalHeight,
    encode: (encoding) => encodeOnWhite(image, encoding),
  };
}

/** An element applies the photo's orientation, and decodes its pixels only when it is drawn. */
async function loadImage(file: File): Promise<HTMLImageElement> {
  const image = new Image();
  const url = URL.createObjectURL(file);
  try {
    await new Promise((resolve, reject) => {
      image.onload = resolve;
      image.onerror = () => reject(new Error("The file is no image that this browser can read."));
      image.src = url;
    });
    return image;
  } finally {
    // The loaded image no longer needs the address, which would otherwise keep the file's data
    // referenced while the page lives.
    URL.revokeObjectURL(url);
  }
}

async function encodeOnWhite(
  image: HTMLImageElement,
  { width, height, quality }: ImageEncoding,
): Promise<EncodedImage> {
  const canvas = new OffscreenCanvas(width, height);
  const context = canvas.getContext("2d");
  if (!context) throw new Error("The browser gave no canvas.");
  // JPEG has no transparency and a new canvas is transparent black, so clear areas would turn
  // black without this.
  context.fillStyle = "white";
  context.fillRect(0, 0, width, height);
  context.imageSmoothingQuality = "high";
  context.drawImage(image, 0, 0, width, height);
  const jpeg = await canvas.convertToBlob({ type: "image/jpeg", quality });
  return { width, height, bytes: await bytesOf(jpeg) };
}

async function bytesOf(blob: Blob): Promise<Uint8Array<ArrayBuffer>> {
  return new Uint8Array(await blob.arrayBuffer());
}
