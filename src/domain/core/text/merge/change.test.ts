import { expect, it } from "vitest";
import { mergeChange, mergeTyping } from "./change";
import { mergeInOrder } from "./in-order";

it.each([
  ["another line", "一\n二\n三", "一\n贰\n三", "壹\n二\n三", "壹\n贰\n三"],
  ["the line before", "一\n二", "一\n贰", "壹\n二", "壹\n贰"],
  [
    "the end of the last line, when a paragraph follows",
    "一",
    "一\n\n二",
    "一。又",
    "一。又\n\n二",
  ],
  [
    "a paragraph that the change builds on, and that was rejected",
    "一\n\n甲",
    "一\n\n甲\n\n乙",
    "一",
    "一\n\n乙",
  ],
  [
    "the place where a later paragraph was accepted first",
    "一",
    "一\n\n甲",
    "一\n\n乙",
    "一\n\n甲\n\n乙",
  ],
  [
    "a paragraph that is gone, beside which the change moves an empty line",
    "\n二",
    "一\n二\n",
    "",
    "一\n",
  ],
  [
    "the last paragraph, before which another was rejected",
    "一\n\n甲\n\n二",
    "一\n\n甲",
    "一\n\n二",
    "一",
  ],
  [
    "what was begun below the same heading",
    "# 章\n\n",
    "# 章\n\n甲\n\n乙",
    "# 章\n\n一\n\n二\n",
    "# 章\n\n甲\n\n乙\n\n一\n\n二",
  ],
  ["nothing of a text whose paragraphs were all removed", "一\n二\n", "一\n", "二\n", ""],
  ["the end of the last line, which neither has kept", "甲。\n", "乙。丙", "甲。", "乙。丙"],
  [
    "a line that the text has more than once, and that the change adds once more",
    "林晚\n嗯。\n陈守\n走吧。\n林晚\n好。",
    "林晚\n嗯。\n陈守\n走吧。\n林晚\n好。\n林晚\n等我。",
    "陈守\n走吧。\n林晚\n好。",
    "陈守\n走吧。\n林晚\n好。\n林晚\n等我。",
  ],
  [
    "the new place of a paragraph that the change corrects",
    "灯灭了。\n\n风停了，街上一个人也没有。",
    "灯都灭了。门开着。\n\n风停了，街上一个人也没有。",
    "风停了，街上一个人也没有。\n\n灯灭了。",
    "风停了，街上一个人也没有。\n\n灯都灭了。门开着。",
  ],
  [
    "a correction in a paragraph that has changed places with another",
    "灯灭了。\n\n风停了，街上一个人也没有。\n\n门开着。",
    "灯都灭了。\n\n风停了，街上一个人也没有。\n\n门开着。",
    "门开着。\n\n风停了，街上一个人也没有。\n\n灯灭了。",
    "门开着。\n\n风停了，街上一个人也没有。\n\n灯都灭了。",
  ],
  [
    "a paragraph that the change moves, and before which another was written",
    "风停了，街上一个人也没有。\n\n林晚走上楼梯。茶凉透了。",
    "林晚走上楼梯。茶凉透了。\n\n风停了，街上一个人也没有。",
    "风停了，街上一个人也没有。\n\n门开着。\n\n林晚走上楼梯，茶凉透了。",
    "林晚走上楼梯，茶凉透了。\n\n风停了，街上一个人也没有。\n\n门开着。",
  ],
  [
    "a line break that went with the end of one paragraph and all of the next",
    "风停了。钟响了。\n\n灯灭了。\n\n林晚走上楼梯。",
    "风停了。钟响了。\n\n灯灭了。\n\n林晚走上楼梯。\n\n门开着。",
    "风停了。林晚走上楼梯。",
    "风停了。林晚走上楼梯。\n\n门开着。",
  ],
  ["the same lines in the same way", "一\n二\n三", "壹\n二\n叁", "壹\n二\n三", "壹\n二\n叁"],
  ["all line ends", "一\r\n二\r\n三", "一\r\n贰\n三", "壹\n二\n三", "壹\n贰\n三"],
  [
    "a text with carriage returns",
    "一\r\n二\r\n三",
    "一\n贰\n三",
    "壹\r\n二\r\n三",
    "壹\r\n贰\r\n三",
  ],
])("keeps what has changed elsewhere: %s", (_, before, after, current, text) => {
  expect(mergeChange(before, after, current)).toMatchObject({ text, collides: false });
});

