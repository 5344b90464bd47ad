import { View } from "react-native";
import { WorkspaceCharacterFormatOption } from "@/ui/structure/format-option";
import { useCreationDefaultsStyles } from "./creation-defaults-styles";

type TemplateFormat = "text" | "list";

interface TemplateFormatOptionsProps {
  readonly label: string;
  readonly value: TemplateFormat;
  readonly onChange: (format: TemplateFormat) => void;
  readonly disabled: boolean;
}

const FORMATS = [
  { format: "text", label: "文本样式", description: "新建时使用一个连续文本。" },
  { format: "list", label: "条目样式", description: "新建时使用概览和独立条目。" },
] as const;

export function TemplateFormatOptions({
  label,
  value,
  onChange,
  disabled,
}: TemplateFormatOptionsProps) {
  const styles = useCreationDefaultsStyles();
  return (
    <View role="radiogroup" aria-label={label} style={styles.formats}>
      {FORMATS.map((option) => (
        <View key={option.format} style={styles.format}>
          <WorkspaceCharacterFormatOption
            label={option.label}
            description={option.description}
            selected={option.format === value}
            disabled={disabled}
            onPress={() => onChange(option.format)}
          />
        </View>
      ))}
    </View>
  );
}
