/*
 * Looks up one available skill and packs the outcome into a JSON string. No match yields an error
 * with the loadable titles, several yield their descriptors, and only a single one is read and
 * parsed. Each outcome passes its own diagnostics to the shared result builder, which joins them
 * to the source's and calls the answer complete when there are none.
 */
import type { AgentListResult } from "@/domain/agent/workspace-port";
import { matchByTiers } from "@/domain/catalog/resource-titles";
import type { BoundEntry } from "@/storage/proposals/resources/descriptions";
import type { ResourceToolSource } from "@/storage/proposals/resources/tool-source";
import { parseSkillMarkdown } from "./front-matter";
import { skillNameIn } from "./reference";

/** Answers in JSON: the skill, the candidates among which the model must choose, or all titles. */
export async function loadLongSkill(
  source: ResourceToolSource,
  reference: string,
): Promise<AgentListResult> {
  const result = (value: unknown, itemCount: number, added: readonly string[]) => {
    const diagnostics = [...source.diagnostics, ...added];
    const complete = diagnostics.length === 0;
    return { content: JSON.stringify(value), complete, itemCount, diagnostics };
  };
  const available = source.entries.filter(({ descriptor }) => descriptor.available);
  const exact = resolveSkillDescriptor(available, reference);
  // The reference is tried as written first, so a title that itself ends in brackets is found
  // before skillNameIn strips them. Any match there, even a loose one, keeps the second attempt
  // from running.
  const candidates =
    exact.length > 0 ? exact : resolveSkillDescriptor(available, skillNameIn(reference));
  const [entry] = candidates;
  if (!entry) {
    const error = "没有匹配的已绑定技能。";
    const loadable = available.map(({ descriptor }) => descriptor.title);
    return result({ error, loadable }, 0, [`[entry-not-found] ${error}`]);
  }
  // No candidate is read: the model gets the descriptors and has to ask again with a full title or
  // an id.
  if (candidates.length > 1) {
    const descriptors = candidates.map(({ descriptor }) => descriptor);
    return result(descriptors, candidates.length, [
      "[entry-not-found] 技能引用有多个候选，请使用完整标题或稳定 ID。",
    ]);
  }
  const read = await source.read(entry);
  const skill = parseSkillMarkdown(read);
  if (!skill.valid) {
    const refused = { ...entry.descriptor, available: false, unavailableReason: skill.message };
    // The count is 0 although one descriptor is sent, since no skill was loaded.
    return result([refused], 0, skill.diagnostics);
  }
  const { runtimeId } = entry.descriptor;
  const { name, description, body, diagnostics } = skill;
  const { originalLength, truncated } = read;
  // A truncated skill still counts as one item; its diagnostic is what makes the answer
  // incomplete.
  return result({ runtimeId, name, description, body, originalLength, truncated }, 1, diagnostics);
}

function resolveSkillDescriptor(
  entries: readonly BoundEntry[],
  reference: string,
): readonly BoundEntry[] {
  const key = reference.trim().toLowerCase();
  // An empty key would be included in every title and so match all entries in the last tier.
  if (key === "") return [];
  return matchByTiers(entries, [
    ({ descriptor }) => descriptor.title.toLowerCase() === key,
    ({ descriptor }) => descriptor.runtimeId.toLowerCase() === key,
    ({ descriptor }) => descriptor.entryId.toLowerCase() === key,
    ({ entryTitle }) => entryTitle.toLowerCase() === key,
    ({ descriptor }) => descriptor.libraryTitle.toLowerCase() === key,
    ({ descriptor }) => descriptor.title.toLowerCase().includes(key),
  ]);
}