it.each([
  ["the same line", "一\n二", "一\n贰", "一\n两", "一\n贰"],
  [
    "another sentence of the same line",
    "甲。乙。丙。",
    "甲。乙。病。",
    "假。乙。丙。",
    "假。乙。病。",
  ],
  ["a line that is gone", "一\n二\n三", "一\n贰\n三", "一\n三", "一\n贰\n三"],
  ["an empty text, where both stay", "", "甲", "乙", "甲\n\n乙"],
  [
    "the last of two corrected paragraphs, behind which another was written",
    "风停了。\n\n林晚走上楼梯。",
    "风停了。\n\n林晚慢慢走上楼梯。",
    "风早停了。\n\n林晚走上了楼梯。\n\n门开着。",
    "风早停了。\n\n林晚慢慢走上了楼梯。\n\n门开着。",
  ],
  [
    "a paragraph that was cut in two",
    "风停了。林晚走上楼梯。",
    "风停了。林晚慢慢走上楼梯。",
    "风停了。\n\n林晚走上楼梯。",
    "风停了。\n\n林晚慢慢走上楼梯。",
  ],
  [
    "a sentence that the change cuts in two, and behind which others were written",
    "林晚数着台阶，茶凉透了。",
    "林晚数着台阶，\n\n门开了。茶凉透了。",
    "林晚数着台阶，茶凉透了。灯还亮着。\n\n钟敲了三下。",
    "林晚数着台阶，\n\n门开了。茶凉透了。灯还亮着。\n\n钟敲了三下。",
  ],
  [
    "a line that was joined to the next",
    "他走上楼\n灯灭了",
    "他慢慢走上楼\n灯灭了",
    "他走上楼灯灭了",
    "他慢慢走上楼灯灭了",
  ],
  [
    "a sentence that was removed, and that the change moves",
    "风停了。\n\n林晚走上楼梯。\n\n灯灭了。",
    "林晚走上楼梯。\n\n风停了。\n\n灯灭了。",
    "林晚走上楼梯。\n\n灯灭了。",
    "林晚走上楼梯。\n\n风停了。\n\n灯灭了。",
  ],
  [
    "a sentence to which the next one was joined",
    "林晚数着台阶。茶凉透了。",
    "林晚慢慢数着台阶。茶凉透了。",
    "林晚数着台阶，茶凉透了。",
    "林晚慢慢数着台阶，茶凉透了。",
  ],
  [
    "two sentences that were joined, and that the change rewrites",
    "林晚慢慢走上楼梯。茶早就凉透了。",
    "林晚慢慢走上楼去。茶就凉了。",
    "林晚慢慢走上楼梯，茶早就凉透了。",
    "林晚慢慢走上楼去。茶就凉了。",
  ],
  [
    "a word that the change continues, and that was rejected",
    "那天晚上林晚慢慢走上楼梯。",
    "那天晚上林晚慢慢地走上楼梯。",
    "那天晚上林晚走上楼梯。",
    "那天晚上林晚慢慢地走上楼梯。",
  ],
  [
    "a word that is there already, and was continued",
    "他把那封信放进抽屉。",
    "他把那封信放进抽屉里。",
    "他把那封信放进抽屉里锁好。",
    "他把那封信放进抽屉里。",
  ],
  [
    "a sentence that the change removes, with all that was corrected in it",
    "风停了。林晚走上楼梯。",
    "风停了。",
    "风停了。林晚慢慢走上楼梯。",
    "风停了。",
  ],
  [
    "a sentence that gave way to a new one, and needs no correction",
    "风停了。林晚走上楼梯。",
    "风停了。林晚慢慢走上楼梯。",
    "风停了。钟敲了三下。",
    "风停了。钟敲了三下。",
  ],
  [
    "a paragraph that is gone, and in which the change renames someone",
    "沈砚推开门。\n\n灯灭了。沈砚走上楼梯，沈砚很累。\n\n沈砚睡了。",
    "陆沉推开门。\n\n灯灭了。陆沉走上楼梯，陆沉很累。\n\n陆沉睡了。",
    "沈砚推开门。\n\n沈砚睡了。",
    "陆沉推开门。\n\n陆沉睡了。",
  ],
  [
    "a sentence that was cut in two, and of which the change corrects two words",
    "床铺叠得整整齐齐，沈砚的信压在枕头下面。",
    "床铺叠得一丝不乱，沈砚的信压在枕头底下。",
    "床铺叠得整整齐齐。沈砚的信压在枕头下面。",
    "床铺叠得一丝不乱，沈砚的信压在枕头底下。",
  ],
  [
    "a short paragraph that was begun behind a sentence which the change writes anew",
    "风停了。灯灭了。",
    "风停了。林晚数着台阶走上楼去。",
    "风停了。灯都灭了。\n\n谁？",
    "风停了。林晚数着台阶走上楼去。\n\n谁？",
  ],
  [
    "a paragraph that the change removes, and that went with more",
    "风停了。钟响了。\n\n灯灭了。\n\n林晚走上楼梯。",
    "风停了。钟响了。\n\n林晚走上楼梯。",
    "风停了。林晚走上楼梯。",
    "风停了。林晚走上楼梯。",
  ],
  [
    "a sentence that the change removes, and that was joined to another",
    "风停了。林晚走上楼梯。",
    "林晚走上楼梯。",
    "风停了，林晚走上楼梯。",
    "风停了，林晚走上楼梯。",
  ],
  [
    "a sentence that is gone, and to which the change has joined another",
    "风停了。林晚走上楼梯。茶凉透了。",
    "风停了。林晚走上楼梯，茶凉透了。",
    "风停了。茶凉透了。",
    "风停了。茶凉透了。",
  ],
  [
    "a sentence in whose place more was written, which stays beside what replaces it",
    "风停了。灯灭了。",
    "风停了。门开着。",
    "风停了。林晚数着台阶。钟敲了三下。",
    "风停了。门开着。林晚数着台阶。钟敲了三下。",
  ],
  [
    "an empty text in which two were begun, and are not mixed",
    "",
    "甲\n\n乙\n",
    "一\n\n二",
    "甲\n\n乙\n\n一\n\n二\n",
  ],
])("tells of a collision: %s", (_, before, after, current, text) => {
  expect(mergeChange(before, after, current)).toMatchObject({ text, collides: true });
});

