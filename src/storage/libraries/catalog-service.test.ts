/*
 * Checks, with stub workspaces, that input is validated before it is handed on and that missing
 * support for libraries is reported.
 */
import { expect, test } from "vitest";
import { CatalogService, type CatalogWorkspace } from "./catalog-service";

const INPUT = {
  domain: "skill",
  title: "  文风 ",
  libraryType: "long",
  skillKind: "style",
} as const;

test("only what is sound reaches the workspace", async () => {
  const received: unknown[] = [];
  const workspace = {
    bootstrapCatalogLibraries: () => Promise.reject(new Error("not asked for")),
    async createCatalogLibrary(input) {
      received.push(input);
      throw new Error("full");
    },
  } satisfies Partial<CatalogWorkspace>;
  const service = new CatalogService(workspace);
  // The blank title is refused before the workspace is called, so only the second request, with
  // its title trimmed, ends up in the list.
  await expect(service.createLibrary({ ...INPUT, title: " " })).rejects.toThrow("title");
  await expect(service.createLibrary(INPUT)).rejects.toThrow("full");
  expect(received).toEqual([{ ...INPUT, title: "文风" }]);
});

test("a workspace without libraries has none and refuses new ones", async () => {
  const service = new CatalogService({});
  expect(await service.bootstrap()).toBeUndefined();
  // The title is invalid too, which proves that support is checked before input.
  await expect(service.createLibrary({ ...INPUT, title: "" })).rejects.toThrow(
    "当前本地存储不支持技能库和素材库。",
  );
});
