// What a start makes of libraries whose last change did not finish.
import { expect, test } from "vitest";
import { failDisk, hookedFiles } from "../../../tests/support/apps/agent";
import { startLibraryApp } from "../../../tests/support/apps/library";
import { doneValue } from "../../../tests/support/apps/outcome";
import { required } from "../../../tests/support/required";
import { MIXED_MATERIALS } from "../../../tests/support/storage/libraries";

/** The library of `startLibraryApp` in a group with a second one. */
async function startWithGroup() {
  const { hooks, device } = hookedFiles();
  const { app, entry, overview } = await startLibraryApp({ device });
  doneValue(await app.state.createCatalogLibrary({ ...MIXED_MATERIALS, title: "同组" }));
  // Index 1 relies on the catalog listing the library of `startLibraryApp` first. `peer` is
  // `overview` with only the library's id exchanged.
  const peer = { ...overview, libraryId: required(app.state.catalogLibraries?.materials[1]).id };
  const members = { other: entry.libraryId, plot: peer.libraryId };
  doneValue(await app.state.createCatalogGroup({ domain: "material", title: "组", members }));
  // Each call replaces the hook, so a new pattern ends the old one. Only `writeText` fails, and
  // only on a matching path; `null` matches nothing and makes room again.
  const failWrites = (pattern: RegExp | null) => {
    hooks.before = (method, path) => method === "writeText" && pattern?.test(path) && failDisk();
  };
  return { app, entry, overview, peer, failWrites };
}

test("a start after libraries were made and deleted has nothing to warn of", async () => {
  const { app, overview } = await startWithGroup();
  expect((await app.restart()).state.recoveryWarnings).toEqual([]);
  doneValue(await app.state.openLibrary(overview));
  doneValue(await app.state.manageLibrary({ kind: "delete-library" }));
  expect((await app.restart()).state.recoveryWarnings).toEqual([]);
});

test("a save that a full disk keeps unfinished blocks only its library, until there is room", async () => {
  const { app: first, entry, peer, failWrites } = await startWithGroup();
  // The other writes still succeed, so the save stops partway and leaves something for the next
  // start to find.
  failWrites(/entries/);
  first.state.updateLibraryDocument("新文");
  expect((await first.state.flushLibrary()).status).toBe("failed");

  // With every write failing, the start can't finish the save either. It must still reach "ready"
  // and name the library in a warning.
  failWrites(/./);
  const app = await first.restart();
  expect(app.state).toMatchObject({
    phase: "ready",
    recoveryWarnings: [{ message: expect.stringContaining("资料库“素材”有未完成的写入") }],
  });
  // The unfinished library still refuses to open, while its peer opens and a new work can be made.
  failWrites(/entries/);
  expect((await app.state.openLibrary(entry)).status).toBe("failed");
  doneValue(await app.state.openLibrary(peer));
  doneValue(await app.state.createWorkspace({ workspaceType: "short", title: "另一部" }));

  failWrites(null);
  // Nothing is typed again after the restart, so this text can only come from the save that was
  // left unfinished.
  doneValue(await app.state.openLibrary(entry));
  expect(app.state.libraryDraft).toBe("新文");
});

test("a deletion that a full disk keeps unfinished is completed by a later start", async () => {
  const { app: first, overview, peer, failWrites } = await startWithGroup();
  doneValue(await first.state.openLibrary(overview));
  // The first restart happens on a full disk and only has to reach "ready". The second one has
  // room, and must take the library out of the list and out of its group, where just `plot`
  // remains.
  failWrites(/./);
  expect((await first.state.manageLibrary({ kind: "delete-library" })).status).toBe("failed");
  const app = await first.restart();
  expect(app.state.phase).toBe("ready");

  failWrites(null);
  const catalog = required((await app.restart()).state.catalogLibraries);
  expect(catalog.materials.map(({ id }) => id)).toEqual([peer.libraryId]);
  expect(catalog.materialGroups[0]?.members).toEqual({ plot: peer.libraryId });
  expect(catalog.projectDiagnostics).toEqual([]);
});
