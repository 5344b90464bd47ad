import { requireOptionalNativeModule } from "expo";
import { getDocumentAsync } from "expo-document-picker";
import { File } from "expo-file-system";
import { ImageManipulator, type ImageRef, SaveFormat } from "expo-image-manipulator";
import { launchImageLibraryAsync } from "expo-image-picker";
import type { EncodedImage, ImageEncoding, Pickers } from "@/platform/platform";

/** The script's side of modules/jpeg-writer. */
export interface JpegWriter {
  /** Returns the URI of a new file in the cache folder. */
  saveOnWhite(image: ImageRef, qualityPercent: number): Promise<string>;
}

/** The system's own pickers, which need no permission. Both hand over copies in the cache folder. */
export const phonePickers: Pickers = {
  async pickDocuments() {
    const { assets } = await getDocumentAsync({
      type: "*/*", // Android has no reliable media type for Markdown
      multiple: true,
      copyToCacheDirectory: true,
      base64: false,
    });
    return (assets ?? []).map(({ name, uri }) => {
      const copy = new File(uri); // its size is known also where the original's provider gives none
      return { name, size: copy.size, bytes: () => copy.bytes() };
    });
  },

  async pickImages(limit) {
    const { assets } = await launchImageLibraryAsync({
      mediaTypes: ["images"],
      allowsMultipleSelection: true,
      selectionLimit: limit,
      quality: 1,
      exif: false,
      base64: false,
    });
    return (assets ?? []).map((asset) => ({
      name: asset.fileName ?? null,
      size: asset.fileSize ?? null,
      width: asset.width,
      height: asset.height,
      encode: (encoding) => encodeImage(asset.uri, encoding),
    }));
  },
};

async function encodeImage(
  uri: string,
  { width, height, quality }: ImageEncoding,
): Promise<EncodedImage> {
  const context = ImageManipulator.manipulate(uri);
  let image: ImageRef | undefined;
  let jpeg: File | undefined;
  try {
    image = await context.resize({ width, height }).renderAsync();
    jpeg = new File(await saveJpeg(image, quality));
    return { width: image.width, height: image.height, bytes: await jpeg.bytes() };
  } finally {
    if (jpeg) removeTemporary(jpeg);
    image?.release();
    context.release();
  }
}

async function saveJpeg(image: ImageRef, quality: number): Promise<string> {
  const writer = requireOptionalNativeModule<JpegWriter>("QuillmereJpegWriter");
  if (writer) return writer.saveOnWhite(image, Math.round(quality * 100));
  // Expo Go lacks our module: there, transparency turns black.
  return (await image.saveAsync({ format: SaveFormat.JPEG, compress: quality })).uri;
}

function removeTemporary(file: File): void {
  try {
    file.delete();
  } catch {
    // It lies in the cache folder, which the system clears: no reason to fail the pick.
  }
}
