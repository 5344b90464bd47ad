/*
 * Exports a team as a zip and imports it again, checking the package with the system's zip tools,
 * the catalog in memory and in storage, and the error messages. appWithTeam builds an app on a
 * memory platform with one enabled team and returns helpers: exported gives the last shared file,
 * and install queues a file for the picker before it starts the import. The refusal tests alter a
 * real export or pack a manifest of their own, and expect the catalog to stay as it was.
 */
import { execFileSync } from "node:child_process";
import { mkdtempSync, readFileSync, rmSync, writeFileSync } from "node:fs";
import { tmpdir } from "node:os";
import { join } from "node:path";
import { strToU8, zipSync } from "fflate";
import { expect, onTestFinished, test } from "vitest";
import { composeApp } from "@/application/compose";
import type { SubagentDefinition } from "@/domain/teams/members";
import { createAgentTeam, withTeamMembers } from "@/domain/teams/profile";
import { memoryFile } from "@/platform/memory/pickers";
import { memoryPlatform } from "@/platform/memory/platform";
import { readAgentTeamPackage } from "@/services/teams/packages/format";
import { AGENT_TEAM_CATALOG_PATH } from "@/storage/teams/repository";
import { doneValue } from "../../../tests/support/apps/outcome";
import { member } from "../../../tests/support/apps/team";
import { required } from "../../../tests/support/required";
import { appStorageOn } from "../../../tests/support/storage/workspace";

const ENTRY = "quillmere-agent-team.json";
const INVALID = "智能体团队压缩包无效、已损坏或超过限制（压缩包 5 MB，配置 4 MB）。";
/**
 * No model with this id is saved here, yet the member keeps its reference through export and
 * import.
 */
const OWN_MODEL = { modelMode: "custom", modelId: "not-here", thinkingLevel: "high" };
const MEMBERS = [member("editor", { name: "审稿😀", ...OWN_MODEL })];

/** An app with one enabled team from the plaza. */
async function appWithTeam(
  name = "故事审稿团队",
  members: readonly SubagentDefinition[] = MEMBERS,
) {
  const device = memoryPlatform();
  const state = composeApp(device).getState;
  await state().initialize();
  const team = withTeamMembers(createAgentTeam("crew", name, "long"), members);
  const marketplaceSource = { teamId: "p", version: 2, installedAt: "2026-01-01T00:00:00.000Z" };
  const { changeAgentTeam } = state();
  doneValue(await changeAgentTeam({ type: "create", id: "crew", name, workspaceType: "long" }));
  doneValue(await changeAgentTeam({ type: "save", team: { ...team, marketplaceSource } }));
  doneValue(await changeAgentTeam({ type: "enable", teamId: "crew", enabled: true }));
  // This team has no marketplaceSource, while the saved one was given one; comparing a package
  // with it shows that the source isn't exported.
  return {
    device,
    state,
    team,
    storedCatalog: () => appStorageOn(device).files.backend.read(AGENT_TEAM_CATALOG_PATH),
    async exported() {
      doneValue(await state().exportAgentTeamPackage("crew"));
      return required(device.sharing.sharedFiles.at(-1));
    },
    install(bytes: Uint8Array) {
      device.pickers.documentChoices.push([memoryFile("team.zip", bytes)]);
      return state().importAgentTeamPackage();
    },
  };
}

function temporaryFolder() {
  const cwd = mkdtempSync(join(tmpdir(), "quillmere-team-"));
  onTestFinished(() => rmSync(cwd, { recursive: true }));
  return {
    path: (name: string) => join(cwd, name),
    // Throws when the tool exits with an error, so a zip that unzip objects to fails the test.
    run: (tool: string, ...args: string[]) => execFileSync(tool, args, { cwd, encoding: "utf8" }),
  };
}

