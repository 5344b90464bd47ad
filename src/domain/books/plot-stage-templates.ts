/** The plot stages that a new short story or script can begin with. */
export const DEFAULT_BOOK_PLOT_STAGES = [
  {
    key: "worldbuilding",
    title: "世界观",
    filename: "worldbuilding.md",
    description:
      "写清故事的时代背景、运行规则、地理与时间、势力格局，以及会限制选择、制造冲突的科技或超自然设定。只保留剧情真正用得上的内容，并与已确认的人物和剧情保持一致；尚未想定的部分先明确标为待定。",
  },
  {
    key: "plot_design",
    title: "剧情设计",
    filename: "plot-design.md",
    description:
      "确定核心设定、人物目标与主要冲突，理清完整的因果链、关键转折、真实时间线和结局兑现。每个情节点都写明触发、选择、后果与随之升高的压力，并区分事件真实发生的顺序和读者得知它的顺序。",
  },
  {
    key: "intro_design",
    title: "导语设计",
    filename: "intro-design.md",
    description:
      "给出书名建议、开篇导语和前十秒就抓住读者的钩子。导语要与主线保持一致，用具体的处境和反常的细节建立悬念，先让读者发问，不提前泄露真相、反转与结局。",
  },
  {
    key: "plot_refine",
    title: "剧情细化",
    filename: "plot-refine.md",
    description:
      "把已确认的剧情细化为可以直接动笔的场景链，逐场写明节拍、信息释放、人物选择、情绪推进、伏笔与回收，让每一场都切实改变局面。这里只安排场景，不写成正文，也不擅自改动已经确认的主线。",
  },
  {
    key: "narrative_perspective",
    title: "叙事视角",
    filename: "narrative-perspective.md",
    description:
      "确定叙事人称、视角人物、时态、叙述距离与语气，写明每个节点上读者和人物分别知道什么、误信什么，并约定什么时候可以切换视角、切换时怎样才不让读者迷失。",
  },
  {
    key: "outline",
    title: "大纲",
    filename: "outline.md",
    description:
      "汇总成驱动逐节写作的完整大纲。先写作品定位、目标、核心冲突、总节数与各节顺序；再逐节列出标题、字数、出场人物、场景、开场时各人的状态、情节经过、关键选择、转折、释放的信息、结尾钩子，以及本节造成的状态变化和回收的伏笔。发现与人物或剧情冲突的地方，先标明，再用最小的改动解决，不另起一套设定，也不覆盖已有的内容。",
  },
] as const;

/** The stages that are switched on unless the author chose otherwise. */
const DEFAULT_NEW_BOOK_ENABLED_PLOT_STAGE_KEYS: ReadonlySet<string> = new Set([
  "plot_design",
  "intro_design",
  "plot_refine",
]);

/**
 * Answers by template `key`, not by title or filename: `plot_design`, `intro_design` and
 * `plot_refine` give true, and the other three templates, such as `outline`, give false. An
 * unknown key also gives false instead of failing. Because the set holds plain strings, the
 * compiler does not tie it to the template list: if a key is renamed in the list alone, its stage
 * quietly counts as switched off by default. Change both places together.
 */
export function isDefaultNewBookPlotStageEnabled(key: string): boolean {
  return DEFAULT_NEW_BOOK_ENABLED_PLOT_STAGE_KEYS.has(key);
}
