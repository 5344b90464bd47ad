import { marked } from "marked";
import { parseBlocks } from "@/ui/markdown/blocks";
import { parseInline } from "@/ui/markdown/inline";
import { openBundledPage } from "./bundled-page";
import type { streamedReply } from "./markdown.page";
import type { Bench } from "./run";

type GoOn = ReturnType<typeof streamedReply>;

const PASSAGE = `## 第三章 夜雨

他推开门，屋里**没有人**。桌上的灯还亮着，\`信\`压在杯底，见[旧案](https://example.com/a)。
窗外的雨一阵紧过一阵，像有人在檐下来回走。

- 先写门外的声音
- 再写桌上的信

> 你来得太晚了。

| 人物 | 此刻 |
| --- | :-: |
| 沈砚 | 在门口 |

`;
const REPLY = PASSAGE.repeat(Math.ceil(100_000 / PASSAGE.length));

/** What reading a long reply costs, whole and while it arrives. */
const markdown: Bench = async (compare) => {
  await compare({
    what: "parse a reply of 100,000 characters",
    ours: ["blocks and spans", () => parseBlocks(REPLY).map(({ content }) => parseInline(content))],
    beside: ["marked", () => marked.lexer(REPLY)],
  });
  const page = await openBundledPage("markdown.page.tsx");
  const reply = (begun: number) =>
    page.evaluateHandle<GoOn>(`bundle.streamedReply(${JSON.stringify(REPLY.repeat(3))}, ${begun})`);
  const long = await reply(REPLY.length);
  const short = await reply(0);
  await compare({
    what: "parse and draw 50 batches of a streamed reply",
    ours: ["after 100,000 characters", () => long.evaluate((goOn) => goOn(50))],
    beside: ["at its start", () => short.evaluate((goOn) => goOn(50, 0))],
  });
  await page.close();
};

export default markdown;
