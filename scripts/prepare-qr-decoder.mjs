// Copies the QR decoder of the browser build to public/, from where the app itself serves it.
// Runs after every install, since it must be of the same version as the script that loads it.
import { existsSync, readFileSync, writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { join } from "node:path";

const detector = createRequire(import.meta.url).resolve("barcode-detector");
const decoder = readFileSync(
  createRequire(detector).resolve("zxing-wasm/reader/zxing_reader.wasm"),
);
const copy = join(import.meta.dirname, "../public/zxing_reader.wasm");

// An unchanged file is left alone, for the sake of file watchers.
if (!existsSync(copy) || !readFileSync(copy).equals(decoder)) writeFileSync(copy, decoder);
