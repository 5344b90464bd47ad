/*
 * Checks the forms of catalog ids and of the paths to catalog folders and entries. Own ids must
 * match one strict form, ids made elsewhere get a looser one, and paths must stay relative. The
 * path tests filter a list of bad values, so a failure shows which of them got through.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import { createDeterministicCatalogIdFactory } from "@/domain/standalone/catalog";
import {
  catalogIdHasPrefix,
  catalogInteropIdSchema,
  createCatalogStableId,
  isCatalogInteropId,
  isCatalogStableId,
} from "./ids";
import { catalogEntryPathSchema, catalogProjectPathSchema } from "./paths";

test("own ids have one form, and those made elsewhere can't act as paths", () => {
  expect(catalogIdHasPrefix("materiallib_abc", "materiallib")).toBe(true);
  expect(catalogIdHasPrefix("materiallib_abc", "material")).toBe(false);
  expect(["Materiallib_abc", "materiallib_Abc", "file_a.b"].some(isCatalogStableId)).toBe(false);
  expect(["Skill.1", "技能 库"].every(isCatalogInteropId)).toBe(true);
  expect(["a/b", "a\\b", "a..b", " a", ""].some(isCatalogInteropId)).toBe(false);
  // The schema is looser than `isCatalogInteropId`: it trims the id and accepts the slash.
  expect(parse(catalogInteropIdSchema, " a/b ")).toBe("a/b");
  // A token may have 111 characters, so 112 is one too many.
  expect(() => createCatalogStableId("entry", "a".repeat(112))).toThrow();
  expect(() => createDeterministicCatalogIdFactory("a".repeat(91))).toThrow();
  // One counter serves all prefixes, hence 1 and then 2.
  const ids = createDeterministicCatalogIdFactory("s");
  expect([ids.next("entry"), ids.next("skilllib")]).toEqual(["entry_s_1", "skilllib_s_2"]);
});

test("folders and entries of the catalog stay in their place", () => {
  // The letter and its combining accent become one character, while the trailing space stays.
  expect(parse(catalogProjectPathSchema, "catalog/cafe\u0301 ")).toBe("catalog/caf\u00e9 ");
  expect(parse(catalogEntryPathSchema, " c:人物.md ")).toBe("c:人物.md");
  const folders = ["", "/a", "a/", "a/./b", "../a", "abc:d", "a\\b", 1];
  const entries = ["a.txt", "/a.md", "c:/a.md", "../a.md", "a//b.md", "a\\b.md", " "];
  expect(folders.filter((path) => safeParse(catalogProjectPathSchema, path).success)).toEqual([]);
  expect(entries.filter((path) => safeParse(catalogEntryPathSchema, path).success)).toEqual([]);
});
