import * as v from "valibot";
import { isRecord } from "@/domain/core/is-record";
import { grouped } from "@/domain/core/lists/grouped";
import { parse } from "@/domain/core/schema";
import { syncEqual } from "@/domain/sync/canonical-json";
import type { AtomicFileWriter } from "@/storage/files/atomic-file-writer";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import type { CreateOperationId } from "@/storage/files/operation-ids";

/** A map of up to this many files stays inside the record. A part may grow to twice as many. */
const PART_SIZE = 500;

type FileMap = Readonly<Record<string, unknown>>;

/** A run of a map's entries, in a file that never changes. */
interface Part {
  readonly name: string;
  /** Sorted. */
  readonly paths: readonly string[];
  readonly entries: FileMap;
}

const partNamesSchema = v.array(v.pipe(v.string(), v.regex(/^[\w-]+$/)));

export interface SplitJsonFileOptions {
  readonly backend: FileTreeBackend;
  readonly writer: AtomicFileWriter;
  readonly createOperationId: CreateOperationId;
}

/**
 * A JSON file whose long `files` maps lie beside it in parts, and are lists of the parts' names in
 * it. The sync metadata holds up to ten nearly equal maps of a long novel: as one text they would not
 * fit into a phone's memory, and every write would repeat them all.
 *
 * New parts are written first and unused ones deleted last, so a crash leaves a whole record.
 * Callers let only one call run at a time.
 */
export class SplitJsonFile {
  /** The parts of the record that was last read or written. */
  private stored: ReadonlySet<Part> = new Set();
  /** By the map's identity; valid while all its parts are stored. */
  private readonly partsByMap = new WeakMap<FileMap, readonly Part[]>();

  constructor(
    private readonly path: string,
    private readonly partsFolder: string,
    private readonly options: SplitJsonFileOptions,
  ) {}

  async read(): Promise<unknown> {
    const holders: Record<string, unknown>[] = [];
    const record: unknown = JSON.parse(await this.options.backend.read(this.path), (_, value) => {
      if (Array.isArray(value?.files)) holders.push(value);
      return value;
    });
    const parts = new Map<string, Part>();
    // Equal maps become one object again, which is checked once and compared by identity.
    const maps = new Map<string, FileMap>();
    for (const holder of holders) {
      const names = parse(partNamesSchema, holder.files);
      const map = maps.get(names.join()) ?? (await this.readMap(names, parts));
      maps.set(names.join(), map);
      holder.files = map;
    }
    this.stored = new Set(parts.values());
    return record;
  }

  async write(record: unknown): Promise<void> {
    const { backend, writer } = this.options;
    const used = new Set<Part>();
    const text = JSON.stringify(record, (name, value: unknown) => {
      const parts = name === "files" && isRecord(value) ? this.partsOf(value, used) : null;
      return parts?.map((part) => part.name) ?? value;
    });
    const added = [...used].filter((part) => !this.stored.has(part));
    for (const part of added) {
      const path = this.pathOf(part.name);
      await writer.stage(path, path, JSON.stringify(part.entries));
    }
    if (added.length > 0) await backend.flush(added.map(({ name }) => this.pathOf(name)));
    await writer.write(this.path, text); // commit point
    this.stored = used;
    await this.deleteUnusedParts().catch(() => {}); // the next write tries again
  }

  /** Adds its parts to those that were `read`. */
  private async readMap(names: readonly string[], read: Map<string, Part>): Promise<FileMap> {
    const parts: Part[] = [];
    for (const name of names) parts.push(read.get(name) ?? (await this.readPart(name)));
    for (const part of parts) read.set(part.name, part);
    const map: FileMap = Object.assign({}, ...parts.map(({ entries }) => entries));
    this.partsByMap.set(map, parts);
    return map;
  }

  private async readPart(name: string): Promise<Part> {
    const entries: unknown = JSON.parse(await this.options.backend.read(this.pathOf(name)));
    if (!isRecord(entries)) throw new SyntaxError(`Expected a map in ${this.pathOf(name)}.`);
    return { name, paths: Object.keys(entries), entries };
  }

  /** Null for a short map. Adds the parts to `used`. */
  private partsOf(map: FileMap, used: Set<Part>): readonly Part[] | null {
    const known = this.partsByMap.get(map);
    const isStored = known?.every((part) => this.stored.has(part) || used.has(part));
    const parts = known && isStored ? known : this.split(map, [...this.stored, ...used]);
    if (parts === null) return null;
    this.partsByMap.set(map, parts);
    for (const part of parts) used.add(part);
    return parts;
  }

  private split(map: FileMap, existing: readonly Part[]): readonly Part[] | null {
    const paths = Object.keys(map).sort();
    if (paths.length <= PART_SIZE) return null;
    const byFirstPath = grouped(existing, ({ paths: [first] }) => first);
    return runsOf(paths, byFirstPath).map((run) => {
      const holdsRun = (part: Part) =>
        part.paths.length === run.length &&
        run.every((path) => syncEqual(part.entries[path], map[path]));
      const equal = byFirstPath.get(run[0])?.find(holdsRun);
      if (equal) return equal;
      const entries = Object.fromEntries(run.map((path) => [path, map[path]]));
      return { name: this.options.createOperationId(), paths: run, entries };
    });
  }

  private async deleteUnusedParts(): Promise<void> {
    const { backend } = this.options;
    const used = new Set(Array.from(this.stored, ({ name }) => this.pathOf(name)));
    for (const { path } of await backend.list(this.partsFolder)) {
      if (!used.has(path)) await backend.delete(path);
    }
  }

  private pathOf(name: string): string {
    return `${this.partsFolder}/${name}.json`;
  }
}

/** Cuts where stored parts begin. Cut by count, one new chapter would change all parts after it. */
function runsOf(paths: readonly string[], starts: { has(path: string): boolean }) {
  const runs: string[][] = [];
  const run: string[] = [];
  for (const path of paths) {
    if (run.length > 0 && starts.has(path)) runs.push(run.splice(0));
    if (run.push(path) === 2 * PART_SIZE) runs.push(run.splice(0, PART_SIZE));
  }
  return [...runs, run];
}
