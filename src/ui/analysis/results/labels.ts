/*
 * Turns fields of an analysis record into the short Chinese texts that the result views show.
 */
import type { AnalysisOutput, AnalysisRecord } from "@/domain/analysis/records";

/** In the device's time zone, as "3月5日 17:07". */
export function formatAnalysisTime(isoTime: string): string {
  const time = new Date(isoTime);
  const clock = [time.getHours(), time.getMinutes()].map((part) => `${part}`.padStart(2, "0"));
  // `getMonth()` counts from 0, so March gives 2 and needs the 1 added.
  return `${time.getMonth() + 1}月${time.getDate()}日 ${clock.join(":")}`;
}

export function sourcesLabel({ sourceTitles }: AnalysisRecord): string {
  // No separator is needed, as the brackets part the titles: two give 《A》《B》.
  return sourceTitles.map((title) => `《${title}》`).join("");
}

export function libraryWord({ domain }: AnalysisOutput): string {
  return domain === "skill" ? "技能库" : "素材库";
}
