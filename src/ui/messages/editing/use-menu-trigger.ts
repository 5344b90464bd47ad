import type { PressableProps } from "react-native";

const ACTIONS = [{ name: "activate", label: "打开消息操作" }];

/** The ways to open a message's menu other than a long press: on the phone, a screen reader's. */
export function useMenuTrigger(open: () => void): PressableProps {
  return {
    accessibilityHint: "长按打开复制、编辑菜单",
    accessibilityActions: ACTIONS,
    onAccessibilityAction: open,
    onAccessibilityTap: open,
  };
}
