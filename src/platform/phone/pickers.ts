import { requireOptionalNativeModule } from "expo";
import { type DocumentPickerAsset, getDocumentAsync } from "expo-document-picker";
import { File, Paths } from "expo-file-system";
import { ImageManipulator, type ImageRef, SaveFormat } from "expo-image-manipulator";
import { launchImageLibraryAsync } from "expo-image-picker";
import type { EncodedImage, ImageEncoding, PickedFile, Pickers } from "@/platform/platform";
import { removeTemporary } from "./temporary-files";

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
    return (assets ?? []).map(pickedFile);
  },

  async pickFile(mediaTypes) {
    const result = await getDocumentAsync({
      type: [...mediaTypes],
      multiple: false,
      copyToCacheDirectory: true,
      base64: false,
    });
    if (result.canceled) return null;
    const [asset] = result.assets;
    if (!asset) throw new Error("The picker gave no file.");
    return pickedFile(asset);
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
      discard() {
        // Anything outside the cache folder would be the author's own picture.
        if (asset.uri.startsWith(Paths.cache.uri)) removeTemporary(new File(asset.uri));
      },
    }));
  },
};

function pickedFile({ name, uri }: DocumentPickerAsset): PickedFile {
  const copy = new File(uri); // its size is known also where the original's provider gives none
  return { name, size: copy.size, bytes: () => copy.bytes() };
}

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
