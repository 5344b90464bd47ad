// What the official service's stand-in offers in the demo.
import type { OfficialService } from "../official-service/server";
import { scriptedWriter } from "./scripted-writer";

export const DEMO_ACCOUNT = { username: "demo", password: "demo-password" };
export const DEMO_SITE_KEYS = { main: "sk-demo-site", topUp: "sk-demo-top-up" };

export function fillOfficialService(service: OfficialService): void {
  service.publicData.alerts = {
    desketop: [
      "这是演示环境：官方服务、联网搜索和网盘都是本机的替身。",
      "在“设置 → 免费模型”里启用演示脚本，不用密钥就能走完一次修改提案。",
    ],
  };
  const script = { id: "demo-script", reply: scriptedWriter };
  service.publicData.freeModels = [{ ...script, label: "演示脚本（不是 AI）" }];
  service.site.models = [
    { ...script, label: "小站演示脚本（不是 AI）", listed: { input: 1, output: 2, cache: 0.1 } },
  ];
  service.site.issueKey(DEMO_SITE_KEYS.main, 20);
  service.site.issueKey(DEMO_SITE_KEYS.topUp, 5);
  // From the second start on, the community is in the service's data file.
  if (service.skills.all.length === 0) seedCommunity(service);
}

function seedCommunity({ accounts, skills, teams }: OfficialService): void {
  accounts.add(DEMO_ACCOUNT.username, DEMO_ACCOUNT.password, "演示作者");
  const owner = accounts.add("lighthouse", crypto.randomUUID(), "灯塔写作社");
  const library = (title: string, kind: string, entries: Readonly<Record<string, string>>) =>
    skills.seed(owner, {
      type: "library",
      title,
      overview: `包含：${Object.keys(entries).join("、")}。`,
      kind,
      library_type: "short",
      entries: Object.entries(entries).map(([title, body]) => ({ title, body, stage_id: "draft" })),
    });

  skills.seed(owner, {
    type: "skill",
    title: "删掉多余的副词",
    overview: "让动词自己说话。",
    kind: "style",
    library_type: "short",
    stage_id: "draft",
    content: "逐句检查副词。删掉后意思不变的就删；意思变了的，换一个更准确的动词。",
  });
  const members = [
    library("开场与收尾", "general", {
      从动作开场: "第一句写一个正在发生的动作，背景留到读者想知道的时候再交代。",
      停在余味上: "结尾回到开头出现过的一件东西，让它有了不同的意思。",
    }),
    library("对白", "style", { 话里有话: "每句对白都带着说话人想要的东西，但不直接说出来。" }),
  ];
  skills.seed(owner, {
    type: "group",
    title: "短篇入门",
    overview: "开场、收尾和对白。",
    memberIds: members.map(({ id }) => id),
  });

  const reviewer = {
    id: "reviewer",
    name: "审稿人",
    description: "通读正文，指出前后矛盾和拖沓之处。",
    systemPrompt: "你是审稿人。读完正文后列出问题和所在位置，不要改动正文。",
    enabled: true,
  };
  teams.seed(owner, {
    title: "短篇审稿组",
    overview: "一位只提意见的审稿人。",
    workspace_type: "short",
    team: { workspaceType: "short", teams: [{ parentAgentId: "short", subagents: [reviewer] }] },
  });
}
