/*
 * Words the permission mode; anything but "auto" reads as asking first.
 */
import type { UserPreferences } from "@/domain/preferences/preferences";

export function approvalModeLabel(mode: UserPreferences["permissionMode"]): string {
  return mode === "auto" ? "替我审批" : "请求批准";
}
