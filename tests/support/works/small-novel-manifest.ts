/*
 * Builds the long book's manifest with the id that the index of the small novel holds as its
 * bookId, and with the same timestamp, so that the two can be stored as a pair.
 */
import { parse } from "@/domain/core/schema";
import {
  emptyLongResourceBindings,
  type LongProjectManifest,
  LongProjectManifestSchema,
} from "@/domain/novels/long-manifest";
import { WRITTEN_AT } from "./small-novel";

/** The manifest that stands beside the index of `smallNovel`. */
export function smallNovelManifest(): LongProjectManifest {
  // The empty bindings are spread before the dates and the index file, so these would win over a
  // binding of the same name.
  return parse(LongProjectManifestSchema, {
    schemaVersion: 1,
    kind: "quillmere.long-book",
    id: "longbook_small",
    title: "守塔人",
    bookType: "long",
    genre: "奇幻",
    status: "editing",
    ...emptyLongResourceBindings(),
    createdAt: WRITTEN_AT,
    updatedAt: WRITTEN_AT,
    workspaceIndexFile: {
      id: "file_long-workspace-index",
      path: "long/index.json",
      updatedAt: WRITTEN_AT,
    },
  });
}
