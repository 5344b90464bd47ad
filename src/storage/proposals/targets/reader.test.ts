/*
 * Checks what the reader gives for targets of a small novel: the title, text and source of those
 * it can read, the message for those it refuses, and the bounds on the size of a text. Each case
 * calls novelRun for itself. The size test builds a second reader over the same storage, so it can
 * lower the limit without touching the one it got from the run.
 */
import { expect, test } from "vitest";
import type { LongTarget } from "@/domain/proposals/batches/novel-targets";
import { chapterTarget, objectTarget } from "@/domain/proposals/planning/long/targets";
import { projectFilePath } from "@/storage/files/layout/project-paths";
import { longMetaEdit, novelRun } from "../../../../tests/support/storage/staging";
import { AgentWorkspaceReader } from "./reader";

const NOVEL = "longbook_small";
const BODY = chapterTarget("chapter_6", "body");

test.each<[LongTarget, object]>([
  [chapterTarget("chapter_1", "body"), { title: "第1章 · body", readOnly: false }],
  [chapterTarget("chapter_3", "handoff"), { source: "markdown", readOnly: true }],
  [chapterTarget("chapter_4", "handoff"), { content: "file_chapter_4:handoff", readOnly: false }],
  [
    objectTarget("arc", "arc_1"),
    { source: "structure", content: "", metadataLines: ["title: 入京", "volume_id: volume_1"] },
  ],
  [objectTarget("beat", "beat_1"), { title: "伏笔触点 beat_1" }],
])("reads %j", async (target, expected) => {
  const read = await (await novelRun()).reader.read(NOVEL, target);
  expect(read).toMatchObject(expected);
  // The path is known inside the reader, but `read` strips it; only resolveForStorage hands it
  // out, as the size test uses.
  expect(read).not.toHaveProperty("projectRelativePath");
});

test.each<[LongTarget, string]>([
  [chapterTarget("chapter_9", "body"), "章卡不存在（chapter_9）"],
  [chapterTarget("chapter_1", "world_reveals"), "本章还没有世界观揭露文件"],
  [
    { workspaceType: "long", kind: "worldbuilding", id: "world_2", document: "content" },
    "世界观目标与当前分类格式不匹配。",
  ],
])("refuses %j", async (target, message) => {
  await expect((await novelRun()).text(target)).rejects.toThrow(message);
});

test("never presents a missing or an overlong text as read", async () => {
  const { storage, reader } = await novelRun();
  const { backend, writer } = storage.files;
  const { projectRelativePath = "" } = await reader.resolveForStorage(NOVEL, BODY);
  const path = projectFilePath("long", NOVEL, projectRelativePath);
  const limited = new AgentWorkspaceReader({
    backend,
    locks: storage.agent.locks,
    loadLongProject: (id) => storage.longProjects.load(id),
    contentLimit: 2,
  });

  await writer.write(path, "🌧🌧");
  // Each 🌧 takes two UTF-16 units but is one code point, so four units count as 2 and just meet
  // the limit.
  expect((await limited.read(NOVEL, BODY)).contentRevision.characterCount).toBe(2);
  await writer.write(path, "🌧🌧雨");
  // One more character makes 3 > 2, and the error carries both numbers.
  await expect(limited.read(NOVEL, BODY)).rejects.toMatchObject({ characterCount: 3, limit: 2 });
  await backend.delete(path);
  await expect(limited.read(NOVEL, BODY)).rejects.toThrow("作品目标正文不存在。");
});

test("a title of full length still leaves a title that a proposal can hold", async () => {
  const run = await novelRun();
  await run.approve(await run.stage(longMetaEdit(BODY, { title: "长".repeat(256) })));
  // A body's title adds to the chapter's own, as in "第1章 · body" above, so a chapter title of 256
  // characters leaves no room for the addition.
  expect((await run.reader.read(NOVEL, BODY)).title).toHaveLength(256);
});
