/*
 * Checks which catalogs the schema takes, how a free team name is found, and what a series of
 * changes leads to or is refused for. The changes start from the default catalog and run through
 * `changed`. The team that `create` makes has the id of the `short` fixture, so saving a variant
 * of the fixture replaces it.
 */
import { expect, test } from "vitest";
import { parse, safeParse } from "@/domain/core/schema";
import {
  AgentTeamCatalogSnapshotSchema,
  availableAgentTeamName,
  defaultAgentTeamCatalog,
} from "./catalog";
import { type AgentTeamChange, applyAgentTeamChange } from "./catalog-changes";
import { ShortAgentSubagentDefinitionSchema } from "./members";
import { createAgentTeam, withTeamMembers } from "./profile";

const short = createAgentTeam("a", "Crew", "short");
const long = createAgentTeam("b", "长队", "long");
/**
 * Each is valid alone; only their names, which differ in case, collide within one team.
 */
const namesakes = ["Editor", "editor"].map((name, at) => {
  const member = { id: `m${at}`, name, description: "审稿", systemPrompt: "审稿", enabled: true };
  return parse(ShortAgentSubagentDefinitionSchema, member);
});

/**
 * Parses after each change, so the next one works on trimmed names and a catalog that the schema
 * has accepted.
 */
function changed(...changes: AgentTeamChange[]) {
  return changes.reduce(
    (catalog, change) =>
      parse(AgentTeamCatalogSnapshotSchema, applyAgentTeamChange(catalog, change)),
    defaultAgentTeamCatalog(),
  );
}

const create: AgentTeamChange = { type: "create", id: "a", name: " Crew ", workspaceType: "short" };
const enable = (teamId: string, enabled = true) => ({ type: "enable", teamId, enabled }) as const;
/**
 * Takes a single parameter, so it can be passed to `map` directly; `enable` would receive the
 * index as its second argument.
 */
const remove = (teamId: string) => ({ type: "delete", teamId }) as const;

test.each<[string, boolean, object]>([
  ["no team", false, { teams: [] }],
  ["names that differ in case", false, { teams: [short, { ...long, name: "crew" }] }],
  ["ids that differ in case", true, { teams: [short, { ...long, id: "A" }] }],
  ["one id twice", false, { teams: [short, { ...long, id: "a" }] }],
  ["a team enabled for another type", false, { enabledTeamIds: { short: "b" } }],
  ["a long team with short settings", false, { teams: [{ ...long, settings: short.settings }] }],
  ["a blank name", false, { teams: [{ ...short, name: " " }] }],
])("a catalog with %s is taken: %s", (_, taken, fields) => {
  // The row's fields come last and replace the valid ones, so each row departs from a catalog that
  // would be taken.
  const catalog = { enabledTeamIds: {}, teams: [short, long], ...fields };
  expect(safeParse(AgentTeamCatalogSnapshotSchema, catalog).success).toBe(taken);
});

// The limit here is 80 UTF-16 units and " (2)" takes 4, which leaves 76. In the last row the 76th
// unit is the first half of the emoji, so the cut falls back to 75.
test.each([
  ["B", ["A"], "B"],
  ["a", ["A", "a (2)"], "a (3)"],
  ["长".repeat(80), ["长".repeat(80)], `${"长".repeat(76)} (2)`],
  [`${"长".repeat(75)}😀尾`, [`${"长".repeat(75)}😀尾`], `${"长".repeat(75)} (2)`],
])("the free name for %s", (name, taken, free) => {
  const teams = taken.map((name) => ({ name }));
  expect(availableAgentTeamName(teams, name)).toBe(free);
});

test("each type of work has at most one enabled team, and none once that is deleted", () => {
  // "a" is a short team, so enabling it displaces "default-short" and leaves the long one alone.
  const second = [create, enable("default-short"), enable("default-long"), enable("a")];
  expect(changed(...second).enabledTeamIds).toEqual({ short: "a", long: "default-long" });
  expect(changed(...second, enable("default-short", false)).enabledTeamIds.short).toBe("a");
  expect(changed(...second, enable("a", false)).enabledTeamIds).toEqual({ long: "default-long" });
  expect(changed(...second, remove("a")).enabledTeamIds).toEqual({ long: "default-long" });
});

test("a renamed team keeps its place", () => {
  // The created team comes last, and the renamed one stays second with its spaces trimmed.
  const { teams } = changed(create, { type: "rename", teamId: "default-script", name: " 剧组 " });
  expect(teams.map(({ name }) => name)).toEqual([
    "短篇智能体团队",
    "剧组",
    "长篇智能体团队",
    "Crew",
  ]);
});

// In the row of deletions the first two succeed, and only the third meets the last team.
test.each<[string, AgentTeamChange[]]>([
  ["智能体团队已不存在，请刷新。", [enable("gone")]],
  ["至少保留一个智能体团队。", ["default-short", "default-script", "default-long"].map(remove)],
  ["不能更改已有团队的作品类型。", [create, { type: "save", team: { ...long, id: "a" } }]],
  ["已有同名的智能体团队", [create, { type: "rename", teamId: "default-long", name: " CREW" }]],
  ["已有同名的智能体团队", [create, { ...create, id: "b" }]],
  ["团队中已有同名成员", [create, { type: "save", team: withTeamMembers(short, namesakes) }]],
])("refuses: %s", (message, changes) => {
  // `toThrow` with a string looks for a part of the message, so some rows give only its beginning.
  expect(() => changed(...changes)).toThrow(message);
});
