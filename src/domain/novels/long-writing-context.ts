import { DEFAULT_LONG_AGENTS_MD } from "./agents-md";

export const DEFAULT_LONG_WRITING_CONTEXT_V1 = DEFAULT_LONG_AGENTS_MD;

/** What earlier versions wrote into every novel. Only ever compared, never written again. */
export const LEGACY_MOBILE_LONG_WRITING_CONTEXT = `# 长篇写作上下文

- 世界观、人物、剧情、正文和连续性账本由同一个长篇智能体维护。
- 写作前先阅读相关设定与上一章正文，不把推测当作事实。
- 每类内容写回各自的文档。
`;

/** What the first versions wrote into a novel of this title. */
export function legacyLongWritingContextTemplate(title: string): string {
  return `# ${title} · 长篇写作约束

- 保持人物动机、世界规则和既有情节连续。
- 未经作者确认，不把推测写成已经发生的事实。
- 正文、设定与人物状态分别写入对应文档。
`;
}

function isLegacyLongWritingContext(content: string, title: string): boolean {
  return content === legacyLongWritingContextTemplate(title);
}

export interface ResolvedLongWritingContext {
  readonly content: string;
  readonly usedFallback: boolean;
  readonly diagnostics: readonly string[];
}

/** What the agent of a novel is told on this run. The file itself stays as it is. */
export function resolveLongWritingContext(stored?: string): ResolvedLongWritingContext {
  if (stored === LEGACY_MOBILE_LONG_WRITING_CONTEXT) {
    return builtinContext("本轮已使用与桌面一致的默认长篇写作方法；原 AGENTS.md 保留。");
  }
  if (stored?.trim()) return { content: stored, usedFallback: false, diagnostics: [] };
  return builtinContext(
    "作品缺少 AGENTS.md，当前运行已临时使用内置长篇写作方法；不会自动覆盖项目文件。",
  );
}

function builtinContext(diagnostic: string): ResolvedLongWritingContext {
  return {
    content: DEFAULT_LONG_WRITING_CONTEXT_V1,
    usedFallback: true,
    diagnostics: [diagnostic],
  };
}

export interface LongWritingContextUpgrade {
  readonly eligible: boolean;
  readonly before: string;
  readonly after: string;
  readonly summary: string;
}

/** Offers the full method in place of an old template, and only if the author never touched it. */
export function previewLongWritingContextUpgrade(
  current: string,
  title: string,
): LongWritingContextUpgrade {
  const eligible =
    isLegacyLongWritingContext(current, title) || current === LEGACY_MOBILE_LONG_WRITING_CONTEXT;
  return {
    eligible,
    before: current,
    after: eligible ? DEFAULT_LONG_WRITING_CONTEXT_V1 : current,
    summary: eligible
      ? "检测到未修改的旧版默认模板，可在作者确认后升级为与桌面端一致的完整长篇写作方法。"
      : "当前内容不是精确的旧版默认模板，不会建议覆盖。",
  };
}

export function confirmLongWritingContextUpgrade(
  { eligible, before, after }: LongWritingContextUpgrade,
  confirmed: boolean,
): string {
  return confirmed && eligible ? after : before;
}
