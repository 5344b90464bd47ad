/*
 * Checks the upgrade of a novel's writing method on an in-memory device: an old method is stored,
 * previewed, and then confirmed in three ways. Only a confirmation that agrees and names the
 * current revision may replace the text.
 */
import { expect, test } from "vitest";
import {
  DEFAULT_LONG_WRITING_CONTEXT_V1,
  LEGACY_MOBILE_LONG_WRITING_CONTEXT as OLD_METHOD,
} from "@/domain/novels/long-writing-context";
import { memoryPlatform } from "@/platform/memory/platform";
import { UnsavedPreferencesJournal } from "@/storage/workspace/unsaved-preferences-journal";
import { UnsavedTextJournal } from "@/storage/workspace/unsaved-text-journal";
import { storageOn } from "../../tests/support/storage";
import { newNovel, putWorks, workspaceOn } from "../../tests/support/workspace";
import { QuillmereService } from "./service";

test("a novel's old writing method gives way to today's only when the author agrees", async () => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  await putWorks(device);
  const { backend } = storageOn(device);
  const service = new QuillmereService({
    claimWorkspace: device.claimWorkspace,
    workspace: workspaceOn(device),
    textJournal: new UnsavedTextJournal({ notes: device.notes, backend }),
    preferencesJournal: new UnsavedPreferencesJournal(device.notes),
    createToken: device.random.uuid,
    now: () => "2026-01-02T00:00:00.000Z",
  });
  const { projectId } = newNovel();
  const { revision: first } = await service.changes.loadLongStructure(projectId);
  // Saving needs the revision just loaded and returns a new one. The confirmations below must name
  // this later revision, since it belongs to the old method now in place.
  const { revision } = await service.changes.saveLongAgentsMd(projectId, first, OLD_METHOD);

  const preview = await service.previewWorkspaceLongWritingContextUpgrade(projectId, "灯塔");
  expect(preview).toMatchObject({ eligible: true, before: OLD_METHOD });
  const answer = async (seen: string, confirmed: boolean) =>
    (await service.confirmWorkspaceLongWritingContextUpgrade(projectId, seen, "灯塔", confirmed))
      .agentsMd;
  // A refusal returns the text unchanged and doesn't use up the revision, which the last call
  // passes again with success.
  expect(await answer(revision, false)).toBe(OLD_METHOD);
  // Agreement alone is not enough: a revision other than the stored one means that the author saw
  // an outdated preview.
  await expect(answer("2025-01-01T00:00:00.000Z", true)).rejects.toThrow(
    "长篇写作方法已更新，请刷新预览后重试。",
  );
  expect(await answer(revision, true)).toBe(DEFAULT_LONG_WRITING_CONTEXT_V1);
});
