/*
 * Runs `pick` over the in-memory pickers to check scaling, cancelling, and refusals that must
 * still discard the picked copy.
 */
import { expect, test } from "vitest";
import { MemoryPickers, memoryImage } from "@/platform/memory/pickers";
import type { PickedImage } from "@/platform/platform";
import { PlatformFeedbackImages } from "./images";

function pick(...images: PickedImage[]) {
  const pickers = new MemoryPickers();
  // Without arguments this queues an empty list, which stands for a cancelled pick.
  pickers.imageChoices.push(images);
  return new PlatformFeedbackImages(pickers).pick();
}

// 4000 × 3000 shrinks by 1600 / 4000 = 0.4. 1200 × 800 is not enlarged. For 1 × 5000 the width
// would round from 0.32 to 0, so it is held at 1.
test.each([
  [4000, 3000, "1600x1200"],
  [1200, 800, "1200x800"],
  [1, 5000, "1x1600"],
])("%i × %i becomes %s", async (width, height, size) => {
  expect(await pick(memoryImage("a", width, height))).toBe(btoa(`a ${size}`));
});

test("a cancelled pick gives nothing", async () => {
  expect(await pick()).toBeNull();
});

// 8000 × 8000 is 64 million pixels, over the limit of 50 million. 400,000 bytes make 533,336
// Base64 characters, just over 530,000.
test.each<[Partial<PickedImage>, string]>([
  [{ size: 30_000_000 }, "图片过大，请缩小后添加。"],
  [{ width: 8000, height: 8000 }, "图片过大，请缩小后添加。"],
  [{ width: 0 }, "无法读取截图，请换一张图片重试。"],
  [
    { encode: async () => ({ width: 1, height: 1, bytes: new Uint8Array(400_000) }) },
    "截图压缩后仍然过大，请裁剪后添加。",
  ],
])("%o is refused, and its copy is deleted", async (changes, message) => {
  let isDeleted = false;
  const discard = () => {
    isDeleted = true;
  };
  await expect(pick({ ...memoryImage("a", 10, 10), ...changes, discard })).rejects.toThrow(message);
  expect(isDeleted).toBe(true);
});
