/*
 * Tests the backend over an in-memory device: listings, moves, file versions and path checks. Most
 * tests write through the backend, but some use `files` directly to plant names or places that the
 * backend itself would refuse. `brokenFiles` stands for a device that rejects each call, which
 * shows where a failure must be passed on and where it may look like an empty folder.
 */
import { beforeEach, describe, expect, test } from "vitest";
import { MemoryDisk } from "@/platform/memory/files";
import { memoryPlatform } from "@/platform/memory/platform";
import type { DeviceFiles } from "@/platform/platform";
import { textsIn } from "../../../../tests/support/storage/files";
import { DeviceFileTreeBackend } from "./device-file-tree-backend";
import { assertFileTreeEntry } from "./file-tree-backend";

let files: DeviceFiles;
let backend: DeviceFileTreeBackend;
beforeEach(async () => {
  // A new disk for each test, so no files carry over.
  const device = memoryPlatform({ disk: new MemoryDisk() });
  await device.claimWorkspace();
  files = device.files;
  backend = new DeviceFileTreeBackend(files);
});

test("a folder lists its children by their paths, under one form of their names", async () => {
  // Here the accent is a character of its own after the e. The backend must list the composed
  // form, where both are one character.
  await files.writeText("quillmere-v1/books/Cafe\u0301/a.md", "文");
  expect(await backend.list("")).toEqual([{ name: "books", path: "books", kind: "directory" }]);
  expect(await backend.list("books")).toEqual([
    { name: "Caf\u00e9", path: "books/Caf\u00e9", kind: "directory" },
  ]);
  // A missing folder and a path that is a file are both empty even to the strict listing, since
  // the device can tell that no folder is there.
  for (const none of ["missing", "books/Cafe\u0301/a.md"]) {
    expect(await backend.list(none)).toEqual([]);
    expect(await backend.listStrict(none)).toEqual([]);
  }
});

test("a strict listing is complete or fails", async () => {
  // The space at the end makes the name unsafe, so it is planted through `files`. The lenient
  // listing drops it without a word.
  await files.writeText("quillmere-v1/notes/a.md ", "a name that no path may have");
  await files.writeText("quillmere-v1/notes/b.md", "文");
  expect((await backend.list("notes")).map(({ name }) => name)).toEqual(["b.md"]);
  await expect(backend.listStrict("notes")).rejects.toThrow("作品目录中有无法安全读取的路径。");

  // Only `entry` works here, and it reports a folder, so the strict listing cannot take the
  // failure for a missing one.
  const unreadable = new DeviceFileTreeBackend({ ...brokenFiles, entry: files.entry.bind(files) });
  expect(await unreadable.list("notes")).toEqual([]);
  await expect(unreadable.listStrict("notes")).rejects.toThrow("无法完整读取作品目录");
});

test("a device that cannot tell what is there never counts as empty", async () => {
  const broken = new DeviceFileTreeBackend(brokenFiles);
  await expect(broken.exists("book/AGENTS.md")).rejects.toMatchObject({
    detail: { code: "storage", message: "无法读取本地工作区文件。" },
  });
});

describe("a move", () => {
  beforeEach(async () => {
    await backend.write("a/one.md", "一");
    await backend.write("b/two.md", "二");
    await backend.write("c.md", "三");
  });

  test("replaces what is there only when told to", async () => {
    // The first three targets exist, so they are refused before the device moves anything. The
    // last target is free, but there is no source.
    for (const [from, to] of [
      ["a/one.md", "c.md"],
      ["a", "b"],
      ["a", "a"],
      ["none", "d"],
    ] as const) {
      await expect(backend.move(from, to), `${from} to ${to}`).rejects.toThrow(
        "无法移动本地工作区文件。",
      );
    }
    expect(await textsIn(backend)).toEqual({ "a/one.md": "一", "b/two.md": "二", "c.md": "三" });

    // The folder is replaced, not merged: `b/two.md` is gone afterwards.
    await backend.move("a", "b", true);
    expect(await textsIn(backend)).toEqual({ "b/one.md": "一", "c.md": "三" });
    await backend.move("c.md", "b", true);
    expect(await textsIn(backend)).toEqual({ b: "三" });
  });

  // Making room for `a/deep` by deleting `a` would delete the source too. A missing source must
  // not cost the target either.
  test("never deletes what it is moving", async () => {
    await backend.write("a/deep/one.md", "深");
    await expect(backend.move("a/deep", "a", true)).rejects.toThrow();
    await expect(backend.move("a", "a/deep", true)).rejects.toThrow();
    await expect(backend.move("none", "a", true)).rejects.toThrow();
    expect(await textsIn(backend, "a")).toEqual({ "a/one.md": "一", "a/deep/one.md": "深" });
  });
});

test("a file's version changes with every change of the file or of a folder around it", async () => {
  const versions: (string | null)[] = [];
  // The last step writes the first text again, yet the first version must not come back.
  const changes = [
    () => backend.write("book/a.md", "文"),
    () => backend.write("book/a.md", "章"),
    () => backend.move("book", "other"),
    () => backend.move("other", "book"),
    () => backend.delete("book"),
    () => backend.write("book/a.md", "文"),
  ];
  for (const change of changes) {
    await change();
    versions.push(await backend.fileVersion("book/a.md"));
  }
  // Six steps give four versions and two nulls. The set holds null once, which makes 5.
  expect(new Set(versions).size).toBe(changes.length - 1); // twice there was no file
  expect(await backend.fileVersion("book")).toBeNull();
});

test("no path leads out of the workspace, and the workspace itself stays", async () => {
  await files.writeText("secret.md", "密");
  // The empty path is the root. Listing accepts it, but these calls must not, or a delete could
  // take the whole workspace.
  for (const path of ["../secret.md", "/secret.md", "a//b", "C:a", "a\\b", ""]) {
    for (const task of ["read", "delete", "fileVersion"] as const) {
      await expect(backend[task](path), `${task} ${path}`).rejects.toThrow("Unsafe workspace path");
    }
    await expect(backend.write(path, "")).rejects.toThrow("Unsafe workspace path");
  }
  // The path is a valid one, but it is not what joining `book` and the name gives.
  const stray = { name: "a.md", path: "other/a.md", kind: "file" } as const;
  expect(() => assertFileTreeEntry(stray, "book")).toThrow("out-of-directory entry: other/a.md");
});

/**
 * A promise of `never` fits the return type of each device method, so one function can stand in
 * for them all.
 */
const refuse = async (): Promise<never> => {
  throw new Error("The device does not answer.");
};
const brokenFiles: DeviceFiles = {
  entry: refuse,
  list: refuse,
  readText: refuse,
  writeText: refuse,
  flush: refuse,
  createFolder: refuse,
  move: refuse,
  delete: refuse,
};
