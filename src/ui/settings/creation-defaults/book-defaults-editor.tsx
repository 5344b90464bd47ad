/*
 * Edits the template for a short or script work in two tabs, one for plot stages and one for the
 * character structure. The editor keeps no copy of the template: an edit builds a new one around
 * the changed part and hands it up through `onChange`, and the result comes back down as `value`.
 * The tabs depend on each other in one place, where the number of plot stages limits the number of
 * character entries.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import { MAX_BOOK_CHARACTER_DOCUMENTS, MAX_BOOK_PLOT_STAGES } from "@/domain/books/manifest";
import type { BookCreationDefaults } from "@/domain/preferences/creation-defaults";
import { SwitchRow } from "@/ui/kit/controls/switch-row";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { StructureTabs } from "@/ui/structure/tab";
import { useCreationDefaultsStyles } from "./styles";
import { TemplateFormatOptions } from "./template-format-options";
import { TemplateList } from "./template-list";

interface BookDefaultsEditorProps {
  readonly value: BookCreationDefaults;
  readonly onChange: (defaults: BookCreationDefaults) => void;
  readonly disabled: boolean;
}

const TABS = [
  { key: "plot", label: "剧情结构" },
  { key: "characters", label: "人物结构" },
] as const;

export function BookDefaultsEditor(editor: BookDefaultsEditorProps) {
  const styles = useCreationDefaultsStyles();
  // Switching tabs unmounts the other tab, but its edits survive because they live in `value`. The
  // tab bar is not disabled during a save, so both tabs can still be looked at then.
  const [tab, setTab] = useState<(typeof TABS)[number]["key"]>("plot");
  return (
    <View style={styles.editor}>
      <StructureTabs inset tabs={TABS} selected={tab} disabled={false} onSelect={setTab} />
      {tab === "plot" ? <PlotStages {...editor} /> : <CharacterStructure {...editor} />}
    </View>
  );
}

function PlotStages({ value, onChange, disabled }: BookDefaultsEditorProps) {
  const styles = useCreationDefaultsStyles();
  const { plotStages } = value;
  // Counted from the draft on each render, so the note follows the switches at once. With three
  // stages of which one is off, the note says 2 while the list heading still says 3.
  const enabledCount = plotStages.filter(({ enabled }) => enabled).length;
  return (
    <>
      <Text style={styles.note}>{`已启用 ${enabledCount} 项，至少保留一项启用。`}</Text>
      <TemplateList
        label="剧情结构"
        items={plotStages}
        onChange={(stages) => onChange({ ...value, plotStages: stages })}
        create={(entry) => ({ ...entry, description: "", enabled: true })}
        disabled={disabled}
        minItems={1}
        maxItems={MAX_BOOK_PLOT_STAGES}
        renderFields={(stage, update) => (
          <PlotStageFields stage={stage} onChange={update} disabled={disabled} />
        )}
      />
    </>
  );
}

/**
 * Taken from the domain type by index, so a field added to a stage there shows up here as well.
 */
type PlotStageTemplate = BookCreationDefaults["plotStages"][number];

interface PlotStageFieldsProps {
  readonly stage: PlotStageTemplate;
  /**
   * Expects the whole stage, not just the changed field. `TemplateList` puts it back at the
   * stage's own index.
   */
  readonly onChange: (stage: PlotStageTemplate) => void;
  readonly disabled: boolean;
}

/**
 * Both controls spread the old stage before setting their field, which keeps the key and the
 * title. The title has its own input in the card and serves here to tell the controls of different
 * stages apart for screen readers.
 */
function PlotStageFields({ stage, onChange, disabled }: PlotStageFieldsProps) {
  const styles = useCreationDefaultsStyles();
  return (
    <>
      <View>
        <FieldLabel>说明</FieldLabel>
        <FormTextInput
          multiline
          aria-label={`${stage.title}说明`}
          value={stage.description}
          maxLength={20_000}
          editable={!disabled}
          onChangeText={(description) => onChange({ ...stage, description })}
          style={styles.description}
        />
      </View>
      <SwitchRow
        accessibilityLabel={`${stage.title}默认启用`}
        value={stage.enabled}
        disabled={disabled}
        onChange={(enabled) => onChange({ ...stage, enabled })}
        style={styles.enabled}
      >
        <Text style={styles.enabledText}>{stage.enabled ? "默认启用" : "默认关闭"}</Text>
      </SwitchRow>
    </>
  );
}

function CharacterStructure({ value, onChange, disabled }: BookDefaultsEditorProps) {
  const styles = useCreationDefaultsStyles();
  // The stages are needed for the entry limit: the maximum number of character documents, less one
  // for each stage, less one more. Stages that are switched off count too, so adding any stage
  // lowers the limit by one.
  const { characterStructure: structure, plotStages } = value;
  // Merges on two levels because the structure is nested. A change of `format` alone keeps
  // `items`, which is why the entries are back after switching to text and then to list again.
  const change = (changes: Partial<typeof structure>) =>
    onChange({ ...value, characterStructure: { ...structure, ...changes } });
  return (
    <>
      <TemplateFormatOptions
        label="默认人物样式"
        value={structure.format}
        onChange={(format) => change({ format })}
        disabled={disabled}
      />
      {structure.format === "list" ? (
        <TemplateList
          label="人物条目"
          items={structure.items}
          onChange={(items) => change({ items })}
          create={(entry) => entry}
          disabled={disabled}
          maxItems={MAX_BOOK_CHARACTER_DOCUMENTS - plotStages.length - 1}
        />
      ) : (
        <Text style={styles.note}>
          {`新作品只生成人物文本。已配置的 ${structure.items.length} 个人物条目保留在模板中，切回条目样式后可继续编辑。`}
        </Text>
      )}
    </>
  );
}
