/*
 * Turns one picked picture into Base64 text of limited length. `pick` owns the picked copy: it
 * lends it to `shrink` and discards it whatever the outcome.
 */
import { QuillmereError } from "@/domain/core/app-error";
import { toBase64 } from "@/domain/core/text/base64";
import type { PickedImage, Pickers } from "@/platform/platform";

const MAX_PICKED_BYTES = 25 * 1024 * 1024;
const MAX_PICKED_PIXELS = 50_000_000;
const LONGER_SIDE = 1600;
const QUALITY = 0.65;
/**
 * Counted in characters after encoding, so the JPEG itself may have about 397,500 bytes.
 */
const MAX_BASE64_LENGTH = 530_000;

/** Screenshots for feedback. They live in memory only. */
export class PlatformFeedbackImages {
  constructor(private readonly pickers: Pick<Pickers, "pickImages">) {}

  /** A small JPEG in Base64, or null when the author cancels. */
  async pick(): Promise<string | null> {
    let picked: readonly PickedImage[] = [];
    try {
      picked = await this.pickers.pickImages(1);
      // The `await` is needed: without it `finally` would discard the picture while it is still
      // being encoded, and a failure would slip past the `catch`.
      return picked[0] ? await shrink(picked[0]) : null;
    } catch (cause) {
      // Refusals from `shrink` keep their own message; other failures, such as its plain `Error`,
      // become "storage" errors.
      if (cause instanceof QuillmereError) throw cause;
      throw new QuillmereError("storage", "无法读取截图，请换一张图片重试。", { cause });
    } finally {
      for (const image of picked) image.discard?.();
    }
  }
}

async function shrink(image: PickedImage): Promise<string> {
  const { size, width, height } = image;
  // An unknown size counts as 0 and passes, which leaves the pixel count to decide.
  if ((size ?? 0) > MAX_PICKED_BYTES || width * height > MAX_PICKED_PIXELS) {
    throw new QuillmereError("configuration", "图片过大，请缩小后添加。");
  }
  // Written as a negation so that NaN is refused too; `width < 1` would let it through.
  if (!(width >= 1 && height >= 1)) throw new Error("The picture can't be measured.");
  const factor = Math.min(1, LONGER_SIDE / Math.max(width, height));
  const scaled = (side: number) => Math.max(1, Math.round(side * factor));
  const jpeg = await image.encode({
    width: scaled(width),
    height: scaled(height),
    quality: QUALITY,
  });
  const base64 = toBase64(jpeg.bytes);
  if (base64 === "" || base64.length > MAX_BASE64_LENGTH) {
    throw new QuillmereError("configuration", "截图压缩后仍然过大，请裁剪后添加。");
  }
  return base64;
}
