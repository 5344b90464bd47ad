/*
 * Edits a request body in place according to the catalog's compat flags. Top-level fields are
 * deleted, while the generation settings and the tools are swapped for copies without the refused
 * field, so nested objects shared with the caller stay intact. A flag has to be exactly false to
 * act.
 */
import { record } from "@/agent/transport/http/json-values";
import type { Payload } from "@/agent/transport/stream/model-api";
import type { ModelCapabilities } from "@/domain/models/capabilities";
import { mapEntries } from "./body-edits";

/** Takes out the fields that the catalog says this model's server refuses. */
export function applyCatalogTransportOptions(
  body: Payload,
  { compat }: Pick<ModelCapabilities, "compat">,
): void {
  if (compat.supportsTemperature === false) {
    delete body.temperature;
    if (body.generationConfig) body.generationConfig = omit(body.generationConfig, "temperature");
  }
  if (compat.supportsUsageInStreaming === false) delete body.stream_options;
  if (compat.supportsStore === false) delete body.store;
  if (compat.supportsStrictMode === false) {
    mapEntries(body, "tools", (tool) => ({
      ...omit(tool, "strict"),
      ...(tool.function !== undefined && { function: omit(tool.function, "strict") }),
    }));
  }
}

function omit(value: unknown, field: string): Payload {
  const { [field]: _omitted, ...rest } = record(value);
  return rest;
}
