/*
 * Serves two JSON files behind the service's token, and a completion route that wants the fixed
 * key instead. The catalog hands out that key with a base address made from the request's own Host
 * header, which leads a client back to the completion route.
 */
import { type Model, streamCompletion } from "./completions";
import { type Call, Refusal, type Route, route } from "./routes";

/** Constant, so that a catalog which the app has stored still works after a restart. */
export const FREE_MODEL_KEY = "sk-stand-in-free";

/** The announcements, the catalog of free models, and those models themselves. */
export class PublicData {
  alerts: object = { desketop: [] };
  freeModels: readonly Model[] = [];

  constructor(private readonly token: string) {}

  routes(): Route[] {
    // `contentOf` runs on each request, so a changed `alerts` or `freeModels` shows in the next
    // answer.
    const file = (name: string, contentOf: (call: Call) => unknown) =>
      route("GET", `/quillmere/v1/${name}\\.json`, (call) => {
        if (call.token !== this.token) throw new Refusal(401);
        return { status: 200, json: contentOf(call) };
      });
    return [
      file("ALERT", () => this.alerts),
      file("MODEL", ({ headers }) => this.catalog(`https://${headers.host}/free/v1`)),
      route("POST", "/free/v1/chat/completions", (call) => {
        if (call.token !== FREE_MODEL_KEY) throw new Refusal(401, "invalid_api_key");
        return streamCompletion(this.freeModels, call);
      }),
    ];
  }

  private catalog(baseUrl: string) {
    // `listed` is spread last, so it can replace the fields before it.
    const models = this.freeModels.map(({ id, label, listed }) => ({
      id: `quillmere-free-${id}`,
      label,
      provider: "stand-in",
      modelId: id,
      api: "openai-completions",
      baseUrl,
      apiKey: FREE_MODEL_KEY,
      ...listed,
    }));
    return { schemaVersion: 1, revision: "stand-in", models };
  }
}
