import { getDocumentAsync } from "expo-document-picker";
import { File } from "expo-file-system";
import { ImageManipulator, type ImageRef, SaveFormat } from "expo-image-manipulator";
import { type ImagePickerAsset, launchImageLibraryAsync } from "expo-image-picker";
import type { EncodedImage, ImageEncoding, Pickers } from "@/platform/platform";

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
      encode: (encoding) => encodeImage(asset, encoding),
    }));
  },
};

async function encodeImage(
  { uri, mimeType }: ImagePickerAsset,
  { width, height, quality, maxBytes }: ImageEncoding,
): Promise<EncodedImage> {
  const context = ImageManipulator.manipulate(uri);
  let image: ImageRef | undefined;
  try {
    image = await context.resize({ width, height }).renderAsync();
    // On Android the library cannot draw a background, and as JPEG transparency turns black.
    if (!OPAQUE_MEDIA_TYPES.has(mimeType ?? "")) {
      const png = await saveAs(image, SaveFormat.PNG, 1);
      if (hasAlphaChannel(png.bytes) && png.bytes.length <= maxBytes) return png;
    }
    return await saveAs(image, SaveFormat.JPEG, quality);
  } finally {
    image?.release();
    context.release();
  }
}

/** What cameras write. */
const OPAQUE_MEDIA_TYPES = new Set(["image/jpeg", "image/heic", "image/heif"]);

async function saveAs(
  image: ImageRef,
  format: SaveFormat.JPEG | SaveFormat.PNG,
  compress: number,
): Promise<EncodedImage> {
  const { uri, width, height } = await image.saveAsync({ format, compress });
  const temporary = new File(uri);
  try {
    return { mediaType: `image/${format}`, width, height, bytes: await temporary.bytes() };
  } finally {
    removeTemporary(temporary);
  }
}

function removeTemporary(file: File): void {
  try {
    file.delete();
  } catch {
    // It lies in the cache folder, which the system clears: no reason to fail the pick.
  }
}

const PNG_COLOUR_TYPE_OFFSET = 25;
const PNG_ALPHA_BIT = 4;

/** Android writes an alpha channel only for a bitmap that was decoded with one. */
function hasAlphaChannel(png: Uint8Array): boolean {
  return ((png[PNG_COLOUR_TYPE_OFFSET] ?? 0) & PNG_ALPHA_BIT) !== 0;
}
