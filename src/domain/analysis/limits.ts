// The schemas refuse the same things, but their failure reads as damaged data. These checks cover
// the limits that an author can reach, and say which one it is.
import { QuillmereError } from "@/domain/core/app-error";
import {
  ANALYSIS_LENGTH_LIMITS,
  type AnalysisProfile,
  type AnalysisSource,
  MAX_ANALYSIS_SOURCES,
  MAX_STORED_PROFILES,
} from "./records";

const limits = ANALYSIS_LENGTH_LIMITS;

export function assertSourceLimits(sources: readonly AnalysisSource[]): void {
  if (sources.length > MAX_ANALYSIS_SOURCES) refuse("最多保留 10 本短篇，请先移除不再需要的短篇。");
  for (const source of sources) {
    const title = source.title.trim();
    const { length } = source.text.trim();
    if (title === "" || title.length > limits.title) refuse("书名须为 1–256 个字，请修改后重试。");
    if (length === 0) refuse(`《${title}》没有正文，请检查后重试。`);
    if (length > limits.text) refuse(`《${title}》超过 2,000,000 字，请缩短后重试。`);
  }
}

export function assertProfileLimits(profiles: readonly AnalysisProfile[]): void {
  if (profiles.length > MAX_STORED_PROFILES) refuse("最多保留 30 个预设，请先删除不再需要的预设。");
  for (const { name, systemPrompt } of profiles) {
    if (name.trim().length > limits.name) refuse("预设名称最多 120 个字，请缩短后重试。");
    if (systemPrompt.length > limits.systemPrompt) {
      refuse("系统提示词最多 100,000 字，请缩短后重试。");
    }
  }
}

function refuse(message: string): never {
  throw new QuillmereError("configuration", message);
}
