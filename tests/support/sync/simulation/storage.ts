/*
 * Answers the sync code's HTTP requests from maps in memory and spoils some of them on the roll of
 * the dice. A request comes with an optional network fault, which decides whether it is carried
 * out, in full, in part or later, and whether an answer comes back. Requests that are carried out
 * share one path, which first lets the chosen host fault strike and then acts on the files and
 * folders. Replaced heads and earlier listings are remembered on the way, so that later answers
 * can be stale.
 */
import type { HttpRequest, HttpResponse } from "@/platform/platform";
import type { Dice } from "../../walk/dice";
import { wordsIn } from "../../walk/inspection";
import type { WebDavAccount } from "../apps";

/** What the network does to one request. */
export type RequestFault =
  "never arrives" | "is refused" | "loses its answer" | "is cut" | "arrives after the app gave up";

/** What a poor host does now and then, without any error. */
export type HostFault =
  | "loses a file"
  | "damages a file"
  | "brings back an old head"
  | "answers with an old head"
  | "lists too little";

/** In how many of a thousand requests. */
const HOST_FAULT_RATES: Readonly<Record<HostFault, number>> = {
  "loses a file": 4,
  "damages a file": 4,
  "brings back an old head": 10,
  "answers with an old head": 80,
  "lists too little": 300,
};

/** A WebDAV server in memory. Like some real ones, it keeps what it got of a cut upload. */
export class MemoryWebDav implements WebDavAccount {
  readonly endpoint = "https://dav.example.com/";
  readonly username = "author";
  readonly password = "secret";
  readonly files = new Map<string, string>();
  /** Every word that was ever stored. */
  readonly words = new Set<string>();
  hostFault: HostFault | null = null;
  private readonly folders = new Set([""]);
  private readonly oldHeads = new Map<string, string>();
  private readonly oldListings = new Map<string, readonly string[]>();
  private underway: (() => void)[] = [];

  constructor(
    private readonly dice: Dice,
    private readonly log: string[],
  ) {}

  answer(url: string, request: HttpRequest, fault?: RequestFault): HttpResponse {
    const { method = "GET" } = request;
    const body = typeof request.body === "string" ? request.body : "";
    // Without its trailing slash a folder has one key: "/a/" becomes "/a", and the root "/"
    // becomes "", which is among the folders from the start.
    const path = new URL(url).pathname.replace(/\/$/, "");
    switch (fault) {
      case undefined:
        return this.serve(method, path, body);
      case "is refused":
        return new Response("", { status: 503, headers: { "Retry-After": "60" } });
      case "is cut":
        if (method !== "PUT") return cutOff(this.serve(method, path, body));
        // The half text replaces the whole file, and an odd length is rounded down: of 5
        // characters, 2 are stored.
        this.serve(method, path, body.slice(0, body.length / 2));
        break;
      case "loses its answer":
        this.serve(method, path, body);
        break;
      case "arrives after the app gave up":
        this.underway.push(() => this.serve(method, path, body));
        break;
      case "never arrives":
        break;
    }
    // The app gets the same error whether its request was carried out, will be later, or never
    // was, so it cannot tell these apart.
    throw new TypeError("Network request failed");
  }

  /**
   * Runs the requests in the order in which they were sent, but on the files as they are now, so a
   * late PUT can overwrite a newer text.
   */
  deliverLateRequests(): void {
    for (const deliver of this.underway) deliver();
    this.underway = [];
  }

  private serve(method: string, path: string, body: string): Response {
    const { files, folders } = this;
    const empty = (status: number) => new Response("", { status });
    // Host faults strike before the method is looked at, so a GET can already miss the very file
    // that it asks for.
    if (this.happens("loses a file")) files.delete(this.pickFile("loses"));
    if (this.happens("damages a file")) files.set(this.pickFile("damages"), "\0\0");
    if (this.happens("brings back an old head")) {
      const [name, text] = this.dice.pick([...this.oldHeads]) ?? [];
      if (name && text && files.has(name)) files.set(name, text);
    }
    const oldHead = this.oldHeads.get(path);
    if (method === "GET" && oldHead && this.happens("answers with an old head")) {
      return new Response(oldHead);
    }
    if (method === "GET") return files.has(path) ? new Response(files.get(path)) : empty(404);
    if (method === "PROPFIND") return folders.has(path) ? this.listing(path) : empty(404);
    if (method === "DELETE") return empty(files.delete(path) ? 200 : 404);
    if (!folders.has(parentOf(path))) return empty(409);
    if (method === "PUT") this.store(path, body);
    else if (folders.has(path)) return empty(405);
    else folders.add(path);
    return empty(201);
  }

  private store(path: string, text: string): void {
    const replaced = this.files.get(path);
    // A first upload leaves no old head. After the uploads A, B and C, the old head is B.
    if (path.endsWith("head.json") && replaced !== undefined) this.oldHeads.set(path, replaced);
    this.files.set(path, text);
    for (const word of wordsIn(text)) this.words.add(word);
  }

  private listing(folder: string): Response {
    const current = [...this.folders, ...this.files.keys()].filter(
      (path) => path !== "" && parentOf(path) === folder,
    );
    const old = this.oldListings.get(folder);
    const members = old && this.happens("lists too little") ? old : current;
    // Keeps what was answered, not what is current, so the same old listing can come again until a
    // roll lets the current one through.
    this.oldListings.set(folder, members);
    const entries = members.map((path) => `<response><href>${path}</href></response>`);
    return new Response(`<multistatus>${entries.join("")}</multistatus>`, { status: 207 });
  }

  private pickFile(fault: string): string {
    const names = [...this.files.keys()].filter((name) => !name.endsWith("space.json"));
    const name = this.dice.pick(names) ?? "";
    this.log.push(`  the storage ${fault} ${name}`);
    return name;
  }

  /**
   * The kind is compared first, so a fault that is not chosen uses up no dice. A rate of 80
   * strikes on the rolls 0 to 79.
   */
  private happens(fault: HostFault): boolean {
    return fault === this.hostFault && this.dice.below(1000) < HOST_FAULT_RATES[fault];
  }
}

/**
 * "/a/b" gives "/a", while "/a" and "" both give "", so a listing of the root has to leave out the
 * root itself.
 */
function parentOf(path: string): string {
  return path.slice(0, path.lastIndexOf("/"));
}

function cutOff({ status }: Response): Response {
  const start = (stream: ReadableStreamDefaultController) => {
    stream.enqueue(new TextEncoder().encode("{"));
    stream.error(new TypeError("terminated"));
  };
  return new Response(new ReadableStream({ start }), { status });
}
