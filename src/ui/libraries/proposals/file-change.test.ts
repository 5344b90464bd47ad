/*
 * Runs a scripted agent that reads an entry and then renames it, and checks the preview built from
 * the resulting proposal.
 */
import { expect, test } from "vitest";
import { toolCall } from "../../../../tests/support/apps/agent";
import { openLibraryOf, startLibraryApp } from "../../../../tests/support/apps/library";
import { doneValue } from "../../../../tests/support/apps/outcome";
import { required } from "../../../../tests/support/required";
import { libraryFileChange } from "./file-change";

test("an entry's new title is previewed above its text", async () => {
  const { app } = await startLibraryApp();
  const entry = { name: "雨夜" };
  // Has a new title but no text to append, so the body 旧文 stays the same on both sides and the
  // title line is the sole difference.
  const rename = { ...entry, title: "暴雨", mode: "append" };
  app.server.reply(
    toolCall("read_material_entry", entry),
    toolCall("edit_material_entry", rename),
    "请过目。",
  );
  doneValue(await app.state.sendLibraryPrompt("改个名", { approvalMode: "request-approval" }));
  const proposal = required(openLibraryOf(app).proposals.at(-1));
  expect(libraryFileChange(proposal).previews).toEqual([
    { before: "标题：雨夜\n\n旧文", after: "标题：暴雨\n\n旧文" },
  ]);
});
