// The Kotlin halves of the two pickers, the image manipulator and modules/jpeg-writer, over the
// phone's folder. State is kept in files, since every start of the app loads this module anew.
import { randomUUID } from "node:crypto";
import * as fs from "node:fs";
import { join } from "node:path";
import { fileURLToPath, pathToFileURL } from "node:url";
import type { JpegWriter } from "@/platform/phone/pickers";

/** Stands in for an image file: there are no pixels here. */
export interface Picture {
  readonly mimeType: string;
  readonly width: number;
  readonly height: number;
}

function folder(name: "chosen" | "saved" | "unreleased"): string {
  const path = join(process.env.PHONE_DOCUMENTS ?? "", "cache", name);
  fs.mkdirSync(path, { recursive: true });
  return path;
}

/** What the author chooses in the next picker; with nothing, the picker is cancelled. */
export function chooseNext(files: Readonly<Record<string, Uint8Array | Picture>>): void {
  fs.rmSync(folder("chosen"), { recursive: true });
  for (const [name, content] of Object.entries(files)) {
    const stored = "mimeType" in content ? JSON.stringify(content) : content;
    fs.writeFileSync(join(folder("chosen"), name), stored);
  }
}

/** The JPEGs that were not deleted, and the manipulator's objects that were not released. */
export const leftovers = () => [folder("saved"), folder("unreleased")].flatMap(namesIn);

const namesIn = (path: string) => fs.readdirSync(path);
const pictureAt = (uri: string): Picture => JSON.parse(fs.readFileSync(fileURLToPath(uri), "utf8"));

function pickerResult(asset: (name: string, uri: string) => object) {
  const assets = namesIn(folder("chosen")).map((name) =>
    asset(name, pathToFileURL(join(folder("chosen"), name)).href),
  );
  return assets.length === 0 ? { canceled: true, assets: null } : { canceled: false, assets };
}

export const documentPicker = {
  getDocumentAsync: async () => pickerResult((name, uri) => ({ name, uri })),
};

export const imagePicker = {
  launchImageLibraryAsync: async () =>
    pickerResult((fileName, uri) => ({ ...pictureAt(uri), fileName, uri })),
};

export const imageManipulator = {
  manipulate(uri: string) {
    let picture = pictureAt(uri);
    const context = {
      ...sharedObject(),
      resize(size: { width: number; height: number }) {
        picture = { ...picture, ...size };
        return context;
      },
      renderAsync: async () => ({ ...sharedObject(), ...picture }),
    };
    return context;
  },
};

function sharedObject() {
  const mark = join(folder("unreleased"), randomUUID());
  fs.writeFileSync(mark, "");
  return { release: () => fs.rmSync(mark) };
}

export const jpegWriter: JpegWriter = {
  async saveOnWhite({ width, height }, qualityPercent) {
    const path = join(folder("saved"), `${randomUUID()}.jpg`);
    fs.writeFileSync(path, Buffer.alloc(2048, `${width}x${height} on white at ${qualityPercent} `));
    return pathToFileURL(path).href;
  },
};
