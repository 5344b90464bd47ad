import { getHeapStatistics, setFlagsFromString } from "node:v8";
import { runInNewContext } from "node:vm";
import { collectLongWorkspaceFileReferences } from "@/domain/novels/files/references";
import type { DeviceFiles, Digests, HttpFetch } from "@/platform/platform";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import { startWebDavServer, type WebDavServer } from "../preview/webdav-server";
import { FaultyDevice } from "../tests/support/disk/faulty-device";
import { utf8Files } from "../tests/support/disk/utf8-files";
import { trustingFetch } from "../tests/support/servers/trusting-fetch";
import { SyncApp } from "../tests/support/sync/apps";
import { generatedChapterText, generatedNovel } from "../tests/support/works/novel";
import { writeOpenNovel } from "../tests/support/works/open-novel";
import { smallNovelManifest } from "../tests/support/works/small-novel-manifest";
import { returningFiles, watchThread } from "./longest-stretch";
import type { Bench } from "./run";

const CHAPTERS = 3000;
const MB = 1e6;

// The first `Headers` loads Node's fetch, which compiles its unused parser: WebAssembly needs the JIT.
process.on("unhandledRejection", (failure) => {
  if (!String(failure).includes("WebAssembly")) throw failure;
});

/**
 * Two whole apps and a real WebDAV server, with a novel of 3,000 chapters. A first sync happens only
 * once, so each step is measured once and the bench prints a table of its own.
 */
const sync: Bench = async () => {
  const server = await startWebDavServer();
  const [a, b] = [new MeasuredApp(server), new MeasuredApp(server)];
  const novelBytes = await writeNovel(a);
  const emptyHeap = liveHeap();
  await b.join("乙", await a.join("甲", null));

  const rows: Record<string, object> = {};
  rows["first upload"] = await a.measure(() => a.app.sync());
  const heapOfOne = liveHeap() - emptyHeap;
  rows["first download"] = await b.measure(() => b.app.sync());
  rows["status, nothing changed"] = await b.status();
  // The first edit also renews the chapter's time in the index, as all do but those within a minute.
  for (const round of [1, 2]) {
    a.app.state.updateDocument(`${a.app.state.document}灯灭了。`);
    rows[`upload of one chapter (${round})`] = await a.measure(() => a.app.sync());
    rows[`download of it (${round})`] = await b.measure(() => b.app.sync());
  }
  const heapOfEach = (liveHeap() - emptyHeap) / 2;
  const restarted = new MeasuredApp(server, b.device, b.files);
  await restarted.app.start();
  rows["status after a restart"] = await restarted.status();
  console.table(rows);
  console.table({
    "novel on disk (MB)": Math.round(novelBytes / MB),
    "live heap after the first upload, in novels": (heapOfOne / novelBytes).toFixed(1),
    "live heap of each app at the end, in novels": (heapOfEach / novelBytes).toFixed(1),
  });
  await server.close();
};

const NOTHING = {
  requests: 0,
  sentMB: 0,
  receivedMB: 0,
  hashedMB: 0,
  textsRead: 0,
  filesWritten: 0,
  writtenMB: 0,
};

class MeasuredApp {
  readonly app: SyncApp;
  private counts = { ...NOTHING };

  constructor(
    server: WebDavServer,
    readonly device = new FaultyDevice(),
    readonly files = returningFiles(utf8Files(device.platform.files)),
  ) {
    this.app = new SyncApp(server, device, {
      files: this.countedFiles(files),
      fetch: this.countedFetch(),
      digests: this.countedDigests(device.platform.digests),
    });
  }

  async join(name: string, spaceId: string | null): Promise<string> {
    return (await this.app.start()).join(name, spaceId);
  }

  status() {
    return this.measure(() => this.app.request({ operation: "status" }));
  }

  async measure(task: () => Promise<{ readonly issues: readonly unknown[] }>) {
    this.counts = { ...NOTHING };
    const cpu = process.cpuUsage();
    const { result, ms, longestMs } = await watchThread(task);
    const { issues } = result;
    if (issues.length > 0) throw new Error(JSON.stringify(issues).slice(0, 500));
    // On a busy machine only the processor's time compares between steps.
    const cpuMs = process.cpuUsage(cpu).user / 1000;
    const figures = { ms, cpuMs, longestMs, ...this.counts };
    return Object.fromEntries(
      Object.entries(figures).map(([name, value]) => [name, Math.round(value * 10) / 10]),
    );
  }

  private countedFiles(files: DeviceFiles): DeviceFiles {
    return {
      ...files,
      readText: (file) => {
        if (file.endsWith(".md")) this.counts.textsRead += 1;
        return files.readText(file);
      },
      writeText: (file, text) => {
        if (file.includes("/long-books/")) this.counts.filesWritten += 1;
        this.counts.writtenMB += Buffer.byteLength(text) / MB;
        return files.writeText(file, text);
      },
    };
  }

  private countedFetch(): HttpFetch {
    return async (url, request) => {
      this.counts.requests += 1;
      this.counts.sentMB += Buffer.byteLength(request?.body ?? "") / MB;
      // The server shares this process: a kept connection may time out while the app computes.
      const headers = { ...request?.headers, connection: "close" };
      const response = await trustingFetch(url, { ...request, headers });
      this.counts.receivedMB += Number(response.headers.get("content-length")) / MB;
      return response;
    };
  }

  private countedDigests(digests: Digests): Digests {
    return {
      sha256: (bytes) => {
        this.counts.hashedMB += bytes.length / MB;
        return digests.sha256(bytes);
      },
    };
  }
}

/** Every file has a text of its own, since sync stores equal texts once. Gives the size in bytes. */
async function writeNovel({ device, files }: MeasuredApp): Promise<number> {
  await device.platform.claimWorkspace();
  const novel = generatedNovel({ chapters: CHAPTERS, volumes: 30, recorded: CHAPTERS - 10 });
  const texts = Object.fromEntries([
    ...collectLongWorkspaceFileReferences(novel).map(({ id }) => [id, `# ${id}\n`] as const),
    ...novel.chapters.map(({ body }, at) => [body.id, generatedChapterText(at + 1)] as const),
  ]);
  await writeOpenNovel(files, { novel, documentId: `file_chapter_${CHAPTERS}:body`, texts });
  // Sync refuses a manifest whose time is not that of its index.
  const { bookId: id, updatedAt } = novel;
  const small = smallNovelManifest();
  const workspaceIndexFile = { ...small.workspaceIndexFile, updatedAt };
  await files.writeText(
    `quillmere-v1/${projectFilePath("long", id, "quillmere.json")}`,
    JSON.stringify({ ...small, id, updatedAt, workspaceIndexFile }),
  );
  return Buffer.byteLength([JSON.stringify(novel), ...Object.values(texts)].join(""));
}

function liveHeap(): number {
  setFlagsFromString("--expose-gc");
  runInNewContext("gc")();
  return getHeapStatistics().used_heap_size;
}

export default sync;
