import { mkdtempSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { encode } from "uqr";
import { afterAll } from "vitest";

const SIZE = 480;

/** A camera for Chromium. It reads its picture from a file each time that it is switched on. */
export function fakeCameraForTests() {
  const folder = mkdtempSync(join(tmpdir(), "camera-"));
  const file = join(folder, "picture.y4m");
  afterAll(() => rmSync(folder, { recursive: true }));
  const showQrCode = (text: string) => writeFileSync(file, videoOfQrCode(text));
  showQrCode("");
  return {
    chromiumArgs: [
      "--use-fake-device-for-media-stream",
      `--use-file-for-fake-video-capture=${file}`,
    ],
    showQrCode,
  };
}

/** One grey frame in the YUV4MPEG2 format. */
function videoOfQrCode(text: string): Buffer {
  const { data, size } = encode(text, { border: 6 });
  const scale = Math.floor(SIZE / size);
  const brightness = Uint8Array.from({ length: SIZE * SIZE }, (_, pixel) =>
    data[Math.floor(pixel / SIZE / scale)]?.[Math.floor((pixel % SIZE) / scale)] ? 16 : 235,
  );
  const noColour = Buffer.alloc((SIZE * SIZE) / 2, 128);
  const header = `YUV4MPEG2 W${SIZE} H${SIZE} F10:1 Ip A1:1 C420jpeg\nFRAME\n`;
  return Buffer.concat([Buffer.from(header), brightness, noColour]);
}
