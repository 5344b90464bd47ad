import type { LongCreateMeta } from "@/domain/agent/tools/long-vocabulary";
import { missingMeta } from "./request";

const TITLE_MAX_LENGTH = 256;

/** The title of a new worldbuilding item: the given one, or the heading that its text opens with. */
export function resolveItemTitle(meta: LongCreateMeta, content: string): string {
  const title = meta.title?.trim() || openingHeading(content);
  if (!title || title.length > TITLE_MAX_LENGTH) throw missingMeta("title");
  return title;
}

function openingHeading(content: string): string | undefined {
  const lines = content.replace(/^\uFEFF/, "").split(/\r?\n/);
  const firstLine = lines.find((line) => /\S/.test(line)) ?? "";
  const text = /^[ \t]{0,3}#([ \t].*)$/.exec(firstLine)?.[1];
  return text?.replace(/[ \t]#+[ \t]*$/, "").trim();
}
