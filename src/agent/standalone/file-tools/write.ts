/*
 * Replaces the whole content of a file. The path is resolved first, and the write then waits its
 * turn in the queue that edits of the same file use, so the two cannot interleave within one
 * environment.
 */
import { type Static, Type } from "typebox";
import { getOrThrow } from "@/agent/standalone/results/result";
import { assertNotAborted, type ExecutionTool, textResult } from "./execution-tool";
import { withFileMutationQueue } from "./mutation-queue";
import { resolveToolPath } from "./paths";
import { utf8ByteLength } from "./truncation";

const parameters = Type.Object({
  path: Type.String({ description: "Path to the file to write (relative or absolute)" }),
  content: Type.String({ description: "Content to write to the file" }),
});

export function createWriteTool(): ExecutionTool<Static<typeof parameters>, undefined> {
  return {
    name: "write",
    label: "write",
    description:
      "Write content to a file. Creates the file if it doesn't exist, overwrites if it does. Automatically creates parent directories.",
    parameters,
    async execute(_toolCallId, { path, content }, signal, _onUpdate, { env }) {
      const resolved = await resolveToolPath(env, path, signal);
      await withFileMutationQueue(env, resolved, async () => {
        // Checked inside the queue, since the signal may have fired while the call waited for its
        // turn.
        assertNotAborted(signal);
        getOrThrow(await env.writeFile(resolved, content, signal));
        assertNotAborted(signal);
      });
      // Counts UTF-8 bytes, not characters: "é" as one code point is 2.
      const report = `Successfully wrote ${utf8ByteLength(content)} bytes to ${path}`;
      return textResult(report, undefined);
    },
  };
}
