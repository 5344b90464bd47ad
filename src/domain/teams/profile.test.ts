/*
 * Checks the settings of a work's teams: the defaults survive parsing, and each parent agent must
 * lead exactly one team.
 */
import { expect, test } from "vitest";
import { parse } from "@/domain/core/schema";
import { WorkspaceAgentTeamSettingsSchema } from "@/domain/standalone/teams";
import { DEFAULT_AGENT_TEAM_SETTINGS, DEFAULT_SCRIPT_AGENT_TEAM_SETTINGS } from "./profile";

test.each([DEFAULT_AGENT_TEAM_SETTINGS, DEFAULT_SCRIPT_AGENT_TEAM_SETTINGS])(
  "$workspaceType works start with one empty team",
  (settings) => {
    // The flag is taken out so that parsing has to restore it as false.
    const { parallelSubagents: _, ...stored } = settings;
    expect(parse(WorkspaceAgentTeamSettingsSchema, stored)).toEqual(settings);
  },
);

test("every parent agent has one team", () => {
  const short = { parentAgentId: "short", subagents: [] };
  const script = { parentAgentId: "script", subagents: [] };
  // Returns a function, because toThrow needs to make the call itself to catch the error.
  const settings =
    (workspaceType: string, ...teams: object[]) =>
    () =>
      parse(WorkspaceAgentTeamSettingsSchema, { workspaceType, teams });
  expect(settings("short")).toThrow("teams: Missing parent agent team: short");
  expect(settings("script")).toThrow("teams: Missing script parent agent team: script");
  // The place in the path is that of the second entry, where the repeat is found.
  expect(settings("short", short, short)).toThrow(
    "teams.1.parentAgentId: Duplicate parent agent team: short",
  );
  expect(settings("script", script, script)).toThrow(
    "teams.1.parentAgentId: Duplicate script parent agent team: script",
  );
});