it.each(["", "\n", "\n\n"])(
  "lets a run's edits of one text be accepted in any order, and keeps rejected ones out: %j",
  (end) => {
    const original = `一。\n\n二。\n\n三。${end}`;
    const steps = [
      original,
      `甲。\n\n二。\n\n三。${end}`,
      `甲。\n\n二。\n\n三。\n\n四。${end}`,
      `甲。\n\n乙。\n\n三。\n\n四。\n\n五。${end}`,
    ];
    const edits = steps.slice(1).map((after, at) => ({ before: steps[at] ?? "", after }));
    const orders = [
      [0, 1, 2],
      [2, 1, 0],
      [1, 2, 0],
      [1, 0, 2],
    ];
    for (const order of orders) {
      for (const accepted of [0, 1, 2, 3, 4, 5, 6, 7]) {
        const text = order
          .filter((at) => accepted & (1 << at))
          .reduce((current, at) => {
            const { before, after } = edits[at] ?? expect.unreachable();
            const merged = mergeChange(before, after, current);
            expect(merged.collides).toBe(false);
            return merged.text;
          }, original);
        const lines = [accepted & 1 ? "甲。" : "一。", accepted & 4 ? "乙。" : "二。", "三。"];
        const added = [...(accepted & 2 ? ["四。"] : []), ...(accepted & 4 ? ["五。"] : [])];
        expect(text).toBe([...lines, ...added].join("\n\n") + end);
      }
    }
  },
);

it.each([
  [
    "another part of the same sentence",
    "他走了。",
    "他走了过去。",
    "他慢慢走了。",
    "他慢慢走了过去。",
  ],
  [
    "a sentence that was written anew",
    "他走了。",
    "他走了过去。",
    "灯灭了。",
    "他走了过去。灯灭了。",
  ],
  [
    "a paragraph beside which the author joins two",
    "风停了。灯灭了。\n\n门开着。",
    "风停了。门开着。",
    "风停了。灯都灭了。\n\n雨来了。\n\n门开着。",
    "风停了。灯都灭了。\n\n雨来了。\n\n门开着。",
  ],
  [
    "a sentence at the start of a paragraph that was joined to the one before",
    "风停了。\n\n林晚走上楼梯。门开着。",
    "风停了。\n\n灯灭了。林晚走上楼梯。门开着。",
    "风停了。林晚走上楼梯。\n\n门开着。",
    "风停了。灯灭了。林晚走上楼梯。\n\n门开着。",
  ],
  [
    "a line that the author joins to the next",
    "他走上楼\n灯灭了",
    "他走上楼灯灭了",
    "他慢慢走上楼\n灯灭了",
    "他慢慢走上楼灯灭了",
  ],
])("loses nothing to what is typed while a change lands: %s", (_, before, typed, current, text) => {
  expect(mergeTyping(before, typed, current)).toBe(text);
});

it("adds nothing again that a later change has brought along", () => {
  const later = { before: "", after: "风停了。灯灭了。" };
  const change = { before: "风停了。", after: later.after };
  expect(mergeInOrder(change, later.after, [later]).text).toBe(later.after);
});

it("replaces a paragraph that a later change had moved until the author undid that", () => {
  const change = { before: "风停了。\n\n林晚走上楼梯。", after: "钟响了。\n\n林晚走上楼梯。" };
  const later = { before: change.before, after: "林晚走上楼梯。\n\n风停了。" };
  const current = `门开着。\n\n${change.before}`;
  expect(mergeInOrder(change, current, [later]).text).toBe(`门开着。\n\n${change.after}`);
});

it("merges edits that lie far apart in a long text", () => {
  const lines = Array.from({ length: 3_000 }, (_, line) => `第${line}句。`);
  const merged = mergeChange(
    lines.join("\n\n"),
    lines.with(1_500, "改。").join("\n\n"),
    lines.toSpliced(2_990, 0, "后。").toSpliced(10, 0, "前。").join("\n\n"),
  );
  const both = lines.with(1_500, "改。").toSpliced(2_990, 0, "后。").toSpliced(10, 0, "前。");
  expect(merged).toMatchObject({ text: both.join("\n\n"), collides: false });
});

it("merges a text with more lines than a call takes arguments", () => {
  const lines = "字\n".repeat(150_000);
  const { text } = mergeChange(`${lines}一`, `${lines}二`, `首${lines}一`);
  expect(text === `首${lines}二`).toBe(true);
});
