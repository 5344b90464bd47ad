import type { LongWorkspaceIndex } from "@/domain/novels/long-index";
import { parseLongWorkspaceIndex } from "@/domain/novels/rules/index-validation";
import { generatedNovel } from "../tests/support/works/novel";

/** A generated novel as the app has it: read from its text, with some chapters not yet recorded. */
export function storedNovel(chapters: number, unrecorded = 0): LongWorkspaceIndex {
  const novel = generatedNovel({
    chapters,
    volumes: chapters / 100,
    recorded: chapters - unrecorded,
  });
  return parseLongWorkspaceIndex(JSON.parse(JSON.stringify(novel)));
}
