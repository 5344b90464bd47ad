// Only tests import this folder, so the app's bundle doesn't carry it.
import { createProvider } from "@/agent/standalone/models/registry";
import { createFauxCore, type FauxOptions } from "./core";

/** The scripted model as a provider for `Models.setProvider`, with the handles that script it. */
export function fauxProvider(options?: FauxOptions) {
  const { stream, streamSimple, fetchDeferred, cancelDeferred, ...core } = createFauxCore(options);
  const provider = createProvider({
    id: core.provider,
    auth: { apiKey: { name: "Faux", resolve: async () => ({ auth: {} }) } },
    models: core.models,
    api: { stream, streamSimple, fetchDeferred, cancelDeferred },
  });
  return { ...core, provider };
}
