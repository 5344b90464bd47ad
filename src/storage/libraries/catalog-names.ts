/** How many characters (code points) the folder name of a library or group may have. */
const CATALOG_DIRECTORY_NAME_MAX_CHARACTERS = 80;
const ENTRY_STEM_MAX_CHARACTERS = 120;
/** The most attempts at finding a free name. */
export const MAX_NAMING_ATTEMPTS = 100_000;

const UNNAMED = "未命名";
// Characters and names that some of the synced devices refuse in a file name.
// biome-ignore lint/suspicious/noControlCharactersInRegex: they are what must go.
const FORBIDDEN_CHARACTERS = /[\u0000-\u001f\u007f<>:"/\\|?*]+/g;
const RESERVED_NAME = /^(?:con|prn|aux|nul|com[1-9]|lpt[1-9])(?:\.|$)/i;

/** The folder name that a library's or group's title gives. */
export function sanitizeCatalogDirectoryName(title: string): string {
  const plain = title.normalize("NFC").trim().replace(FORBIDDEN_CHARACTERS, "-");
  const name = withoutEdges(plain.replace(/-{2,}/g, "-")) || UNNAMED;
  const allowed = RESERVED_NAME.test(name) ? `_${name}` : name;
  const short = firstCharacters(allowed, CATALOG_DIRECTORY_NAME_MAX_CHARACTERS);
  return withoutEdges(short) || UNNAMED;
}

/** The name to try at the given attempt, counted from 1, while others are taken. */
export function catalogDirectoryNameWithSuffix(name: string, ordinal: number): string {
  const suffix = suffixOf(ordinal, "directory");
  return firstCharacters(name, CATALOG_DIRECTORY_NAME_MAX_CHARACTERS - suffix.length) + suffix;
}

export function sanitizeCatalogEntryFileStem(text: string): string {
  const plain = text.normalize("NFC").replace(/[^\w-]+/g, "-");
  const stem = plain.replace(/-{2,}/g, "-").replace(/^-|-$/g, "");
  return stem.slice(0, ENTRY_STEM_MAX_CHARACTERS) || "entry";
}

export function catalogEntryFileNameWithSuffix(stem: string, ordinal: number): string {
  return `${stem}${suffixOf(ordinal, "entry")}.md`;
}

function suffixOf(ordinal: number, named: "directory" | "entry"): string {
  if (!Number.isSafeInteger(ordinal) || ordinal < 1) {
    throw new Error(`Catalog ${named} suffix ordinal must be a positive integer.`);
  }
  return ordinal === 1 ? "" : `-${ordinal}`;
}

function withoutEdges(name: string): string {
  return name.replace(/^[.\s]+|[.\s]+$/g, "");
}

function firstCharacters(text: string, count: number): string {
  return Array.from(text).slice(0, count).join("");
}
