import { expect, test } from "vitest";
import type { WireApi } from "@/domain/models/settings";
import type { HttpFetch } from "@/platform/platform";
import { runtimeOver } from "../../../../tests/support/agent/model-runtime";
import { fetchOf, HELLO } from "../../../../tests/support/agent/wire-apis";
import { modelConfig } from "../../../../tests/support/models/configs";

const LIMIT = /"(?:max_\w*tokens|maxOutputTokens)":128000/;

async function limitsSent(api: WireApi, refusal: string): Promise<boolean[]> {
  const sent: boolean[] = [];
  const fetch: HttpFetch = (url, request) => {
    sent.push(LIMIT.test(String(request?.body)));
    return fetchOf(JSON.stringify({ error: { message: refusal } }), { status: 400 })(url, request);
  };
  const { ask } = runtimeOver(fetch, modelConfig("m", { api }));
  await ask({ messages: [HELLO] });
  await ask({ messages: [HELLO] });
  return sent;
}

test.each<[WireApi, string, boolean[]]>([
  ["openai-completions", "max_tokens is too large", [true, false, false]],
  ["openai-completions", "you requested 128020 tokens (20 and 128000)", [true, false, false]],
  ["openai-responses", "max_output_tokens: at most 4096", [true, false, false]],
  ["google-generative-ai", "a maxOutputTokens value of 128000", [true, false, false]],
  ["anthropic-messages", "max_tokens: 128000 > 8192", [true, true]],
  ["openai-completions", "messages: invalid role", [true, true]],
])("%s refusing with %j", async (api, refusal, limits) => {
  expect(await limitsSent(api, refusal)).toEqual(limits);
});
