import { expect, test } from "vitest";
import { memoryPlatform } from "@/platform/memory/platform";
import { standInServer } from "../../../tests/support/servers/stand-in";
import { createWebSearchProviderTester, webSearchTestFailure } from "./tester";

test.each([
  [401, "authentication", "密钥无效"],
  [402, "server", "余额不足"],
  [429, "rate-limit", "过于频繁"],
  [503, "server", "暂时不可用"],
])("a key test that is answered with %i tells the author why", async (status, code, text) => {
  const baseUrl = await standInServer((_, response) => response.writeHead(status).end("{}"));
  const failure = await createWebSearchProviderTester(memoryPlatform({ fetch }))
    .test({ providerId: "deepseek", baseUrl, apiKey: "sk-test", query: "雨" })
    .catch(webSearchTestFailure);
  expect(failure).toMatchObject({ detail: { code, message: expect.stringContaining(text) } });
});