test("an exported team opens with unzip, and comes back as it is or packed again by zip", async () => {
  const app = await appWithTeam();
  const { name, bytes } = await app.exported();
  expect(name).toBe("故事审稿团队.quillmere-team.zip");

  const { path, run } = temporaryFolder();
  writeFileSync(path("team.zip"), bytes);
  expect(run("unzip", "-Z1", "team.zip")).toBe(`${ENTRY}\n`);
  run("unzip", "team.zip");
  expect(JSON.parse(readFileSync(path(ENTRY), "utf8"))).toEqual({
    format: "quillmere-agent-team",
    version: 1,
    exportedAt: expect.stringMatching(/Z$/),
    team: app.team,
  });

  run("zip", "-9", "again.zip", ENTRY);
  expect(doneValue(await app.install(bytes))).toBe("imported");
  doneValue(await app.install(readFileSync(path("again.zip"))));
  const { teams, enabledTeamIds } = required(app.state().agentTeamCatalog);
  const id = expect.stringMatching(/^team-/);
  // The first four teams were there before. Both imports get a new id and a numbered name, as the
  // name is taken, and leave crew the enabled team.
  expect(teams.slice(4)).toEqual([
    { ...app.team, id, name: "故事审稿团队 (2)" },
    { ...app.team, id, name: "故事审稿团队 (3)" },
  ]);
  expect(enabledTeamIds).toEqual({ long: "crew" });
});

test("a member from a package searches the web only in runs that do", async () => {
  const app = await appWithTeam("查证", [member("editor", { webSearchMode: "on" })]);
  doneValue(await app.install((await app.exported()).bytes));
  const [own, imported] = required(app.state().agentTeamCatalog).teams.slice(-2);
  // The import drops the member's own web search mode; the exported team keeps it.
  expect(JSON.stringify(own)).toContain("webSearchMode");
  expect(JSON.stringify(imported)).not.toContain("webSearchMode");
});

test("a package that is changed, truncated, oversized or not ours leaves the catalog untouched", async () => {
  const app = await appWithTeam();
  const { bytes } = await app.exported();
  const manifest = {
    format: "quillmere-agent-team",
    version: 1,
    exportedAt: "2026-01-01T00:00:00Z",
  };
  // Padding goes after the closing brace, where JSON allows spaces, so the bomb is refused for its
  // size and not for its syntax.
  const json = (changes = {}, padding = "") =>
    strToU8(JSON.stringify({ ...manifest, team: app.team, ...changes }) + padding);
  const withByte = (at: number, value: number) => Uint8Array.from(bytes).fill(value, at, at + 1);
  const bomb = zipSync({ [ENTRY]: json({}, " ".repeat(4 * 2 ** 20)) });
  // The directory at the end repeats the sizes of the local header. Clearing the upper two bytes
  // of the unpacked size in both turns a little over 4 MiB into just the little, so a check that
  // believed the headers would let it through.
  const directory = Buffer.from(bomb).lastIndexOf("PK\x01\x02");
  // Claims a small size in both headers.
  const lyingBomb = bomb
    .slice()
    .fill(0, 24, 26)
    .fill(0, directory + 26, directory + 28);
  // The changed package has an E for the e of editor, which leaves valid JSON and so can't be seen
  // from the syntax. Bytes 6 and 8 of the local header hold the flags and the method.
  const packages = {
    changed: withByte(Buffer.from(bytes).indexOf("editor"), 69),
    truncated: bytes.slice(0, bytes.length / 2),
    empty: new Uint8Array(),
    bomb,
    lyingBomb,
    encrypted: withByte(6, 1),
    streamed: withByte(6, 8),
    otherMethod: withByte(8, 12),
    secondFile: zipSync({ [ENTRY]: json(), "b.txt": json() }),
    inFolder: zipSync({ [`a/${ENTRY}`]: json() }),
    otherCase: zipSync({ [ENTRY.toUpperCase()]: json() }),
    newerVersion: zipSync({ [ENTRY]: json({ version: 2 }) }),
    unknownKey: zipSync({ [ENTRY]: json({ script: "x" }) }),
  };
  const [shown, stored] = [app.state().agentTeamCatalog, await app.storedCatalog()];
  for (const [kind, refused] of Object.entries(packages)) {
    expect(await app.install(refused), kind).toMatchObject({ error: { message: INVALID } });
  }
  await app.install(new Uint8Array(5 * 2 ** 20 + 1));
  expect(app.state().lastError?.message).toBe("智能体团队压缩包超过 5 MB 上限。");
  const unreadable = { name: "a.zip", size: null, bytes: () => Promise.reject(new Error("gone")) };
  app.device.pickers.documentChoices.push([unreadable]);
  await app.state().importAgentTeamPackage();
  // The picker has no file left, which counts as cancelled and keeps the error of the import
  // before.
  expect(doneValue(await app.state().importAgentTeamPackage())).toBe("cancelled");
  expect(app.state().lastError?.message).toBe("未能读取所选团队包。");
  expect(app.state().agentTeamCatalog).toBe(shown);
  expect(await app.storedCatalog()).toBe(stored);

  // The same manifest without changes is accepted, so the refusals of its variants come from their
  // changes.
  doneValue(await app.install(zipSync({ [ENTRY]: json() })));
  expect(app.state().lastError).toBeNull();
});

