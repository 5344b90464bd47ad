import * as v from "valibot";
import { INTEROP_ID_MAX_LENGTH, isCatalogInteropId } from "./ids";

/** The id of a library or entry, safe to be part of a runtime id. */
export const resourceCatalogIdSchema = v.pipe(
  v.string(),
  v.maxLength(INTEROP_ID_MAX_LENGTH),
  v.check(isCatalogInteropId, "Expected a safe Catalog identifier."),
);

const RUNTIME_ID_MAX_LENGTH = 1034;

/** Names one entry of a library: its domain, library and entry, joined by colons. */
export const resourceRuntimeIdSchema = v.pipe(
  v.string(),
  v.check(isResourceRuntimeId, "Expected a material or skill Catalog runtime id."),
);

function isResourceRuntimeId(runtimeId: string): boolean {
  if (runtimeId.length > RUNTIME_ID_MAX_LENGTH) return false;
  const [domain, ...parts] = runtimeId.split(":");
  if (domain !== "material" && domain !== "skill") return false;
  // Both ids may contain colons, so every colon is tried as the separator.
  return parts.some(
    (_, place) =>
      isCatalogInteropId(parts.slice(0, place).join(":")) &&
      isCatalogInteropId(parts.slice(place).join(":")),
  );
}
