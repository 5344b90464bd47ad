/*
 * Shows one setting as a title and a description above three layout cards. It keeps no choice of
 * its own: `value` marks the card, and a press goes to `onChange`, so the mark moves once the
 * parent passes the new value.
 */
import { Text, View } from "react-native";
import type {
  LongWorkspaceFeatureSettings,
  LongWorldbuildingItemLayout,
} from "@/domain/novels/worldbuilding";
import { FormatOptions } from "@/ui/structure/format-options";
import { useStructureStyles } from "@/ui/structure/styles";

interface LongFeatureSettingProps {
  readonly label: string;
  readonly description: string;
  /**
   * Used here only as the React key of the options; the parent names the setting in its mutation
   * itself.
   */
  readonly setting: keyof LongWorkspaceFeatureSettings;
  readonly value: LongWorldbuildingItemLayout;
  readonly pending: boolean;
  readonly onChange: (layout: LongWorldbuildingItemLayout) => void;
}

/**
 * `as const` keeps each value a literal type instead of string, so that the compiler can check it
 * against the layout type of `value` and `onChange`.
 */
const LAYOUTS = [
  {
    value: "top-tabs",
    label: "上方横向标签",
    description: "与 Web 端顶部标签布局保持一致。",
  },
  {
    value: "right-list",
    label: "右侧纵向列表",
    description: "与 Web 端右侧列表布局保持一致。",
  },
  {
    value: "left-tree",
    label: "左侧树形结构",
    description: "把条目继续展开在阶段目录下方。",
  },
] as const;

/** How one family of a novel's entries is laid out. */
export function LongFeatureSetting({
  label,
  description,
  setting,
  value,
  pending,
  onChange,
}: LongFeatureSettingProps) {
  const styles = useStructureStyles();
  return (
    <View style={styles.formatOptions}>
      <View style={styles.rowCopy}>
        <Text style={styles.rowTitle}>{label}</Text>
        <Text style={styles.rowMeta}>{description}</Text>
      </View>
      <FormatOptions
        key={setting}
        label={label}
        options={LAYOUTS}
        value={value}
        disabled={pending}
        onChange={onChange}
      />
    </View>
  );
}
