/*
 * Offers the choice between text and list format with fixed wording, so that book and long
 * templates present it alike, and leaves the current value and its changes to the caller.
 */
import { FormatOptions } from "@/ui/structure/format-options";

type TemplateFormat = "text" | "list";

interface TemplateFormatOptionsProps {
  readonly label: string;
  readonly value: TemplateFormat;
  readonly onChange: (format: TemplateFormat) => void;
  readonly disabled: boolean;
}

const FORMATS = [
  { value: "text", label: "文本样式", description: "新建时使用一个连续文本。" },
  { value: "list", label: "条目样式", description: "新建时使用概览和独立条目。" },
] as const;

export function TemplateFormatOptions(choice: TemplateFormatOptionsProps) {
  return <FormatOptions inRow options={FORMATS} {...choice} />;
}
