/*
 * Registers test suites that a device's file, binary file and digest code must pass, whatever lies
 * beneath it. Each suite takes a callback that starts a device and calls it anew for every test,
 * since checks on the root folder count on an empty disk. The transactional suite runs the basic
 * one first, then adds tests that kill the app or fill the disk. Checks of the whole disk go
 * through `contentOf`, which walks the folders into one map from path to text.
 */
import { createHash } from "node:crypto";
import { beforeEach, describe, expect, test } from "vitest";
import type { DeviceFiles, Digests, Platform } from "@/platform/platform";

export interface DeviceUnderTest {
  readonly files: DeviceFiles;
  /** Kills the app at this instant, whatever it is doing, and starts it again on the same disk. */
  killAndRestart(): Promise<DeviceFiles>;
}

/** A new device, with a capacity of about so many bytes where a number is given. */
export type StartDevice = (capacity?: number) => Promise<DeviceUnderTest>;

/** What the rest of Quillmere relies on, whichever device it runs on. */
export function testDeviceFiles(
  device: string,
  start: () => Promise<{ readonly files: DeviceFiles }>,
): void {
  describe(`files ${device}`, () => {
    let files: DeviceFiles;
    beforeEach(async () => {
      ({ files } = await start());
    });

    test("texts come back unit for unit, under any name", async () => {
      // A Map, because a `__proto__` key in an object literal is taken for the prototype and adds
      // no entry. The long text has 200,000 units, or 400,000 bytes in UTF-8.
      const texts = new Map([
        ["空 白.md", ""],
        ["marked.md", "\ufeff他推开门。\ufeff"],
        ["line ends.md", "一\r\n二\r三\n"],
        ["100% #1?.md", "\0\u0007\u2028𠮷😀"],
        ["long.md", "\ufeff长\r\n".repeat(50_000)],
        ["__proto__", "a name like any other"],
      ]);
      // All are written before the first is read, so two names that a device maps to one place
      // show up as a wrong text.
      for (const [name, text] of texts) await files.writeText(`稿/${name}`, text);
      for (const [name, text] of texts) expect(await files.readText(`稿/${name}`)).toBe(text);
      const listed = await files.list("稿");
      expect(listed.map(({ name }) => name).sort()).toEqual([...texts.keys()].sort());
    });

    test("a folder lists its direct children, and knows files from folders", async () => {
      await files.writeText("works/one/body.md", "一");
      await files.writeText("works/note.md", "记");
      await files.createFolder("works/empty");
      expect(new Set(await files.list("works"))).toEqual(
        new Set([
          { name: "one", kind: "folder" },
          { name: "empty", kind: "folder" },
          { name: "note.md", kind: "file" },
        ]),
      );
      expect(await files.list("works/empty")).toEqual([]);
      expect(await files.list("")).toEqual([{ name: "works", kind: "folder" }]);
      expect(await files.entry("works/one")).toEqual({ kind: "folder" });
      expect(await files.entry("works/note.md")).toMatchObject({ kind: "file" });
      expect(await files.entry("works/gone.md")).toBeNull();
    });

    test("what is missing or in the way fails and changes nothing", async () => {
      await files.writeText("a/file.md", "文");
      await files.writeText("b/file.md", "章");
      // Functions, so that each attempt starts only after the one before has failed. They must
      // reject: an error thrown at the call itself would end the test.
      const refused = {
        "reading nothing": () => files.readText("a/none.md"),
        "reading a folder": () => files.readText("a"),
        "listing nothing": () => files.list("none"),
        "listing a file": () => files.list("a/file.md"),
        "writing over a folder": () => files.writeText("a", "x"),
        "writing below a file": () => files.writeText("a/file.md/x.md", "x"),
        "a folder where a file is": () => files.createFolder("a/file.md"),
        "moving nothing": () => files.move("none", "c"),
        "moving a folder onto a folder": () => files.move("a", "b"),
        "moving a folder onto a file": () => files.move("a", "b/file.md"),
        "moving a file onto a folder": () => files.move("a/file.md", "b"),
        "moving a folder into itself": () => files.move("a", "a/deeper"),
        "moving all there is": () => files.move("", "c"),
        "deleting all there is": () => files.delete(""),
      };
      for (const [task, attempt] of Object.entries(refused)) {
        await expect(attempt(), task).rejects.toThrow();
      }
      await files.delete("none/at/all");
      expect(await contentOf(files, "")).toEqual({ "a/file.md": "文", "b/file.md": "章" });
    });

    test("a file replaces another in one move", async () => {
      await files.writeText("chapter.md", "旧");
      await files.writeText("chapter.md.tmp", "新");
      await files.flush(["chapter.md.tmp"]);
      await files.move("chapter.md.tmp", "chapter.md");
      // A move onto itself must keep the file; code that clears the target first would lose it.
      await files.move("chapter.md", "chapter.md");
      expect(await contentOf(files, "")).toEqual({ "chapter.md": "新" });
    });

    test("a folder moves and goes with all that is in it, and nothing beside it", async () => {
      // Neighbours that share the letters of `book`. In code unit order `-` and `.` come just
      // before `/`, and `0` just after, so a prefix without its slash or a key range one step too
      // wide would take them along.
      const beside = { "book0/x.md": "0", "book-2/x.md": "2", "book.md": "m" };
      const inside = { "book/x.md": "x", "book/a/b/c.md": "c", "book/a/d.md": "d" };
      for (const [path, text] of Object.entries({ ...beside, ...inside })) {
        await files.writeText(path, text);
      }
      await files.createFolder("book/a/empty");
      await files.flush(["book", "book-2/x.md"]);

      await files.move("book", "shelf/new/book");
      expect(await files.entry("book")).toBeNull();
      expect(await files.entry("shelf/new/book/a/empty")).toEqual({ kind: "folder" });
      const moved = Object.entries(inside).map(([path, text]) => [`shelf/new/${path}`, text]);
      expect(await contentOf(files, "")).toEqual({ ...beside, ...Object.fromEntries(moved) });

      await files.delete("shelf/new/book");
      expect(await files.list("shelf/new")).toEqual([]);
      expect(await contentOf(files, "")).toEqual(beside);
    });
  });
}

