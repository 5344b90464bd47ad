/*
 * Tests marketplace installs through the app's storage on an in-memory device. Most tests install
 * something, open new storage on the same device as a restart would, and compare what it shows
 * with plain strings. The fault tests accept the whole install or none of it, and nothing between.
 * The others cover refused targets, folder names made from awkward titles, and a staged file that
 * changed before recovery.
 */
import { expect, test } from "vitest";
import type { SkillKind } from "@/domain/catalog/kinds";
import type { MarketplaceInstallPackage } from "@/domain/community/marketplace/install";
import { memoryPlatform } from "@/platform/memory/platform";
import type { Platform } from "@/platform/platform";
import { testEveryFault } from "../../../../tests/support/disk/faults";
import { required } from "../../../../tests/support/required";
import { addLibrary, STYLE_SKILLS } from "../../../../tests/support/storage/libraries";
import { appStorageOn } from "../../../../tests/support/storage/workspace";
import { MARKETPLACE_INSTALL_INTENT } from "./intent";
import { marketplaceProjectPlans } from "./plans";
import { stageMarketplaceInstall } from "./transaction";

/**
 * Makes one bucket with one entry for each kind. The entry's text is its kind with a CRLF ending,
 * so a comparison shows both which bucket a text came from and whether its line ending survived.
 * The source is the same on each call, so installing twice counts as the same publication unless a
 * test changes it.
 */
function packageOf(
  contentType: "skill" | "library" | "group",
  kinds: readonly SkillKind[],
  changes: Partial<MarketplaceInstallPackage> = {},
): MarketplaceInstallPackage {
  return {
    source: { contentType, contentId: "remote", version: 1 },
    title: "甲",
    overview: "",
    createGroup: contentType === "group",
    buckets: kinds.map((kind) => ({
      kind,
      libraryType: "long",
      availableLibraryTypes: ["long"],
      entries: [
        { marketplaceSkillId: kind, title: "开场", stageId: "draft", content: `${kind}\r\n` },
      ],
    })),
    ...changes,
  };
}

const GROUP = packageOf("group", ["general", "style"]);

/** What the next start of the app shows. */
async function installedOn(device: Platform) {
  // New storage objects share nothing with the earlier ones but the device, and bootstrap runs the
  // recovery.
  const { workspace, marketplace, files } = appStorageOn(device);
  const { skills, skillGroups, projectDiagnostics } = required(
    (await workspace.bootstrap()).catalogLibraries,
  );
  expect(projectDiagnostics).toEqual([]);
  // Whether the install was completed or never committed, no intent may be left for the next
  // start.
  expect(await files.backend.exists(MARKETPLACE_INSTALL_INTENT)).toBe(false);
  // A group shows its member kinds, as in "甲: general,style".
  const shown = skillGroups.map(({ title, members }) => `${title}: ${Object.keys(members)}`);
  for (const { id, title, entries, revision } of skills) {
    const texts = await marketplace.readSkills(
      id,
      entries.map((entry) => entry.id),
      revision,
    );
    // A library shows its texts, as in "甲 · 风格: style\r\n"; one without entries shows just "文风: ".
    shown.push(`${title}: ${texts.map(({ content }) => content)}`);
  }
  // Sorted so that the expected lists do not depend on the order of the registry.
  return shown.sort();
}

/**
 * Installs into the first library, at its current revision unless a test passes another one.
 */
async function installSkill(device: Platform, expectedRevision?: number) {
  const { marketplace } = appStorageOn(device);
  const { id, revision } = required((await marketplace.snapshot()).skills[0]);
  const skill = packageOf("skill", ["plot"], { targetLibraryId: id });
  return marketplace.install(skill, expectedRevision ?? revision);
}

async function newDevice() {
  const device = memoryPlatform();
  await device.claimWorkspace();
  return device;
}

testEveryFault("a group is installed whole or not at all, and can then be installed again", {
  before: (device) => appStorageOn(device).workspace.bootstrap(),
  run: (device) => appStorageOn(device).marketplace.install(GROUP),
  async after(device, confirmed) {
    const whole = ["甲 · 通用: general\r\n", "甲 · 风格: style\r\n", "甲: general,style"];
    const found = await installedOn(device);
    // A confirmed install must be there in full. An unconfirmed one may have passed its commit
    // point before the fault, so both outcomes are right, but not a group with one library.
    expect(confirmed ? [whole] : [whole, []]).toContainEqual(found);
    const again = await appStorageOn(device).marketplace.install(GROUP);
    // The second install has to agree with what the restart showed: it adds nothing after a whole
    // install, and does all the work after none.
    expect(again.alreadyInstalled).toBe(found.length > 0);
    expect(await installedOn(device)).toEqual(whole);
  },
});

