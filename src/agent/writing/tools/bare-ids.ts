import { isRecord } from "@/domain/core/is-record";

const PLAIN_ID = /^[\w.:-]+$/;
const OBJECT_ID = /[a-z]+_[A-Za-z0-9](?:[\w.:-]*[A-Za-z0-9])?/g;
const ID_FIELD = /(^|_)ids?$/;

/**
 * For the tools that name objects of the work. The prompts show an object as "雨夜 (section_1)" or
 * "section_id=section_1", and models copy that where only the id belongs.
 */
export function withBareIds(args: unknown): unknown {
  if (Array.isArray(args)) return args.map(withBareIds);
  if (!isRecord(args)) return args;
  const fields = Object.entries(args).map(([name, value]) => [
    name,
    ID_FIELD.test(name) ? bareIds(value) : withBareIds(value),
  ]);
  return Object.fromEntries(fields);
}

function bareIds(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(bareIds);
  if (typeof value !== "string" || PLAIN_ID.test(value.trim())) return value;
  const [id, another] = new Set(value.replace(/\w+=/g, "").match(OBJECT_ID));
  return id && !another ? id : value;
}
