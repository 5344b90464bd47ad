import { expect, test } from "vitest";
import { plainLine } from "./plain-line";

test.each([
  ["# 海岛人物\n\n## 适用边界\n写**渔村**时用。", "海岛人物 适用边界 写渔村时用。"],
  ["1. **导语**：`雨`\n2. ~~删去~~\n   - > 引文", "1. 导语：雨 2. 删去 引文"],
  ["| 人物 | 说明 |\n| --- | :-: |\n| 林晚 | *守塔人* |", "人物 说明 林晚 守塔人"],
  ["```md\n见[设定](long/a.md)\n```\n***\n---\n![图](a.png)", "见设定 图"],
  ["3 * 4 = 12，a*b，#标签，-5 度", "3 * 4 = 12，a*b，#标签，-5 度"],
])("only the words are left of %j", (markdown, line) => {
  expect(plainLine(markdown)).toBe(line);
});