/** The contract, and what a browser and the memory promise beyond it. A phone does not. */
export function testTransactionalFiles(device: string, start: StartDevice): void {
  testDeviceFiles(device, start);
  describe(`transactional files ${device}`, () => {
    // UTF-8 has no form for half a surrogate pair, and encoders put U+FFFD in its place, so these
    // texts come back only from storage that keeps or escapes the UTF-16 units.
    test("lone surrogates come back", async () => {
      const { files } = await start();
      for (const text of ["a\ud83d b\ude00", "\ufeff长\ud83d\r\n".repeat(50_000)]) {
        await files.writeText("a.md", text);
        expect(await files.readText("a.md")).toBe(text);
      }
    });

    test("the folders above a move's target appear only with the move", async () => {
      const { files } = await start();
      await files.writeText("book/x.md", "x");
      const moving = files.move("book", "shelf/new/book");
      // Listed while the move is still under way: the root holds `book` before it and `shelf`
      // after it, one entry either way. A device that made `shelf` in a step of its own could show
      // two.
      expect(await files.list("")).toHaveLength(1);
      await moving;
    });

    test("an app killed while it writes leaves every text wholly old or wholly new", async () => {
      const running = await start();
      const { files } = running;
      const names = Array.from({ length: 30 }, (_, at) => `chapters/${at}.md`);
      const [old, fresh] = ["旧".repeat(100_000), "新".repeat(200_000)];
      for (const name of names) await files.writeText(name, old);

      const writing = names.map((name) => files.writeText(name, fresh));
      // Taken before the kill, so that writes that fail with it are not reported as unhandled
      // rejections.
      const settled = Promise.allSettled(writing);
      await writing[3];
      const restarted = await running.killAndRestart();
      // The old run's writes must all settle, even those cut off, or the test waits here until it
      // times out.
      await settled;

      const texts = await Promise.all(names.map((name) => restarted.readText(name)));
      expect(texts.filter((text) => text !== old && text !== fresh)).toEqual([]);
      expect(texts[3] === fresh, "a write that was confirmed is there").toBe(true);
    });

    test("a full disk fails the write and loses nothing", async () => {
      const { files } = await start(500_000);
      await files.writeText("chapter.md", "旧");
      // About 3 MB in UTF-8 and 2 MB in UTF-16, so over the 500,000 bytes either way. The first
      // try must spare the old text, and the second must leave no partial file.
      const tooMuch = "新".repeat(1_000_000);
      await expect(files.writeText("chapter.md", tooMuch)).rejects.toThrow();
      await expect(files.writeText("new/other.md", tooMuch)).rejects.toThrow();
      expect(await contentOf(files, "")).toEqual({ "chapter.md": "旧" });
    });
  });
}

