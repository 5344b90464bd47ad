// Where session files lie: <sessions root>/<working directory>/<creation time>_<id>.jsonl
import type { FileInfo, FileSystem } from "@/agent/standalone/environment/file-system";
import { metadataFromHeader, parseHeader, type SessionMetadata } from "./codec";
import { fileResult, SessionError } from "./errors";

export interface SessionsLocation {
  readonly fs: FileSystem;
  readonly sessionsRoot: string;
}

export interface SessionListOptions {
  /** Only the sessions of this working directory. */
  readonly cwd?: string;
}

const EXTENSION = ".jsonl";

export function validateSessionId(id: string): void {
  // The optional group lets a single character pass. A separator can't match, so "../x" fails and
  // an id stays one part of a file name.
  if (/^[A-Za-z0-9]([A-Za-z0-9._-]*[A-Za-z0-9])?$/.test(id)) return;
  throw new SessionError(
    "invalid_payload",
    "Session id must be non-empty, contain only alphanumeric characters, '-', '_', and '.', and start and end with an alphanumeric character",
  );
}

export function jsonlSessionDirectoryName(absoluteCwd: string): string {
  // One leading separator is dropped and the remaining separators and colons become dashes:
  // "/home/ann/novel" gives "--home-ann-novel--".
  return `--${absoluteCwd.replace(/^[/\\]/, "").replace(/[/\\:]/g, "-")}--`;
}

export function sessionFileName(createdAt: number, id: string): string {
  // Colons and dots of the time become dashes: createdAt 0 with id "one" gives
  // "1970-01-01T00-00-00-000Z_one.jsonl". The id comes last, which is what sessionIdExists relies
  // on.
  return `${new Date(createdAt).toISOString().replace(/[:.]/g, "-")}_${id}${EXTENSION}`;
}

export async function resolveRoot({ fs, sessionsRoot }: SessionsLocation): Promise<string> {
  const context = `Failed to resolve sessions root ${sessionsRoot}`;
  return fileResult(await fs.absolutePath(sessionsRoot), context);
}

export async function resolveCwd(fs: FileSystem, cwd: string): Promise<string> {
  return fileResult(await fs.absolutePath(cwd), `Failed to resolve session cwd ${cwd}`);
}

export async function sessionDirectory(fs: FileSystem, root: string, absoluteCwd: string) {
  const joined = await fs.joinPath([root, jsonlSessionDirectoryName(absoluteCwd)]);
  return fileResult(joined, `Failed to resolve sessions directory for ${absoluteCwd}`);
}

/** By the end of the file names, so "y" counts as taken beside "x_y". */
export async function sessionIdExists(fs: FileSystem, directory: string, id: string) {
  const files = await sessionFiles(fs, directory);
  return files.some(({ name }) => name.endsWith(`_${id}${EXTENSION}`));
}

/** The last modified first. A file without a valid header is left out. */
export async function listJsonlSessionMetadata(
  location: SessionsLocation,
  options: SessionListOptions = {},
): Promise<SessionMetadata[]> {
  const { fs } = location;
  const found: SessionMetadata[] = [];
  for (const directory of await jsonlSessionDirectories(location, options)) {
    for (const { path, mtimeMs } of await sessionFiles(fs, directory)) {
      // The header is the first line, so one line is enough however long the session has grown.
      const lines = await fs.readTextLines(path, { maxLines: 1 });
      // An empty file may yield no line; the default hands parseHeader an empty text instead of
      // undefined. A failed read, unlike a bad header, ends the whole listing with an error.
      const [line = ""] = fileResult(lines, `Failed to read session header ${path}`);
      const header = parseHeader(line);
      if (header.ok) found.push(metadataFromHeader(header.value, path, mtimeMs));
    }
  }
  return found.sort((a, b) => b.modifiedAt - a.modifiedAt);
}

async function jsonlSessionDirectories(location: SessionsLocation, { cwd }: SessionListOptions) {
  const { fs } = location;
  const root = await resolveRoot(location);
  // This directory need not exist: entriesOf answers with an empty list for it.
  if (cwd !== undefined) return [await sessionDirectory(fs, root, await resolveCwd(fs, cwd))];
  // Only plain files are dropped, so an entry of some third kind is still looked into.
  return (await entriesOf(fs, root)).filter(({ kind }) => kind !== "file").map(({ path }) => path);
}

async function sessionFiles(fs: FileSystem, directory: string): Promise<FileInfo[]> {
  const entries = await entriesOf(fs, directory);
  // A staged file ends in ".jsonl.tmp" and so fails the extension test. That keeps unfinished
  // sessions out of listings and stops a leftover from making its id count as taken.
  return entries.filter(({ kind, name }) => kind !== "directory" && name.endsWith(EXTENSION));
}

async function entriesOf(fs: FileSystem, directory: string): Promise<FileInfo[]> {
  const exists = await fs.exists(directory);
  // Before the first session is created there may be no directory. That means no sessions, not a
  // failure, but a failed check is still thrown.
  if (!fileResult(exists, `Failed to check sessions directory ${directory}`)) return [];
  return fileResult(await fs.listDir(directory), `Failed to list sessions directory ${directory}`);
}
