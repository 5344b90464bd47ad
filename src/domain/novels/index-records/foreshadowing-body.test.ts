import { expect, test } from "vitest";
import { formatLongForeshadowingBody, longForeshadowingFields } from "./foreshadowing-body";

test.each([
  ["没有标题的文字", { coreQuestion: "没有标题的文字" }],
  [
    "开头\n### 核心问题  \r\n谁？\n# 隐藏真相\n他",
    { coreQuestion: "开头\n\n谁？", hiddenTruth: "他" },
  ],
  ["## 隐藏真相\n旧\n## 隐藏真相\n新", { hiddenTruth: "新" }],
  [
    "## 预期读者效果\n##核心问题\n####### 核心问题",
    { expectedReaderEffect: "##核心问题\n####### 核心问题" },
  ],
])("%j is stored, and reads back the same", (text, filled) => {
  const fields = longForeshadowingFields(text);
  expect(fields).toEqual({
    coreQuestion: "",
    hiddenTruth: "",
    expectedReaderEffect: "",
    ...filled,
  });
  expect(longForeshadowingFields(formatLongForeshadowingBody(fields))).toEqual(fields);
});