testEveryFault("a single skill is installed whole or not at all", {
  before: (device) => addLibrary(appStorageOn(device), STYLE_SKILLS),
  run: (device) => installSkill(device),
  async after(device, confirmed) {
    const whole = ["文风: plot\r\n"];
    // The target library exists beforehand, so here "none" means the library without entries.
    expect(confirmed ? [whole] : [whole, ["文风: "]]).toContainEqual(await installedOn(device));
  },
});

test("a changed target or a wrong kind of target is refused, and nothing is written", async () => {
  const device = await newDevice();
  const storage = appStorageOn(device);
  const { libraryId } = await addLibrary(storage, STYLE_SKILLS);
  // Revision 0 is passed, but these packages are refused before the revision is compared.
  const install = (input: MarketplaceInstallPackage) => storage.marketplace.install(input, 0);
  await expect(installSkill(device, 99)).rejects.toThrow("目标技能库已变化，请重新预览安装。");
  // A skill without a target library contradicts its content type.
  await expect(install(packageOf("skill", ["plot"]))).rejects.toThrow(
    "安装目标与技能内容类型不匹配。",
  );
  await expect(install(packageOf("skill", ["plot"], { targetLibraryId: "gone" }))).rejects.toThrow(
    "目标技能库不存在。",
  );
  // Two kinds make two entries, and an existing library takes one at a time.
  await expect(
    install(packageOf("skill", ["plot", "style"], { targetLibraryId: libraryId })),
  ).rejects.toThrow("只有单技能可以安装到已有技能库。");
  // The revision is checked even when no entry is asked for.
  await expect(storage.marketplace.readSkills(libraryId, [], 99)).rejects.toThrow("本地技能已变化");
  expect(await installedOn(device)).toEqual(["文风: "]);
});

// The titles try path separators, dots alone, the name of the staging folder, a control character,
// half an emoji, and a name of 512 bytes that is cut to 240.
test.each([
  ["../../config", "-..-config"],
  ["..", "未命名"],
  [".marketplace-staging", "marketplace-staging"],
  ["C:\\a\u0000b", "C-a-b"],
  ["半\ud83d个", "半-个"],
  ["😀".repeat(128), "😀".repeat(60)],
])("the title %j gets a folder that a phone accepts", async (title, folder) => {
  const { marketplace, files } = appStorageOn(await newDevice());
  // Another version is not the same install, so the second round makes a second library whose
  // wanted folder is taken and gets a number. The content id holds "../" to show that it never
  // reaches a path.
  for (const version of [1, 2]) {
    const source = { contentType: "library", contentId: "../remote", version } as const;
    await marketplace.install(packageOf("library", ["plot"], { title, source }));
  }
  const names = (await files.backend.list("catalog-projects/skills")).map(({ name }) => name);
  expect(names).toHaveLength(2);
  expect(names).toContain(folder);
  expect(names.every((name) => Buffer.byteLength(name) <= 255)).toBe(true);
  expect((await marketplace.snapshot()).skills).toHaveLength(2);
});

test("a staged file that no longer fits its hash moves nothing, and blocks no other install", async () => {
  const device = await newDevice();
  const { marketplace, files } = appStorageOn(device);
  let count = 0;
  // Counted ids make the paths predictable: skilllib_1, entry_2, skilllib_3, entry_4,
  // skillgroup_5.
  const createId = (prefix: string) => `${prefix}_${++count}`;
  const snapshot = await marketplace.snapshot();
  const { plans } = await marketplaceProjectPlans(
    GROUP,
    snapshot,
    files.backend,
    files.now(),
    createId,
  );
  await stageMarketplaceInstall({ ...files, digests: device.digests }, "op", plans);
  // Changes the text of the second library. The first is still sound, so it would be moved in if
  // the folders were not all checked beforehand.
  await files.backend.write("catalog-projects/.marketplace-staging/op/1/entries/entry_4.md", "变");

  expect((await appStorageOn(device).workspace.bootstrap()).recoveryWarnings).toMatchObject([
    { message: "上次的技能安装没有完成，其他内容不受影响；可以重新安装该技能。" },
  ]);
  expect(await files.backend.list("catalog-projects/skills")).toEqual([]);
  // The failed intent is still there, and the new install has to set it aside and stage under an
  // id of its own.
  await marketplace.install(GROUP);
  expect(await files.backend.list("catalog-projects/skills")).toHaveLength(2);
});
