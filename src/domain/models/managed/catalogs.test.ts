/*
 * Checks how raw listings become model configurations, from the downloaded free catalog and from
 * the two lists of the official site. Small builders supply valid input, and each case changes
 * just what it is about. The expected arrays also fix the order of the models, so their rows can't
 * be rearranged freely.
 */
import { expect, test } from "vitest";
import { parseFreeModelCatalog } from "./free-catalog";
import { createSiteModels } from "./site-models";

/**
 * A valid entry by default. The spaces around the key are there to show that it gets trimmed.
 */
const entry = (name: string, changes: object = {}) => ({
  id: `quillmere-free-${name}`,
  label: name,
  provider: "p",
  modelId: name,
  api: "openai-completions",
  baseUrl: "https://a.cn/v1",
  apiKey: ` key-${name} `,
  ...changes,
});
/**
 * Parses as app version 1.2.0, which the version check below relies on.
 */
const free = (models: readonly unknown[], top: object = {}) =>
  parseFreeModelCatalog({ schemaVersion: 1, revision: "r", models, ...top }, "1.2.0");

test("the free catalog is ordered and filtered, and only available models get their keys", () => {
  // The ranks are -1, 0 and 2: the string "9" is no number and counts as 0. The switched-off entry
  // has no other field, yet does no harm, because it is dropped before entries are checked.
  const { models, credentials } = free([
    entry("late", { sort: 2 }),
    entry("down", { status: 1, sort: "9" }),
    { enabled: false },
    entry("../雨", { sort: -1, managed: { enabled: true } }),
  ]);
  // The name "../雨" has characters that an id can't hold, so it is hashed. The entry's own
  // `managed` is ignored.
  expect(models).toMatchObject([
    { id: expect.stringMatching(/^quillmere-free-[0-9a-f]{32}$/), managed: { enabled: false } },
    { label: "down", managed: { available: false } },
    { label: "late", reasoning: false, defaultThinkingLevel: "off" },
  ]);
  expect([...credentials.values()]).toEqual(["key-../雨", "key-late"]);
  // Switching off the whole catalog makes its models unavailable, so no key is handed out.
  expect(free([entry("a")], { status: { enabled: false } }).credentials.size).toBe(0);
  // Version parts compare as numbers: 1.10 is newer than 1.2.0, though it sorts earlier as text.
  expect(() => free([], { minAppVersion: "1.10" })).toThrow("请升级 App");
});

test.each([
  ["51 models", Array.from({ length: 51 }, (_, at) => entry(`m${at}`))],
  ["a list as an entry", [[]]],
  ["the same id twice", [entry("a"), entry("a")]],
  ["the id of an author's model", [entry("a", { id: "mine" })]],
  ["clearApiKey", [entry("a", { clearApiKey: false })]],
  ["a null key", [entry("a", { apiKey: null })]],
  ["a blank key", [entry("a", { apiKey: " " })]],
  ["an address with a query", [entry("a", { baseUrl: "https://a.cn?key=1" })]],
  ["reasoning without a level", [entry("a", { reasoning: true })]],
])("a free catalog with %s is refused whole", (_, models) => {
  expect(() => free(models)).toThrow("模型目录格式无效，请稍后刷新。");
});

test("the site's two lists are joined, and what they leave out is inferred", () => {
  const models = createSiteModels(
    [
      { id: "both", api: "openai-responses", label: "旧", input: 1, reasoning: false },
      { id: "DeepSeek-x", defaultThinkingLevel: "medium", status: 1 },
      { id: "vendor/plain" },
      { id: "alias", requestModelId: "gemini-4-hydrogen", defaultThinkingLevel: "xhigh" },
    ],
    [{ id: "g" }, { id: "both", api: "google-generative-ai", label: "新" }],
    "https://a.cn",
  );
  // "both" keeps the first list's API and price but takes the second list's label. "DeepSeek-x"
  // asks for "medium", which its inferred levels lack, and falls back to "high".
  expect(models).toMatchObject([
    { label: "新", api: "openai-responses", baseUrl: "https://a.cn/v1", managed: { input: 1 } },
    { provider: "deepseek", defaultThinkingLevel: "high", managed: { available: false } },
    { id: expect.stringMatching(/-[0-9a-f]{32}$/), reasoning: false, supportsDeveloperRole: false },
    { thinkingLevelOptions: ["low", "medium", "high", "xhigh"], defaultThinkingLevel: "xhigh" },
    { provider: "google", baseUrl: "https://a.cn/v1beta", reasoning: true },
  ]);
  expect(() => createSiteModels([], [], "https://a.cn")).toThrow("小站没有返回可用模型。");
});

test("with any rank in the site's list, equal ranks go by code points without regard to case", () => {
  // By UTF-16 units the emoji would come before "ｚ", since its first surrogate is the smaller
  // number. "0" goes last because its rank is 1 and the others count as 0.
  const listed = [{ id: "0", sort: 1 }, ...["😀", "ｚ", "B", "ab", "a", "A"].map((id) => ({ id }))];
  const ids = createSiteModels(listed, [], "https://a.cn").map(({ modelId }) => modelId);
  expect(ids).toEqual(["A", "a", "ab", "B", "ｚ", "😀", "0"]);
});
