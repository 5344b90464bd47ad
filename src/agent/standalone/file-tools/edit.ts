/*
 * Replaces exact pieces of text in one file and reports the change as a diff. Arguments are first
 * brought into one shape, then checked, and the path is resolved before the file is queued.
 * Reading, matching and writing happen as one queued operation, and its normalized texts before
 * and after feed the description of the edit.
 */
import { type Static, Type } from "typebox";
import type { FileSystem } from "@/agent/standalone/environment/file-system";
import type { FileError } from "@/agent/standalone/results/errors";
import type { Result } from "@/agent/standalone/results/result";
import { list, parsedJson } from "@/agent/transport/http/json-values";
import { isRecord } from "@/domain/core/is-record";
import { describeEdit, type EditDetails } from "./edit-details";
import { assertNotAborted, type ExecutionTool, textResult } from "./execution-tool";
import { withFileMutationQueue } from "./mutation-queue";
import { resolveToolPath } from "./paths";
import { type EditedText, editFileText } from "./text-edits";

const parameters = Type.Object({
  path: Type.String({ description: "Path to the file to edit (relative or absolute)" }),
  edits: Type.Array(
    Type.Object({
      oldText: Type.String({
        description:
          "Exact text for one targeted replacement. It must be unique in the original file and must not overlap with any other edits[].oldText in the same call.",
      }),
      newText: Type.String({ description: "Replacement text for this targeted edit." }),
    }),
    {
      description:
        "One or more targeted replacements. Each edit is matched against the original file, not incrementally. Do not include overlapping or nested edits. If two changes touch the same block or nearby lines, merge them into one edit instead.",
    },
  ),
});

type EditArguments = Static<typeof parameters>;

export function createEditTool(): ExecutionTool<EditArguments, EditDetails> {
  return {
    name: "edit",
    label: "edit",
    description:
      "Edit a single file using exact text replacement. Every edits[].oldText must match a unique, non-overlapping region of the original file. If two changes affect the same block or nearby lines, merge them into one edit instead of emitting overlapping edits. Do not include large unchanged regions just to connect distant changes.",
    parameters,
    prepareArguments: prepareEditArguments,
    async execute(_toolCallId, args, signal, _onUpdate, { env }) {
      validateEditInput(args);
      const { path, edits } = args;
      const resolved = await resolveToolPath(env, path, signal);
      // The queue must cover the reading as well as the writing. Otherwise two calls could start
      // from the same text, and the later write would drop the earlier change.
      const edit = () => editFile(env, resolved, args, signal);
      const { baseContent, newContent } = await withFileMutationQueue(env, resolved, edit);
      const report = `Successfully replaced ${edits.length} block(s) in ${path}.`;
      // Both texts have "\n" for every line break, so the line endings of the file never show up
      // as changes.
      return textResult(report, describeEdit(path, baseContent, newContent));
    },
  };
}

/** Models also send the edits as JSON text, or a single one beside the path. */
export function prepareEditArguments(raw: unknown): unknown {
  // What is not a record comes back as it is; nothing is thrown here.
  if (!isRecord(raw)) return raw;
  const parsed = typeof raw.edits === "string" ? parsedJson(raw.edits) : undefined;
  // Text that does not parse to an array leaves the arguments as they were.
  const given = Array.isArray(parsed) ? { ...raw, edits: parsed } : raw;
  const { oldText, newText, ...others }: typeof raw = given;
  if (typeof oldText !== "string" || typeof newText !== "string") return given;
  // A loose pair goes after the edits already given: a path with oldText "a" and newText "b" gets
  // a last entry holding that pair, and the loose fields are gone from the top level.
  return { ...others, edits: [...list(others.edits), { oldText, newText }] };
}

function validateEditInput({ edits }: EditArguments): void {
  // Runs before the path is resolved, so an empty list fails without touching the environment.
  if (Array.isArray(edits) && edits.length > 0) return;
  throw new Error("Edit tool input is invalid. edits must contain at least one replacement.");
}

async function editFile(
  env: FileSystem,
  resolved: string,
  { path, edits }: EditArguments,
  signal: AbortSignal | undefined,
): Promise<EditedText> {
  assertNotAborted(signal);
  const { kind } = orAccessError(await env.fileInfo(resolved, signal), path);
  // Any kind but these two is refused before its content is read.
  if (kind !== "file" && kind !== "symlink") {
    throw new Error(`Could not edit file: ${path}. Path is not a file.`);
  }
  const text = orAccessError(await env.readTextFile(resolved, signal), path);
  // The last check before the write: an abort seen here leaves the file as it was.
  assertNotAborted(signal);
  const edited = editFileText(text, edits, path);
  orAccessError(await env.writeFile(resolved, edited.fileText, signal), path);
  // The file has changed by now, so an abort seen here fails the call but does not undo the edit.
  assertNotAborted(signal);
  return edited;
}

/**
 * The message names the path as the caller gave it, not the resolved one, and carries the error
 * code; the full error stays in `cause`.
 */
function orAccessError<Value>(result: Result<Value, FileError>, path: string): Value {
  if (result.ok) return result.value;
  const cause = result.error;
  throw new Error(`Could not edit file: ${path}. Error code: ${cause.code}.`, { cause });
}