test("every truncation is refused, and every changed byte but those of versions, times and attributes", async () => {
  const { bytes } = await (await appWithTeam()).exported();
  const directory = Buffer.from(bytes).indexOf("PK\x01\x02");
  // Offsets in the local header, then in the single directory record, that the changed-byte check
  // leaves out.
  const unread = new Set([
    ...[4, 5, 10, 11, 12, 13],
    ...[4, 5, 6, 7, 12, 13, 14, 15, 34, 35, 36, 37, 38, 39, 40, 41].map((at) => directory + at),
  ]);
  for (let at = 0; at < bytes.length; at += 1) {
    expect(() => readAgentTeamPackage(bytes.slice(0, at)), `length ${at}`).toThrow(INVALID);
    const changed = bytes.map((byte, i) => (i === at ? byte ^ 1 : byte));
    if (!unread.has(at)) expect(() => readAgentTeamPackage(changed), `byte ${at}`).toThrow(INVALID);
  }
});

// A quote and a tab give two underscores, and dots and spaces at the end go. 78 characters of
// three bytes plus the 19 of the suffix make 253 bytes; one more would pass the 255 that file
// systems commonly allow.
test.each([
  ['a/b:c"\td. .', "a_b_c__d"],
  [". ..", "智能体团队"],
  ["长".repeat(80), "长".repeat(78)],
  [`${"长".repeat(78)}😀`, "长".repeat(78)],
])("the team %j is exported under a name that a phone can store", async (team, baseName) => {
  const { name, bytes } = await (await appWithTeam(team)).exported();
  expect(name).toBe(`${baseName}.quillmere-team.zip`);
  expect(readAgentTeamPackage(bytes).name).toBe(team);
});

test("an export is refused for a missing or huge team, and where nothing can share", async () => {
  const prompt = "长".repeat(20_000);
  // Two prompts of 60,000 UTF-8 bytes for each of 60 members come to 7.2 MB.
  const fields = { systemPrompt: prompt, draw: { enabled: true, evaluator: { prompt } } };
  const members = Array.from({ length: 60 }, (_, at) => member(`m${at}`, fields));
  const { state, device } = await appWithTeam("大队", members);
  // Sharing is off for all three, but the first two still get their own message: the team and its
  // size are checked before the device.
  device.sharing.available = false;
  for (const [teamId, message] of [
    ["gone", "智能体团队不存在或已被删除。"],
    ["crew", "智能体团队配置超过 4 MB 上限。"],
    ["default-long", "当前设备无法打开文件分享，请稍后重试。"],
  ] as const) {
    expect(await state().exportAgentTeamPackage(teamId)).toMatchObject({ error: { message } });
  }
  expect(device.sharing.sharedFiles).toEqual([]);
});
