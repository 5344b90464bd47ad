import { expect, test } from "vitest";
import { parseRemoteModelList } from "./remote-list";

test.each<[string, unknown, unknown[]]>([
  [
    "plain strings",
    [" models/b ", "a", "b", "", "x".repeat(241), 7, null],
    [{ id: "a" }, { id: "b" }],
  ],
  ["an unknown shape", { result: ["a"] }, []],
  [
    "labels",
    {
      data: [
        { id: "a", label: "a" },
        { id: "b", display_name: "长".repeat(300) },
        { id: "c", label: " ", displayName: "C" },
      ],
    },
    [{ id: "a" }, { id: "b", label: "长".repeat(120) }, { id: "c" }],
  ],
  [
    "Google's models",
    {
      models: [
        { name: "models/embed", supportedGenerationMethods: ["embedContent"] },
        {
          name: "models/g",
          displayName: "G",
          inputTokenLimit: 9,
          supportedGenerationMethods: ["generateContent"],
        },
      ],
    },
    [{ id: "g", label: "G", contextWindow: 9 }],
  ],
  [
    "metadata, of which a bad value neither spoils the rest nor gives way to an alias",
    [
      {
        id: "a",
        contextWindow: 0,
        context_window: 8192,
        maxTokens: null,
        max_tokens: 5,
        request_model_id: " r ",
        api: "soap",
        input: 0.5,
        owned_by: "x",
      },
    ],
    [{ id: "a", requestModelId: "r", input: 0.5 }],
  ],
])("reads %s", (_, payload, models) => {
  expect(parseRemoteModelList(payload)).toStrictEqual(models);
});
