import { SessionError } from "./errors";

/** Refuses every value that JSON would drop or change. It keeps its own stack, for deep values. */
export function assertJsonSerializable(root: unknown): void {
  const ancestors = new Set<object>();
  const stack: ({ readonly enter: unknown } | { readonly leave: object })[] = [{ enter: root }];
  for (let step = stack.pop(); step; step = stack.pop()) {
    if ("leave" in step) {
      ancestors.delete(step.leave);
      continue;
    }
    const value = step.enter;
    if (value === null || typeof value === "string" || typeof value === "boolean") continue;
    if (typeof value === "number") {
      if (!Number.isFinite(value)) refuse("a non-finite number");
      continue;
    }
    if (typeof value !== "object") refuse(typeof value);
    if (ancestors.has(value)) refuse("a cycle");
    ancestors.add(value);
    stack.push({ leave: value });
    const members = Array.isArray(value) ? elementsOf(value) : valuesOf(value);
    for (const member of members.reverse()) stack.push({ enter: member });
  }
}

function elementsOf(list: readonly unknown[]): unknown[] {
  if (Object.getPrototypeOf(list) !== Array.prototype) refuse("a non-standard array");
  const isElement = (key: string | symbol) =>
    typeof key === "string" && /^(0|[1-9]\d*)$/.test(key) && Number(key) < list.length;
  const keys = Reflect.ownKeys(list).filter((key) => key !== "length");
  if (!keys.every(isElement)) refuse("an array with unsupported properties");
  if (keys.length < list.length) refuse("a sparse array");
  return keys.map((key) => storedValue(list, key, "an array accessor"));
}

function valuesOf(record: object): unknown[] {
  const prototype = Object.getPrototypeOf(record);
  if (prototype !== Object.prototype && prototype !== null) refuse("a non-plain object");
  if (Object.getOwnPropertySymbols(record).length > 0) refuse("a symbol-keyed property");
  const keys = Object.keys(record);
  if (keys.length < Object.getOwnPropertyNames(record).length) refuse("a non-enumerable property");
  return keys.map((key) => storedValue(record, key, "an accessor"));
}

function storedValue(owner: object, key: string | symbol, refusal: string): unknown {
  const property = Object.getOwnPropertyDescriptor(owner, key);
  return property && "value" in property ? property.value : refuse(refusal);
}

function refuse(what: string): never {
  throw new SessionError("invalid_payload", `Durable payload contains ${what}`);
}
