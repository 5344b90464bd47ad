import { type Segment, SegmentedControl } from "@/ui/kit/controls/segmented-control";
import { scoped } from "./labels";

interface SegmentedFieldProps<Value extends string> {
  readonly label: string;
  readonly options: readonly Segment<Value>[];
  readonly value: Value;
  readonly disabled?: boolean;
  /** Ignores presses without looking disabled. */
  readonly busy?: boolean;
  readonly onChange: (value: Value) => void;
}

/** Begins each option's accessibility label with its own, as a member has several such fields. */
export function SegmentedField<Value extends string>({
  options,
  ...field
}: SegmentedFieldProps<Value>) {
  const scopedOptions = options.map((option) => ({
    ...option,
    accessibilityLabel: scoped(field.label, option.label),
  }));
  return <SegmentedControl {...field} options={scopedOptions} />;
}
