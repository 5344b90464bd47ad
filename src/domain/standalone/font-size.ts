/*
 * Rounds a font size to a whole number, then holds it within the shared limits.
 */
import { APPEARANCE_FONT_SIZE_LIMITS } from "@/domain/preferences/font-choices";

export function clampAppearanceFontSize(size: number): number {
  const { min, max } = APPEARANCE_FONT_SIZE_LIMITS;
  return Math.min(max, Math.max(min, Math.round(size)));
}
