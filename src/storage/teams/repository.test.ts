/*
 * Checks the team catalog's repository on an in-memory platform, through the same storage object
 * that the app builds. The tests follow the two files that it reads: the catalog, and the older
 * manager settings that count only while no catalog exists. Each test writes the files first, then
 * calls the repository, and looks at the disk as well as at the results.
 */
import { expect, test } from "vitest";
import { defaultAgentTeamCatalog } from "@/domain/teams/catalog";
import { applyAgentTeamChange } from "@/domain/teams/catalog-changes";
import { defaultLibraryManagerSettings } from "@/domain/teams/manager-settings";
import { memoryPlatform } from "@/platform/memory/platform";
import { testEveryFault } from "../../../tests/support/disk/faults";
import { appStorageOn } from "../../../tests/support/storage/workspace";
import {
  AGENT_TEAM_CATALOG_PATH,
  type FileAgentTeamRepository,
  OLD_MANAGER_SETTINGS_PATH,
} from "./repository";

/**
 * The skill entry is overridden so that these settings can be told from the defaults.
 */
const MANAGERS = {
  ...defaultLibraryManagerSettings(),
  skill: { description: "只在我说时", enabled: false },
};

/**
 * Hands out the backend and the writer that the repository itself uses, so a test can change a
 * file behind its back.
 */
async function deviceWith(files: Readonly<Record<string, string>> = {}) {
  const device = memoryPlatform();
  await device.claimWorkspace();
  const storage = appStorageOn(device);
  const { backend, writer } = storage.files;
  for (const [path, text] of Object.entries(files)) await writer.write(path, text);
  return { teams: storage.agentTeams, backend, writer };
}

const addTeam = (teams: FileAgentTeamRepository, id: string, name = id) =>
  teams.update((catalog) =>
    applyAgentTeamChange(catalog, { type: "create", id, name, workspaceType: "long" }),
  );

/**
 * The default catalog has three teams and new ones are put after them, so the slice leaves just
 * those that a test added.
 */
const addedIds = async (teams: FileAgentTeamRepository) =>
  (await teams.load()).teams.slice(3).map(({ id }) => id);

test("loading writes nothing; changes at the same time all count, and a refused one doesn't", async () => {
  const { teams, backend } = await deviceWith();
  expect(await teams.load()).toEqual(defaultAgentTeamCatalog());
  expect(await backend.exists(AGENT_TEAM_CATALOG_PATH)).toBe(false);

  // The calls are queued in this order. "twin" is refused because its name "A" equals "a" but for
  // case, which needs "a" to be stored already. "b" comes after the refusal and shows that a
  // failed task doesn't stop the queue.
  await Promise.all([
    addTeam(teams, "a"),
    expect(addTeam(teams, "twin", "A")).rejects.toThrow("已有同名的智能体团队"),
    teams.saveBuiltins(MANAGERS),
    addTeam(teams, "b"),
  ]);
  expect(await addedIds(teams)).toEqual(["a", "b"]);
  expect((await teams.load()).builtinSubagents).toEqual(MANAGERS);
});

test("the older file's manager settings count until the catalog is first written", async () => {
  const old = JSON.stringify({ schemaVersion: 1, settings: MANAGERS });
  const { teams, writer } = await deviceWith({ [OLD_MANAGER_SETTINGS_PATH]: old });
  await addTeam(teams, "a");
  // The first write copied the old settings into the catalog, so damage to the old file no longer
  // matters.
  await writer.write(OLD_MANAGER_SETTINGS_PATH, "{");
  expect((await teams.load()).builtinSubagents).toEqual(MANAGERS);
});

test("saving manager settings moves an unreadable older file aside", async () => {
  const { teams, backend } = await deviceWith({ [OLD_MANAGER_SETTINGS_PATH]: "{" });
  // This refusal writes no catalog, so the save below still meets the unreadable older file.
  await expect(addTeam(teams, "a")).rejects.toThrow("请在设置中恢复默认。");
  await teams.saveBuiltins(MANAGERS);
  expect(await teams.load()).toEqual({ ...defaultAgentTeamCatalog(), builtinSubagents: MANAGERS });
  expect(JSON.stringify(await backend.list("config"))).toContain("settings.json.corrupt-");
});

test("an unreadable catalog keeps its bytes", async () => {
  const { teams, backend } = await deviceWith({ [AGENT_TEAM_CATALOG_PATH]: '{"catalog":' });
  const message = "智能体团队配置无法读取，原文件已保留。";
  await expect(teams.load()).rejects.toThrow(message);
  await expect(addTeam(teams, "a")).rejects.toThrow(message);
  // Saving settings has to read the catalog too, since it replaces only one part of it.
  await expect(teams.saveBuiltins(MANAGERS)).rejects.toThrow(message);
  expect(await backend.read(AGENT_TEAM_CATALOG_PATH)).toBe('{"catalog":');
});

testEveryFault("adding a team", {
  before: (device) => addTeam(appStorageOn(device).agentTeams, "a"),
  run: (device) => addTeam(appStorageOn(device).agentTeams, "b"),
  // An unconfirmed run may leave the catalog from before or after the change, but losing "a" is a
  // failure in either case.
  async after(device, confirmed) {
    const ids = (await addedIds(appStorageOn(device).agentTeams)).join();
    expect(confirmed ? ["a,b"] : ["a", "a,b"]).toContain(ids);
  },
});
