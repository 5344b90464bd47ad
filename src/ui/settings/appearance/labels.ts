import type { UserPreferences } from "@/domain/preferences/preferences";

export type Appearance = UserPreferences["appearance"];

/** In the order in which they are offered. */
export const APPEARANCE_LABELS = {
  system: "跟随系统",
  light: "浅色",
  dark: "深色",
} as const satisfies Record<Appearance, string>;
