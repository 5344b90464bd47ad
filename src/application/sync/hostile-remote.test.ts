/*
 * Tampers with what one device has published on a WebDAV server and checks that another device's
 * files and secrets stay as they were. Each row of the table pairs a change to the storage, or to
 * the server's answers, with words that the outcome must contain. Device a publishes a new draft,
 * the change is made, and only then does b sync and try an initialisation. A second server stands
 * for another host and records whether a request brought credentials along.
 */
import { createHash } from "node:crypto";
import { mkdir, readdir, readFile, writeFile } from "node:fs/promises";
import { dirname, join } from "node:path";
import { describe, expect, onTestFinished, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { type SyncFileRef, syncCommitSchema, syncHeadSchema } from "@/domain/sync/remote-records";
import type { MemoryDisk } from "@/platform/memory/files";
import { commitPath, deviceFolder, packPath, spaceFolder } from "@/services/sync/layout";
import { startWebDavServer, type WebDavServer } from "../../../preview/webdav-server";
import { required } from "../../../tests/support/required";
import { startSyncApps } from "../../../tests/support/sync/apps";

/**
 * The result is awaited and then ignored, so an attack may be synchronous or return a promise.
 */
type Attack = (remote: TamperedRemote, elsewhere: WebDavServer) => unknown;

const DAMAGED = "网盘中的作品未通过完整性校验";
const FAILED = "同步未完成";
const OUTSIDE = ["../../x.md", "/x.md", "a\\..\\..\\x.md", "__proto__/x.md"];
/**
 * These paths don't climb out of the work's folder, yet each is refused with the DAMAGED message.
 */
const LOCAL_ONLY = ["conversation.json", "transactions/x.md", "agent/x.md"];

const ATTACKS: readonly (readonly [name: string, refusal: string, Attack])[] = [
  // Such a revision or commit is no record at all, and is left out without a word.
  ...OUTSIDE.map((path) => [path, "", adding(path)] as const),
  ...LOCAL_ONLY.map((path) => [path, DAMAGED, adding(path)] as const),
  ["a work whose id leaves the folder", "长篇清单", (remote) => remote.renameWork("../../x")],
  [
    "a text under another's hash",
    DAMAGED,
    (remote) => remote.addFile("x.md", "伪造", hashOf("真")),
  ],
  ["a changed pack", DAMAGED, (remote) => remote.replaceIn("objects", "新稿", "伪造")],
  ["a changed commit", "", (remote) => remote.replaceIn("devices", "灯塔", "伪造")],
  [
    "everything is redirected to another host",
    "网盘重定向地址不安全",
    ({ server }, { endpoint }) =>
      server.intercept((_, response) => response.writeHead(307, { location: endpoint }).end()),
  ],
  [
    "packs are redirected to another host",
    DAMAGED,
    ({ server }, elsewhere) => {
      elsewhere.intercept((_, response) => response.end("伪造"));
      // Only requests for packs are sent elsewhere. The rest are served as usual, so b gets as far
      // as reading the new commit before it meets the redirect.
      server.intercept(({ url = "" }, response, serve) => {
        if (url.includes("/objects/"))
          response.writeHead(302, { location: elsewhere.endpoint }).end();
        else serve();
      });
    },
  ],
  ["a listing that leaves the folder", FAILED, (remote) => remote.list(["../../../x"])],
  ["a listing on another host", FAILED, (remote, { endpoint }) => remote.list([endpoint])],
  ["a long listing", FAILED, (remote) => remote.list(Array.from({ length: 100_000 }, (_, n) => n))],
  ["a huge listing", "同步文件超过安全读取限制", (remote) => remote.list([" ".repeat(2 ** 25)])],
];

describe("a damaged or hostile storage changes nothing, and no other host gets the password", () => {
  test.each(ATTACKS)("%s", { timeout: 60_000 }, async (_, refusal, attack) => {
    const { server, spaceId, a, b } = await startSyncApps();
    const elsewhere = await startWebDavServer();
    onTestFinished(() => elsewhere.close());
    await a.write("long", "灯塔", "旧稿");
    await a.sync();
    await b.sync();
    // b has synced 旧稿 by now and not this draft, so its next sync has something to fetch from the
    // altered storage.
    a.state.updateDocument("新稿");
    const { deviceId } = await a.sync();
    const before = contentsOf(b.device.disk);
    // Shows that the snapshot really contains the story; without this, comparing two snapshots
    // that missed it would prove nothing.
    expect(Object.values(before)).toContain("旧稿");

    await attack(new TamperedRemote(server, spaceId, deviceId), elsewhere);
    // A sync may report issues or reject as a whole. Both outcomes become one string, so a single
    // check serves all rows.
    const shown = await b.sync().then(
      ({ issues }) => issues.map(({ message }) => message).join(),
      (failure: Error) => failure.message,
    );
    expect(shown).toContain(refusal);
    await expect(b.initializeFrom(a)).rejects.toThrow();
    expect(contentsOf(b.device.disk)).toEqual(before);
    // Requests to the other host are allowed, but none may carry an authorization header.
    expect(elsewhere.requests.filter(({ authorization }) => authorization)).toEqual([]);
  });
});

function adding(path: string): Attack {
  return (remote) => remote.addFile(path, "伪造");
}

/** Rewrites what one device has published, with all hashes in order unless it says otherwise. */
class TamperedRemote {
  private readonly device: string;

  constructor(
    readonly server: WebDavServer,
    private readonly spaceId: string,
    deviceId: string,
  ) {
    this.device = deviceFolder(spaceId, deviceId);
  }

  /**
   * With the default hash the added file is consistent all the way up, so only its path can be
   * refused. Passing the hash of another text makes the content itself disagree. The new commit
   * keeps just the first item of the old one.
   */
  async addFile(path: string, text: string, hash = hashOf(text)): Promise<void> {
    const reference = await this.store(text, hash);
    const { commit, key, revision } = await this.published();
    const files = { ...revision.files, [path]: reference };
    await this.publish({ ...commit, items: { [key]: { ...revision, files } } });
  }

  /**
   * The id also stands inside the texts, so each is read from its pack, rewritten and stored under
   * new hashes. The item's key, its id and its files then agree, and only the id itself is left to
   * object to.
   */
  async renameWork(id: string): Promise<void> {
    const { commit, revision } = await this.published();
    const files: Record<string, SyncFileRef> = {};
    for (const [path, { hash, pack }] of Object.entries(revision.files ?? {})) {
      const text = JSON.parse(await this.read(packPath(this.spaceId, pack))).files[hash];
      files[path] = await this.store(text.replaceAll(revision.id, id));
    }
    await this.publish({ ...commit, items: { [`long-book:${id}`]: { ...revision, id, files } } });
  }

  /**
   * Changes the first occurrence in each JSON file below the folder and leaves file names and
   * recorded hashes as they were, so content and hash no longer match.
   */
  async replaceIn(folder: string, text: string, forgery: string): Promise<void> {
    const root = `${spaceFolder(this.spaceId)}/${folder}`;
    for (const name of await readdir(this.onDisk(root), { recursive: true })) {
      if (!name.endsWith(".json")) continue;
      const path = `${root}/${name}`;
      await this.write(path, (await this.read(path)).replace(text, forgery));
    }
  }

  /**
   * Answers PROPFIND, the WebDAV method for listing a folder, with a made-up 207 response. Other
   * methods are passed on, so files can still be read.
   */
  list(names: readonly (string | number)[]): void {
    const entries = names.map((name) => `<response><href>${name}</href></response>`);
    this.server.intercept(({ method }, response, serve) => {
      if (method !== "PROPFIND") serve();
      else response.writeHead(207).end(`<multistatus>${entries.join("")}</multistatus>`);
    });
  }

  private async write(path: string, text: string): Promise<void> {
    await mkdir(dirname(this.onDisk(path)), { recursive: true });
    await writeFile(this.onDisk(path), text);
  }

  /**
   * Follows the same chain as a reader: head.json gives the sequence and hash that lead to the
   * commit. Taking the first item is enough because device a has written a single work.
   */
  private async published() {
    const head = parse(syncHeadSchema, JSON.parse(await this.read(`${this.device}/head.json`)));
    const text = await this.read(commitPath(this.device, head.sequence, head.hash));
    const commit = parse(syncCommitSchema, JSON.parse(text));
    const [key, revision] = required(Object.entries(commit.items)[0]);
    return { commit, key, revision };
  }

  /** In a group of its own, so that no honest commit is taken in its place. */
  private async publish(commit: object): Promise<void> {
    const sequence = 1000;
    const text = JSON.stringify({ ...commit, sequence });
    // The hash covers the text with the new sequence in it, so the sequence has to be set before
    // hashing. The commit's path and the head then both carry this hash.
    const hash = hashOf(text);
    await this.write(commitPath(this.device, sequence, hash), text);
    const head = JSON.stringify({ schemaVersion: 1, hash, sequence });
    await this.write(`${this.device}/head.json`, head);
  }

  /**
   * The text is filed under the given hash, while the pack is named by the hash of its own full
   * content. A false text hash therefore still sits in a pack that matches its name.
   */
  private async store(text: string, hash = hashOf(text)): Promise<SyncFileRef> {
    const pack = JSON.stringify({ schemaVersion: 1, files: { [hash]: text } });
    await this.write(packPath(this.spaceId, hashOf(pack)), pack);
    return { hash, pack: hashOf(pack) };
  }

  private read(path: string): Promise<string> {
    return readFile(this.onDisk(path), "utf8");
  }

  /**
   * Goes to the server's folder on the disk and not through HTTP, so interceptors have no effect
   * on these reads and writes.
   */
  private onDisk(path: string): string {
    return join(this.server.folder, "QuillmereSync", path);
  }
}

function hashOf(text: string): string {
  return createHash("sha256").update(text).digest("hex");
}

/** Every file and secret of the device, but for sync's own records and its cache of packs. */
function contentsOf({ root, secrets }: MemoryDisk): Record<string, string> {
  // Walks the tree of folders, where a string is a file's content and anything else a subfolder. A
  // file x.md in folder a becomes the pair "a/x.md" and its text.
  const filesIn = (folder: typeof root, path: string): [string, string][] =>
    [...folder].flatMap(([name, child]) =>
      typeof child === "string" ? [[path + name, child]] : filesIn(child, `${path}${name}/`),
    );
  // A refused sync may still update sync's own record and its packs, so these are left out of the
  // comparison. Other paths stay in it, including device-sync-conversations.json, which the
  // pattern doesn't match.
  const files = filesIn(root, "").filter(([path]) => !/device-sync(\.json|-packs\/)/.test(path));
  return Object.fromEntries([...files, ...secrets]);
}
