/*
 * Takes the upgrade of a novel's stored writing method through the service on an in-memory
 * platform: the preview, a refusal, an outdated revision, then consent. All steps work on one
 * stored novel, so their order matters.
 */
import { expect, test } from "vitest";
import { createDefaultAppService } from "@/application/compose";
import {
  DEFAULT_LONG_WRITING_CONTEXT_V1,
  LEGACY_MOBILE_LONG_WRITING_CONTEXT as OLD_METHOD,
} from "@/domain/novels/long-writing-context";
import { memoryPlatform } from "@/platform/memory/platform";
import { appStorageOn, newNovel, putWorks } from "../../../tests/support/storage/workspace";

test("a novel's old writing method gives way to today's only when the author agrees", async () => {
  const device = memoryPlatform();
  await device.claimWorkspace();
  await putWorks(device);
  const { workspace: service, changes } = createDefaultAppService(device, appStorageOn(device));
  const { projectId } = newNovel();
  // Saving needs the revision that was just loaded and returns the next one, which the
  // confirmations below must quote.
  const { revision: first } = await changes.loadLongStructure(projectId);
  const { revision } = await changes.saveLongAgentsMd(projectId, first, OLD_METHOD);

  const preview = await service.previewWorkspaceLongWritingContextUpgrade(projectId, "灯塔");
  expect(preview).toMatchObject({ eligible: true, before: OLD_METHOD });
  const answer = async (seen: string, confirmed: boolean) =>
    (await service.confirmWorkspaceLongWritingContextUpgrade(projectId, seen, "灯塔", confirmed))
      .agentsMd;
  // A refusal saves nothing, so `revision` stays current and the last call can still use it.
  expect(await answer(revision, false)).toBe(OLD_METHOD);
  await expect(answer("2025-01-01T00:00:00.000Z", true)).rejects.toThrow(
    "长篇写作方法已更新，请刷新预览后重试。",
  );
  expect(await answer(revision, true)).toBe(DEFAULT_LONG_WRITING_CONTEXT_V1);
});
