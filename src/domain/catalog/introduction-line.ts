import { plainLine } from "@/domain/core/text/plain-line";

/** A library's introduction in one line. Its first heading is left out, since it repeats the library's name. */
export function introductionLine(introduction: string): string {
  return plainLine(introduction.replace(/^\s*# .*\n/, ""));
}
