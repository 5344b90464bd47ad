// Imports no test runner, so that the tests of the Android variant can use it too.
import type { RecordedRequest, ScriptedReply, StreamedReply } from "./server";

/** The two replies with which a model reads the open section of a book and replaces its text. */
export function rewriteOpenSection(content: string, first: StreamedReply = {}): ScriptedReply[] {
  const change = { content, allow_overwrite_existing: true, summary: "重写导语的开头" };
  return [
    (request) => ({ ...first, toolCalls: [{ name: "read", arguments: openSection(request) }] }),
    (request) => ({
      toolCalls: [{ name: "edit", arguments: { ...openSection(request), ...change } }],
    }),
  ];
}

function openSection({ body }: RecordedRequest) {
  const id = /section_id=(section_\w+)/.exec(JSON.stringify(body?.messages))?.[1];
  return { kind: "draft_section", id, document: "body" };
}