export function testDigests(device: string, start: () => Promise<Digests>): void {
  test(`SHA-256 ${device} hashes exactly the given bytes, zeros included`, async () => {
    const digests = await start();
    const long = Uint8Array.from({ length: 100_000 }, (_, at) => at % 251);
    // The last is a view of 92 bytes that starts 7 bytes into a larger buffer, so code that hashes
    // the whole `buffer` fails. The zero between two letters catches text handling that stops
    // there.
    for (const bytes of [new Uint8Array(), Uint8Array.of(97, 0, 98), long, long.subarray(7, 99)]) {
      const expected = createHash("sha256").update(bytes).digest();
      expect([...(await digests.sha256(bytes))]).toEqual([...expected]);
    }
  });
}

export function testBinaryFiles(
  device: string,
  start: () => Promise<Pick<Platform, "files" | "binaryFiles">>,
  /** Gives the bytes that an `Image` would load. */
  load: (uri: string) => Promise<Uint8Array> = async (uri) =>
    new Uint8Array(await (await fetch(uri)).arrayBuffer()),
): void {
  test(`binary files ${device} keep every byte, and move and go like texts`, async () => {
    const { files, binaryFiles } = await start();
    // Lengths of 300,001, 92 and 1 leave 1, 2 and 1 bytes over from groups of three, so Base64
    // needs padding each time. As 7 is odd, each run of 256 bytes here holds every byte value.
    const long = Uint8Array.from({ length: 300_001 }, (_, at) => (at * 7) % 256);
    const base64 = (bytes: Uint8Array) => Buffer.from(bytes).toString("base64");
    const file = "图/100% #1.jpg";
    // Each round replaces the file of the round before with a shorter one, so leftover bytes or an
    // image URI that still gives the old content would show.
    for (const bytes of [long, long.subarray(7, 99), Uint8Array.of(0)]) {
      await binaryFiles.writeBytes("图/new.tmp", bytes);
      await files.move("图/new.tmp", file);
      expect(base64(await binaryFiles.readBytes(file))).toBe(base64(bytes));
      expect(await binaryFiles.readBase64(file)).toBe(base64(bytes));
      expect(base64(await load(await binaryFiles.imageUri(file, "image/jpeg")))).toBe(
        base64(bytes),
      );
    }
    expect(await files.list("图")).toEqual([{ name: "100% #1.jpg", kind: "file" }]);
    await files.delete(file);
    await expect(binaryFiles.readBytes(file)).rejects.toThrow();
    await expect(binaryFiles.readBase64(file)).rejects.toThrow();
  });
}

/**
 * Maps the path of each file below `folder` to its text. Inner calls already return full paths, so
 * merging them keeps one flat map; an empty folder adds nothing.
 */
async function contentOf(files: DeviceFiles, folder: string): Promise<Record<string, string>> {
  const content: Record<string, string> = {};
  for (const { name, kind } of await files.list(folder)) {
    const path = folder === "" ? name : `${folder}/${name}`;
    if (kind === "folder") Object.assign(content, await contentOf(files, path));
    else content[path] = await files.readText(path);
  }
  return content;
}
