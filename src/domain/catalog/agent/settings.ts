/*
 * Defines what valid library agent settings look like and derives the types from the same schemas.
 * The schemas nest: settings hold profiles, a profile holds read access, and read access holds
 * skills. Field limits sit on the fields, while rules that compare several items with each other
 * run in a `rules` step on the object around the list. Those steps report with a path, so an error
 * points at the item at fault.
 */
import * as v from "valibot";
import { catalogDomainSchema } from "@/domain/catalog/kinds";
import { textSchema, trimmedTextSchema } from "@/domain/core/field-schemas";
import { validateUniqueValues } from "@/domain/core/lists/distinct";
import { type RecordOf, rules } from "@/domain/core/schema";
import {
  LIBRARY_AGENT_MAX_SKILLS,
  LIBRARY_AGENT_SKILL_ID_PATTERN,
  LIBRARY_AGENT_SKILL_MAX_CONTENT_LENGTH,
  LIBRARY_AGENT_SYSTEM_PROMPT_MAX_LENGTH,
} from "./limits";

/** A method that a library agent may load during a run. */
const LibraryAgentSkillSchema = v.strictObject({
  id: v.pipe(v.string(), v.trim(), v.regex(LIBRARY_AGENT_SKILL_ID_PATTERN)),
  name: trimmedTextSchema(1, 120),
  description: trimmedTextSchema(0, 500),
  content: v.pipe(
    v.string(),
    v.trim(),
    v.minLength(1, "Skill content must contain non-whitespace text."),
    v.maxLength(LIBRARY_AGENT_SKILL_MAX_CONTENT_LENGTH),
  ),
});
export type LibraryAgentSkill = RecordOf<typeof LibraryAgentSkillSchema>;

const LibraryAgentReadAccessSchema = v.pipe(
  v.strictObject({
    skills: v.pipe(
      v.array(LibraryAgentSkillSchema),
      v.minLength(1),
      v.maxLength(LIBRARY_AGENT_MAX_SKILLS),
    ),
  }),
  rules(({ skills }, report) => {
    // Ids and names must each be unique within one profile. The values were trimmed by the skill
    // schema, so "a" and " a " count as the same id. Another profile may use the same id again,
    // since the check sees one list at a time.
    for (const field of ["id", "name"] as const) {
      const values = skills.map((skill) => skill[field]);
      const label = `library agent skill ${field}`;
      validateUniqueValues(values, (at) => ["skills", at, field], label, report);
    }
  }),
);
export type LibraryAgentReadAccess = RecordOf<typeof LibraryAgentReadAccessSchema>;

/**
 * A prompt of " \n" has two characters and so meets the minimum length; the `\S` pattern is what
 * refuses it.
 */
export const LibraryAgentProfileSchema = v.strictObject({
  domain: catalogDomainSchema,
  label: trimmedTextSchema(1, 120),
  description: trimmedTextSchema(1, 1000),
  systemPrompt: v.pipe(
    textSchema(1, LIBRARY_AGENT_SYSTEM_PROMPT_MAX_LENGTH),
    v.regex(/\S/, "System prompt must contain non-whitespace text."),
  ),
  readAccess: LibraryAgentReadAccessSchema,
});
export type LibraryAgentProfile = RecordOf<typeof LibraryAgentProfileSchema>;

/** One profile for each domain, in any order. */
export const LibraryAgentSettingsSchema = v.pipe(
  v.strictObject({
    agents: v.pipe(
      v.array(LibraryAgentProfileSchema),
      v.length(catalogDomainSchema.options.length),
    ),
  }),
  rules(({ agents }, report) => {
    // The list length already equals the number of domains, so a duplicate means that some domain
    // is missing. With material given twice, the second profile is reported as a duplicate and
    // skill as missing.
    const domains = agents.map(({ domain }) => domain);
    validateUniqueValues(
      domains,
      (at) => ["agents", at, "domain"],
      "library agent profile",
      report,
    );
    for (const domain of catalogDomainSchema.options) {
      if (!domains.includes(domain)) {
        report(["agents"], `Missing library agent profile: ${domain}`);
      }
    }
  }),
);
export type LibraryAgentSettings = RecordOf<typeof LibraryAgentSettingsSchema>;
