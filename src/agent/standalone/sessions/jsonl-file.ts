// Reads, writes and repairs one session file. The callers hold the file's lock.
import type { FileSystem } from "@/agent/standalone/environment/file-system";
import {
  encodeHeader,
  encodeMutation,
  metadataFromHeader,
  parseHeader,
  parseMutation,
  type SessionHeader,
  type SessionMetadata,
} from "./codec";
import type { SessionMutation } from "./entries";
import { fileResult, invalidFile, JsonlDecodeError, SessionError } from "./errors";
import { SessionState } from "./state";

export interface LoadedSession {
  readonly metadata: SessionMetadata;
  readonly state: SessionState;
}

/** Replays the file. Only a torn last line is repaired; any other damage leaves it untouched. */
export async function readSessionFile(fs: FileSystem, path: string): Promise<LoadedSession> {
  // Readers of this function get either a state that matches the file line by line, or an
  // exception.
  const text = await readText(fs, path);
  const lines = text.split("\n");
  // A finished file ends in a line feed, which split turns into an empty last piece. An empty file
  // ends up with no lines, and headerOf refuses it.
  if (lines.at(-1) === "") lines.pop();
  // The header is checked before any repair, so a file with a bad one isn't written to.
  const metadata = await readMetadata(fs, path, headerOf(path, lines[0]));
  const state = new SessionState();
  for (const [index, line] of lines.slice(1).entries()) {
    const lineNumber = index + 2;
    const decoded = parseMutation(line);
    if (decoded.ok) {
      replay(state, decoded.value, path, lineNumber);
    } else if (lineNumber === lines.length && decoded.error.kind === "syntax") {
      // Earlier lines are already replayed into `state`, so dropping the torn one makes file and
      // state agree again.
      await replaceLines(fs, path, lines.slice(0, -1));
      return { metadata, state };
    } else {
      // An object cut short has lost its closing brace and is no JSON. A last line that parses but
      // has the wrong shape, such as "[]", is therefore not a torn write and is refused.
      throw invalidFile(path, lineNumber, decoded.error);
    }
  }
  if (!text.endsWith("\n")) {
    // The last line is complete but for its line feed. Without this the next append would continue
    // on the same line and spoil both entries.
    const context = `Failed to repair unterminated session tail ${path}`;
    fileResult(await fs.appendFile(path, "\n"), context);
  }
  return { metadata, state };
}

function headerOf(path: string, line: string | undefined): SessionHeader {
  // Covers an empty file, where the line is undefined, and a blank first line.
  if (!line) throw invalidFile(path, 1, new JsonlDecodeError("schema", "is missing a header"));
  const header = parseHeader(line);
  if (!header.ok) throw invalidFile(path, 1, header.error);
  return header.value;
}

function replay(state: SessionState, mutation: SessionMutation, path: string, line: number): void {
  try {
    state.applyMutation(mutation);
  } catch (failure) {
    // Only a refused mutation is blamed on the line. Other failures pass unchanged, so they aren't
    // mistaken for damage in the file.
    const isRefusal = failure instanceof SessionError && failure.code === "invalid_entry";
    throw isRefusal ? invalidFile(path, line, failure) : failure;
  }
}

/** The file appears only when nothing can fail any more: a remnant would block its id for good. */
export function createSessionFile(
  fs: FileSystem,
  path: string,
  header: SessionHeader,
  mutations: readonly SessionMutation[],
): Promise<LoadedSession> {
  return publishFileAtomically(fs, path, async (temporaryPath) => {
    const written = await fs.writeFile(temporaryPath, encodeHeader(header));
    fileResult(written, `Failed to initialize session ${path}`);
    const state = new SessionState();
    for (const mutation of mutations) {
      await appendMutation(fs, temporaryPath, mutation);
      state.applyMutation(mutation);
    }
    // The file information is read before the rename, while a failure can still be undone. The
    // final path then replaces the temporary one in the metadata.
    return { metadata: { ...(await readMetadata(fs, temporaryPath, header)), path }, state };
  });
}

export async function appendMutation(fs: FileSystem, path: string, mutation: SessionMutation) {
  const context = `Failed to append session ${path}`;
  fileResult(await fs.appendFile(path, encodeMutation(mutation)), context);
}

/** Cuts off what a failed append left behind: nothing, a part of its line, or all of it. */
export async function truncateToState(fs: FileSystem, path: string, state: SessionState) {
  const pieces = (await readText(fs, path)).split("\n");
  // Two mutations make nextSequence 3. An intact file then splits into 4 pieces, the last one
  // empty. A torn third mutation also gives 4, but the last isn't empty; a complete one gives 5.
  // Both are cut back to 3 lines.
  const lineCount = state.nextSequence; // the header, and one line for each mutation
  const isIntact = pieces.length === lineCount + 1 && pieces.at(-1) === "";
  if (!isIntact) await replaceLines(fs, path, pieces.slice(0, lineCount));
}

function replaceLines(fs: FileSystem, path: string, lines: readonly string[]): Promise<void> {
  return publishFileAtomically(fs, path, async (temporaryPath) => {
    const written = await fs.writeFile(temporaryPath, `${lines.join("\n")}\n`);
    fileResult(written, `Failed to stage torn-tail repair ${path}`);
  });
}

async function publishFileAtomically<Value>(
  fs: FileSystem,
  path: string,
  write: (temporaryPath: string) => Promise<Value>,
): Promise<Value> {
  // The name is fixed, so two writers of one path would collide here; the file's lock prevents
  // that. A leftover from an earlier run is replaced, as `write` begins with writeFile.
  const temporaryPath = `${path}.tmp`;
  try {
    const written = await write(temporaryPath);
    // The commit point.
    fileResult(await fs.renameFile(temporaryPath, path), `Failed to publish staged file ${path}`);
    return written;
  } catch (failure) {
    await fs.remove(temporaryPath, { force: true }); // if this fails too, listings skip the file
    throw failure;
  }
}

async function readText(fs: FileSystem, path: string): Promise<string> {
  return fileResult(await fs.readTextFile(path), `Failed to read session ${path}`);
}

async function readMetadata(fs: FileSystem, path: string, header: SessionHeader) {
  const info = fileResult(await fs.fileInfo(path), `Failed to read session metadata ${path}`);
  return metadataFromHeader(header, path, info.mtimeMs);
}
