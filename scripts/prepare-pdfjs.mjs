// Writes pdf.js in the form that the app bundles to node_modules/pdfjs-dist/prepared/: its two
// halves without what Metro and Hermes refuse and with hooks for our limits, and its CMaps as one
// JSON file. Runs after every install; the result goes away with the package.
import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from "node:fs";
import { join } from "node:path";

const PACKAGE = join(import.meta.dirname, "../node_modules/pdfjs-dist");

/** Each must match, so that a new version of pdf.js fails here and not on a phone. */
const REPLACEMENTS = [
  // Hermes can't compile `import(variable)`. It only loads a web worker and an image decoder.
  [/await import\(\s*\/\*webpackIgnore: true\*\/[^)]*\)/g, 'await Promise.reject("Not bundled.")'],
  [/import\.meta\.url/g, '""'],
  // Tests in Node then run the same code as the app.
  [/^const isNodeJS = .*$/gm, "const isNodeJS = false;"],
  [/^\/\/# sourceMappingURL=.*$/gm, ""],
  // Whatever the options say, nothing in a PDF is compiled to code.
  [/(return )?new Function\(.*\);/g, 'throw new Error("Not bundled.");'],
];

/** pdf.js has no limits of its own. src/platform/pdf/budget.ts fills in the hooks. */
const WORKER_REPLACEMENTS = [
  [/^class DecodeStream /m, "export const hooks = { allocate() {}, pause() {} };\n$&"],
  [/const buffer2 = new Uint8Array\(size\);/, "hooks.allocate(size, buffer.byteLength);\n$&"],
  // The Brotli decoder has buffers of its own.
  [/let chunk = new Int8Array\(16384\);/, "hooks.allocate(totalOutput + 16384, totalOutput);\n$&"],
  // One range of a font's character codes or widths becomes a list with an entry for each code.
  [/if \(high - low > MAX_MAP_RANGE\)/g, "hooks.allocate((high - low) * 8, 0);\n$&"],
  [/for \(let j = start; j <= code; j\+\+\)/g, "hooks.allocate((code - start) * 8, 0);\n$&"],
  // A string or a name is collected in a list, with an entry for each byte.
  [
    /return this\.currentChar = this\.stream\.getByte\(\);/,
    "if (this.strBuf?.length > 2 ** 22) hooks.allocate(this.strBuf.length * 8, 0);\n$&",
  ],
  // Each byte of a shown string becomes a glyph and a piece of text.
  [/const glyphs = font\.charsToGlyphs\(chars\);/g, "hooks.allocate(chars.length * 32, 0);\n$&"],
  [/Promise\.all\(\[promise, sink\?\.ready/, "$&, hooks.pause()"],
  // Checking a password takes seconds on a phone, in some hundred rounds: here with a pause after each.
  [/while \(i < 64 \|\| e\.at\(-1\) > i - 32\) \{/, "$&\nawait hooks.pause();"],
  [
    /^ {2}(_hash|check(Owner|User)Password|get(Owner|User)Key|#createEncryptionKey20)\(/gm,
    "  async $1(",
  ],
  [/this\._hash\(|pdfAlgorithm\.(check|get)|this\.#createEncryptionKey20\(/g, "await $&"],
  [/constructor(\(dict, fileId, password\) \{)/, "async open$1"],
  [/this\.eff = dict\.get\("EFF"\) \|\| this\.stmf;\s*\}/, "$&\nreturn this;"],
  [/new CipherTransformFactory\(encrypt, /, "await new CipherTransformFactory().open(encrypt, "],
  [/^ {2}parse\(recoveryMode/gm, "  async parse(recoveryMode"],
  [/this\.xref\.parse\(recoveryMode\)/, "await $&"],
  // Pages are read ahead. Of a damaged one, nobody may ever ask for the failure.
  [
    /pageDictCache\.put\(lastKid, xref\.fetchAsync\(lastKid\)\);/,
    "$&\npageDictCache.get(lastKid).catch(() => {});",
  ],
  // A PDF can name the text that its glyphs stand for, in UTF-16. pdf.js only asks the font, which in
  // a page that Chromium has printed gives 戶 for 户, and nothing for many emoji.
  [/const twoLastChars = \[" ", " "\];/, "let actualText;\n$&"],
  [
    /case OPS\.beginMarkedContentProps:\s*flushTextContentItem\(\);/,
    `$&
const utf16 = args[1] instanceof Dict && args[1].get("ActualText");
actualText = /^\\xFE\\xFF/.test(utf16)
  ? utf16.slice(2).replace(/([^])([^])/g, (_, high, low) =>
      String.fromCharCode(high.charCodeAt(0) * 256 + low.charCodeAt(0)))
  : undefined;`,
  ],
  [/case OPS\.endMarkedContent:\s*flushTextContentItem\(\);/, "$&\nactualText = undefined;"],
  [
    /const glyphUnicode = glyph\.unicode;/,
    `const glyphUnicode = actualText ?? glyph.unicode;
if (actualText) actualText = ""; // its first glyph stands for all`,
  ],
  // Keeps to pdf.js's own decoders. A browser's would pass the hooks by, and the fallback for a
  // phone, which has none, fails on a stream that is compressed twice.
  [/#isAsync = true;/g, "#isAsync = false;"],
  // No text needs an image decoder, and they allocate whatever size an image claims.
  [/new (Jpeg|Jpx|Jbig2|CCITTFax)Stream\(stream, maybeLength, params\)/g, "new NullStream()"],
];

/** Constructed while pdf.js loads, but used only for drawing. A phone has none. */
const DOM_MATRIX_STUB = "class DOMMatrix {}\n";

mkdirSync(join(PACKAGE, "prepared"), { recursive: true });
write("pdf.mjs", bundleable("pdf.mjs", REPLACEMENTS));
write("pdf.d.mts", 'export * from "pdfjs-dist";\n');
write("pdf.worker.mjs", bundleable("pdf.worker.mjs", [...REPLACEMENTS, ...WORKER_REPLACEMENTS]));
write(
  "pdf.worker.d.mts",
  `export const WorkerMessageHandler: { initializeFromPort(port: object): void };
export const hooks: {
  allocate(size: number, previousSize: number): void;
  pause(): Promise<unknown>;
};
`,
);
write("cmaps.json", JSON.stringify(cMapsInBase64()));

function bundleable(name, replacements) {
  let source = readFileSync(join(PACKAGE, "build", name), "utf8");
  for (const [pattern, replacement] of replacements) {
    if (!source.match(pattern)) throw new Error(`${name} no longer contains ${pattern}.`);
    source = source.replace(pattern, replacement);
  }
  return DOM_MATRIX_STUB + source;
}

function cMapsInBase64() {
  const folder = join(PACKAGE, "cmaps");
  const names = readdirSync(folder).filter((name) => name.endsWith(".bcmap"));
  return Object.fromEntries(
    names.map((name) => [name, readFileSync(join(folder, name), "base64")]),
  );
}

/** Leaves an unchanged file alone, for the sake of file watchers. */
function write(name, text) {
  const file = join(PACKAGE, "prepared", name);
  if (!existsSync(file) || readFileSync(file, "utf8") !== text) writeFileSync(file, text);
}
