// The novel of the month's journeys, and what their model does for each prompt.
// Imports no test runner, so that the tests of the Android variant can use it too.

import {
  create,
  found,
  type ModelScript,
  type ModelSteps,
  rewrite,
  submit,
} from "../models/scripted";
import type { ModelServer, RecordedRequest } from "../models/server";
import { PASSWORD } from "../servers/publications";

/** A prompt, the tool calls that it leads to, and the text with which the reply ends. */
export interface Exchange {
  readonly prompt: string;
  readonly script: ModelScript;
  readonly answer: string;
}

export const NOVEL = "守灯人";

const OPENING = "雾是傍晚从海上来的。";
const OLD_FERRYMAN = "“今夜别点了。”老周在门口说，蓑衣上的水滴了一地，“没有船会来。”";
const CLOSING = [
  "她没有回头。师父说过，灯不是点给看得见的船的。",
  "火苗立起来的那一刻，她忽然想不起母亲的声音了。昨天还记得的。她站了一会儿，从怀里摸出那本旧账，在最后一行添上：九月初三，一勺。",
  "雾的深处，有人敲了三下船舷。",
];

/** The first chapter as the author types it, before the agent goes over it. */
export const FIRST_DRAFT = [OPENING, "林晚上了塔，准备点灯。", OLD_FERRYMAN, ...CLOSING].join(
  "\n\n",
);

const FIRST_CHAPTER = [
  OPENING,
  "林晚提着油壶，数完一百零八级石阶。铜灯还留着昨夜的余温，她用袖口擦净灯罩，舀了一勺油，手很稳。",
  OLD_FERRYMAN,
  ...CLOSING,
].join("\n\n");

export const CHAPTERS = [
  ["第一章 雾港", FIRST_CHAPTER],
  ["第二章 夜航船", "船靠岸时没有点灯。\n\n下来的人只问了一句：“塔上还是姓沈的吗？”"],
  ["第三章 旧账", "账本的前十页被人撕掉了。\n\n林晚对着光，看见纸上压着自己的名字。"],
  ["第四章 灯市", "灯市逢七开张，卖的都是别人不要的往事。\n\n她在最里面的摊上听见了母亲的声音。"],
  ["第五章 一勺油", "摊主不收钱。\n\n“一勺换一勺，”他说，“挑你最舍不得的。”"],
  ["第六章 退潮", "潮水退出三里，露出一条石板路。\n\n老周说，十年前也有过这么一回。"],
  ["第七章 沉钟", "路的尽头是一口钟，半截埋在沙里。\n\n钟上刻着历代守灯人，最后一个名字还是新的。"],
  ["第八章 师父的信", "信只有一行：别替我记着。\n\n她读了三遍，把它折进账本。"],
  ["第九章 无灯之夜", "那一夜她没有上塔。\n\n全港的人都梦见了自己忘掉的事。"],
  ["第十章 归航", "天快亮时，雾里浮出十七条船。\n\n林晚划亮火柴。这一回，油是大家凑的。"],
].map(([title = "", text = ""]) => ({ title, text }));

export const LAMP_OIL = "灯油由记忆熬成。每点一夜灯，守灯人就忘掉一件事。";
export const HEROINE = "十九岁，雾港第七代守灯人。把忘掉的事记在一本旧账上。";
export const SKILL = "少用副词，让动词自己说话。";

const chapterId = (context: string, number: number) =>
  found(context, new RegExp(`^${number}\\. 「[^」]+」\\((\\w+)\\)`, "m"));

/** Makes four proposals. */
export const WORLD: Exchange = {
  prompt: "我想写一座靠记忆点灯的海港。先帮我定下规则和主要人物。",
  *script(context) {
    const category_id = found(context, /规则（category_id=(\w+)/);
    yield* create("worldbuilding_item", { category_id, title: "灯油" }, LAMP_OIL);
    const id = found(context, /主角（id=(\w+)/);
    yield* submit("edit", { id, meta: { name: "林晚" } });
    yield* rewrite(id, HEROINE, "core_profile");
    const type_id = found(context, /主要配角（type_id=(\w+)/);
    yield* create("character", { name: "老周", type_id }, "摆渡人，记得林晚忘掉的每一件事。");
  },
  answer: "规则和两位人物都拟好了，请过目。",
};

export const POLISH: Exchange = {
  prompt: "第二段太平了，写出她每天上塔的样子。",
  *script(context) {
    const body = { id: chapterId(context, 1), document: "body" };
    yield ["read", body];
    const change = { content: FIRST_CHAPTER, summary: "重写上塔的一段" };
    yield* submit("edit", { ...body, ...change, allow_overwrite_existing: true });
  },
  answer: "只改了第二段：用石阶和灯罩写出她的熟练，其余没有动。",
};

