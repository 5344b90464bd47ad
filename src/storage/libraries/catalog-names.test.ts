/*
 * Pins how titles and ids become folder and file names, and how a number is added once a name is
 * taken.
 */
import { expect, test } from "vitest";
import {
  catalogDirectoryNameWithSuffix,
  catalogEntryFileNameWithSuffix,
  sanitizeCatalogDirectoryName,
  sanitizeCatalogEntryFileStem,
} from "./catalog-names";

test("a title becomes a folder name that every device accepts", () => {
  // The last two cases test the limit of 80 code points: 79 letters, a space and "b" are cut after
  // the space, which is then stripped, leaving 79.
  const names = {
    素材: "素材",
    "  ../a:b  ": "-a-b",
    "a//b": "a-b",
    "...": "未命名",
    CON: "_CON",
    "com1.txt": "_com1.txt",
    Lpt9: "_Lpt9",
    console: "console",
    com10: "com10",
    "e\u0301": "\u00e9",
    [`${"a".repeat(79)} b`]: "a".repeat(79),
    ["𠮷".repeat(100)]: "𠮷".repeat(80),
  };
  for (const [title, name] of Object.entries(names)) {
    expect(sanitizeCatalogDirectoryName(title), title).toBe(name);
  }
});

test("a name that is taken gets a number and stays short enough", () => {
  expect(catalogDirectoryNameWithSuffix("素材", 1)).toBe("素材");
  expect(catalogDirectoryNameWithSuffix("素材", 2)).toBe("素材-2");
  // "-12" takes 3 of the 80 characters, so 77 of the name remain.
  expect(catalogDirectoryNameWithSuffix("书".repeat(80), 12)).toBe(`${"书".repeat(77)}-12`);
  expect(catalogEntryFileNameWithSuffix("entry_ab12", 1)).toBe("entry_ab12.md");
  expect(catalogEntryFileNameWithSuffix("entry", 2)).toBe("entry-2.md");
  // 2 ** 53 is the first integer past the safe range.
  for (const ordinal of [0, 1.5, 2 ** 53]) {
    expect(() => catalogDirectoryNameWithSuffix("素材", ordinal)).toThrow("positive integer");
  }
});

test("an entry's id becomes a plain file name", () => {
  expect(sanitizeCatalogEntryFileStem("entry_a b")).toBe("entry_a-b");
  expect(sanitizeCatalogEntryFileStem("人物")).toBe("entry");
});
