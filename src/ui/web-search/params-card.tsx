/*
 * Draws the card for the two number limits of web search. It keeps no state: the fields show the
 * draft's text, and each change goes up as an edit with a single field, which leaves the parent's
 * other edits alone. The ranges in the labels come from the same constants and provider cap that
 * `buildInput` checks against, so the two agree.
 */
import { View } from "react-native";
import { webSearchProvider } from "@/domain/web-search/providers";
import {
  WEB_SEARCH_PER_RUN_CALL_LIMIT_MAX,
  WEB_SEARCH_PER_RUN_CALL_LIMIT_MIN,
} from "@/domain/web-search/settings";
import { Field, FieldInput, FieldNote } from "@/ui/models/field";
import { SettingsCard } from "@/ui/settings/section";
import type { WebSearchDraft, WebSearchEdits } from "./draft";
import { useWebSearchStyles } from "./styles";

interface ParamsCardProps {
  readonly draft: WebSearchDraft;
  readonly disabled: boolean;
  readonly onEdit: (edits: WebSearchEdits) => void;
}

export function ParamsCard({ draft, disabled, onEdit }: ParamsCardProps) {
  const styles = useWebSearchStyles();
  return (
    <SettingsCard>
      <View style={styles.cardContent}>
        <NumberField
          label="单次最多结果"
          range={[1, webSearchProvider(draft.providerId).maxResultsCap]}
          hint="每次搜索最多返回的网页条数。"
          value={draft.maxResultsText}
          disabled={disabled}
          onChange={(maxResultsText) => onEdit({ maxResultsText })}
        />
        <NumberField
          label="每轮最多搜索"
          range={[WEB_SEARCH_PER_RUN_CALL_LIMIT_MIN, WEB_SEARCH_PER_RUN_CALL_LIMIT_MAX]}
          hint="主智能体与子智能体合计，搜索与读取网页合计。"
          value={draft.perRunText}
          disabled={disabled}
          onChange={(perRunText) => onEdit({ perRunText })}
        />
      </View>
    </SettingsCard>
  );
}

interface NumberFieldProps {
  readonly label: string;
  /**
   * Both ends are included. The range appears in the labels only and doesn't limit what can be
   * typed.
   */
  readonly range: readonly [least: number, most: number];
  readonly hint: string;
  /**
   * Kept as text, so that an emptied or half-typed number can be shown as it stands.
   */
  readonly value: string;
  readonly disabled: boolean;
  readonly onChange: (text: string) => void;
}

function NumberField({ label, range, hint, value, disabled, onChange }: NumberFieldProps) {
  const [least, most] = range;
  // `inputMode` merely suggests a keyboard, and `maxLength` counts characters, so 0 or a number
  // above the range can still be entered; it is refused on saving. Three characters reach 999, and
  // a higher limit would need more.
  return (
    <Field label={`${label}（${least}–${most}）`}>
      <FieldInput
        inputMode="numeric"
        aria-label={`${label}，${least} 到 ${most}`}
        maxLength={3}
        editable={!disabled}
        value={value}
        onChangeText={onChange}
      />
      <FieldNote>{hint}</FieldNote>
    </Field>
  );
}
