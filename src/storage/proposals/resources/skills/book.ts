/*
 * Turns a reference written by a model into the text of one attached skill, or into a refusal that
 * lists what can be read. Exactly one available match is read, parsed and returned under a
 * heading; the other outcomes go through the refusal text. Diagnostics of the source and of the
 * parser are joined, and a single line among them marks the answer incomplete.
 */
import type { AgentListResult } from "@/domain/agent/workspace-port";
import {
  bookResourceEntryShortName,
  bookSkillLibraryTitle,
  matchByTiers,
  TITLE_SEPARATOR,
} from "@/domain/catalog/resource-titles";
import type { BoundEntry } from "@/storage/proposals/resources/descriptions";
import {
  bookAttachedContent,
  type ResourceToolSource,
} from "@/storage/proposals/resources/tool-source";
import { parseSkillMarkdown } from "./front-matter";
import { skillNameIn } from "./reference";

/** Answers a short story's or script's agent in prose: the skill, or what it may ask for instead. */
export async function loadBookSkill(
  source: ResourceToolSource,
  reference: string,
): Promise<AgentListResult> {
  const result = (content: string, itemCount: number, added: readonly string[] = []) => {
    const diagnostics = [...source.diagnostics, ...added];
    return { content, complete: diagnostics.length === 0, itemCount, diagnostics };
  };
  const readable = source.entries.filter(({ descriptor }) => descriptor.available);
  const matches = resolveBookAttachedSkill(reference, readable, source.entries);
  const [entry] = matches;
  // Several matches end here, and so does a lone one out of scope; itemCount then tells how many
  // matched, though none was loaded.
  if (matches.length !== 1 || !entry?.descriptor.available) {
    return result(formatRefusal(reference, matches, readable), matches.length);
  }
  const read = await source.read(entry);
  const skill = parseSkillMarkdown(read);
  // A skill that can't be parsed is answered as if nothing had matched; the reason travels in the
  // diagnostics.
  if (!skill.valid) return result(formatRefusal(reference, [], readable), 0, skill.diagnostics);
  const content = `【技能：${entry.descriptor.title}】\n\n${skill.body}`;
  // The heading is added first, so that the length limit covers heading, body and truncation note
  // together.
  return result(bookAttachedContent(read, content), 1, skill.diagnostics);
}

/** The matches are either all readable or all out of scope. */
function resolveBookAttachedSkill(
  reference: string,
  readable: readonly BoundEntry[],
  all: readonly BoundEntry[],
): readonly BoundEntry[] {
  const exact = reference.trim();
  const isExact = ({ descriptor, entryTitle }: BoundEntry) =>
    entryTitle === exact || descriptor.libraryTitle + TITLE_SEPARATOR + entryTitle === exact;
  const name = skillNameIn(reference);
  // Within each pair the readable entries go first, so one out of scope is returned only if no
  // readable one passes the same kind of match. An exact title out of scope still beats a loose
  // readable match.
  const attempts = [
    readable.filter(isExact),
    all.filter(isExact),
    matchSkillByTiers(name, readable),
    matchSkillByTiers(name, all),
  ];
  return attempts.find((matches) => matches.length > 0) ?? [];
}

function matchSkillByTiers(name: string, entries: readonly BoundEntry[]): readonly BoundEntry[] {
  // Every title includes the empty string, so the last tier would otherwise match all entries.
  if (name === "") return [];
  return matchByTiers(entries, [
    ({ descriptor }) => descriptor.title === name,
    ({ descriptor }) => descriptor.runtimeId === name,
    ({ descriptor }) => bookResourceEntryShortName(descriptor.title) === name,
    ({ descriptor }) => bookSkillLibraryTitle(descriptor.title) === name,
    ({ descriptor }) => descriptor.title.includes(name),
  ]);
}

function formatRefusal(
  reference: string,
  matches: readonly BoundEntry[],
  readable: readonly BoundEntry[],
): string {
  // A reference such as "[style]" is stripped to nothing, so the text as written is quoted
  // instead.
  const query = skillNameIn(reference) || reference.trim() || "(空)";
  const list =
    readable.length > 0
      ? ["当前可读取的已附加技能：", ...readable.map(formatBookSkillListLine)].join("\n")
      : "当前没有可读取的已附加技能。";
  const [first] = matches;
  if (!first) return `没有找到可读取的同名已附加技能（查询：${query}）。\n${list}`;
  if (!first.descriptor.available) {
    const titles = matches.map(({ descriptor }) => descriptor.title).join("、");
    return `找到同名已附加技能「${titles}」，但不在当前智能体读取范围内。\n${list}`;
  }
  return [
    `名称「${query}」匹配到多个可读取技能，请改用完整标题或更具体的短名：`,
    ...matches.map(formatBookSkillListLine),
    "",
    list,
  ].join("\n");
}

function formatBookSkillListLine({ descriptor: { title, kind } }: BoundEntry): string {
  const shortName = bookResourceEntryShortName(title);
  // skillNameIn strips the marker, the short name and the kind again, so a line copied whole still
  // leads back to its title.
  return `- ${title}${shortName === title ? "" : `（短名：${shortName}）`} [${kind}]`;
}