/** Writes the chapters that the novel lacks up to `last`, and commits `first` to `last` to the ledger. */
export function chaptersWithLedger(first: number, last: number): Exchange {
  return {
    prompt: `写到第 ${last} 章，然后记入连续性账本。`,
    *script(context) {
      const volume_id = found(context, /第 1 卷「[^」]+」\((\w+)\)/);
      const ids: string[] = [];
      for (const [at, { title, text }] of CHAPTERS.slice(first - 1, last).entries()) {
        if (first + at === 1) {
          ids.push(chapterId(context, 1));
          continue;
        }
        const id = yield* create("chapter_card", { volume_id, title }, `${title}的计划。`);
        yield* submit("edit", { id, document: "body", content: text });
        ids.push(id);
      }
      for (const id of ids) yield ["read", { id, document: "body" }];
      const id = ids.at(-1);
      yield* submit("edit", { id, document: "character_state", content: "林晚又忘了一件事。" });
      yield* submit("edit", { id, document: "handoff", content: handoff(last) });
      yield* submit("propose_continuity_commit", {
        chapter_card_ids: ids,
        summary: `第 ${first} 至 ${last} 章`,
        foreshadowing_touchpoint_decisions: [],
      });
    },
    answer: `第 ${first} 至 ${last} 章已经写好并记入账本。`,
  };
}

export const handoff = (chapter: number) => `第 ${chapter} 章止于天亮之前，账本还在林晚怀里。`;

export const NOTE = "雾港的渔船出海前，要在船舷上敲三下。";

export const READ_LIBRARY: Exchange = {
  prompt: "出海有什么规矩？",
  script: () =>
    expectResult("query_linked_material_entries", { mode: "read", entry_name: "出海的规矩" }, NOTE),
  answer: "素材里记着：出海前要敲三下船舷。第一章的结尾正好用上了。",
};

export const SEARCH: Exchange = {
  prompt: "真的灯塔烧什么？",
  script: () => expectResult("web_search", { query: "灯塔" }, "早期的灯塔烧木柴和煤。"),
  answer: "早期烧木柴和煤，后来改用油灯，再用透镜把光聚成一束。",
};

export const USE_SKILL: Exchange = {
  prompt: "按白描的要求检查一遍。",
  script: () => expectResult("load_skill", { name: "白描" }, SKILL),
  answer: "这一章没有多余的副词，“浮出”和“划亮”都立得住。",
};

function* expectResult(tool: string, args: object, expected: string): ModelSteps {
  found(yield [tool, args], new RegExp(`(${expected})`));
}

export const ENDINGS = [
  "灯亮了。林晚合上账本，第一次觉得，忘掉的那些事并没有丢，只是换了人替她记着。",
  "最后一条船进港时，她听见有人喊她的小名。她不记得这个名字，却已经答应了。",
  "雾散了。老周把蓑衣挂回墙上，说今夜大概还有船来。",
];

/** The agent hands one task to the team's only member, who draws the three endings. */
export function serveDraw(server: ModelServer, answer: string): void {
  const draw_variants = ["温暖", "怅然", "留白"];
  const ending = ({ body }: RecordedRequest) => {
    const task = JSON.stringify(body?.messages.at(-1));
    return ENDINGS[draw_variants.findIndex((variant) => task.includes(variant))] ?? "";
  };
  server.reply(
    ({ body }) => {
      const subagent_id = found(JSON.stringify(body?.tools), /(member-[\w-]+)/);
      const tasks = [{ subagent_id, task: "为第一卷写一个收尾", draw_variants }];
      return { toolCalls: [{ name: "spawn_subagent", arguments: { tasks } }] };
    },
    ...draw_variants.map(() => ending),
    answer,
  );
}

/** What the journeys' steps need of a browser's page or of the Android variant. */
export interface Hands {
  press(name: string | RegExp, role?: "button" | "radio" | "switch"): Promise<unknown>;
  type(label: string, text: string): Promise<unknown>;
  see(text: string | RegExp): Promise<unknown>;
}

/** From the skill plaza's login to the downloaded skill in a library of its own. */
export async function installPublishedSkill({ press, type, see }: Hands): Promise<void> {
  await type("用户名", "ann");
  await type("密码", PASSWORD);
  await press("登录");
  await see("共 1 项内容");
  await press("下载");
  await see("下载技能");
  await press("创建并选择技能库");
  await press("确认下载");
  await see(/^技能已安装/);
  await press("返回工作区");
}

/** From the team settings to an enabled team, whose one member draws endings. */
export async function enableDrawTeam({ press, type }: Hands): Promise<void> {
  await press("配置长篇智能体团队");
  await press("添加子智能体");
  await type("成员名称", "收尾");
  await type("调用说明", "需要一段结尾时");
  await type("成员系统提示词", "你只写结尾。");
  await press("子智能体运行模式：纯净·无工具", "radio");
  await press("抽卡模式", "switch");
  await press("抽卡次数：自动（按需）", "radio");
  await press("保存成员");
  await press("返回团队列表");
  await press("长篇智能体团队启用状态", "switch");
}
