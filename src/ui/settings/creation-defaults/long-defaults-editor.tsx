/*
 * Edits the template for a long work in three tabs: worldbuilding categories, character types and
 * default layouts. The first two are arrays handled by the shared list, while the layouts are a
 * fixed set of choices stored in one object. Whichever tab is open, a change produces a complete
 * new template for `onChange`, so the parts on the other tabs are carried along untouched.
 */
import { useState } from "react";
import { View } from "react-native";
import {
  type LongCreationDefaults,
  MAX_NOVEL_ENTRIES,
} from "@/domain/preferences/creation-defaults";
import { LongFeatureSetting } from "@/ui/structure/long/feature-setting";
import { StructureTabs } from "@/ui/structure/tab";
import { useCreationDefaultsStyles } from "./styles";
import { TemplateFormatOptions } from "./template-format-options";
import { TemplateList } from "./template-list";

interface LongDefaultsEditorProps {
  readonly value: LongCreationDefaults;
  readonly onChange: (defaults: LongCreationDefaults) => void;
  readonly disabled: boolean;
}

const TABS = [
  { key: "worldbuilding", label: "世界观分类" },
  { key: "characterTypes", label: "人物类型" },
  { key: "layouts", label: "默认布局" },
] as const;

/**
 * Each `setting` is a key of `featureSettings`, used both to read the current layout and to write
 * the new one. `as const` keeps the keys as literal types, so a misspelled key fails to compile
 * where it is used as an index.
 */
const LAYOUT_SETTINGS = [
  {
    setting: "worldbuildingItemLayout",
    label: "世界观条目样式",
    description: "世界观概览与条目的默认排列。",
  },
  {
    setting: "characterAndContinuityItemLayout",
    label: "人物与连续性条目样式",
    description: "人物和连续性文件的默认排列。",
  },
  {
    setting: "plotItemLayout",
    label: "剧情设计条目样式",
    description: "故事线、剧情点与章卡的默认排列。",
  },
] as const;

/**
 * The two lists differ in their rules. A new category starts in list format and the categories may
 * all be removed, since no minimum is passed. A character type consists of just a key and a title,
 * so `create` returns the entry as it is, and the last one can't be removed.
 */
export function LongDefaultsEditor({ value, onChange, disabled }: LongDefaultsEditorProps) {
  const styles = useCreationDefaultsStyles();
  // Holds just the open tab. The edited data stays with the caller, so nothing is lost when a
  // tab's content unmounts.
  const [tab, setTab] = useState<(typeof TABS)[number]["key"]>("worldbuilding");
  return (
    <View style={styles.editor}>
      <StructureTabs inset tabs={TABS} selected={tab} disabled={false} onSelect={setTab} />
      {tab === "worldbuilding" && (
        <TemplateList
          label="世界观分类"
          items={value.worldbuilding}
          onChange={(worldbuilding) => onChange({ ...value, worldbuilding })}
          create={(entry) => ({ ...entry, format: "list" as const })}
          disabled={disabled}
          maxItems={MAX_NOVEL_ENTRIES}
          renderFields={(category, update) => (
            <TemplateFormatOptions
              label={`${category.title}默认样式`}
              value={category.format}
              onChange={(format) => update({ ...category, format })}
              disabled={disabled}
            />
          )}
        />
      )}
      {tab === "characterTypes" && (
        <TemplateList
          label="人物类型"
          items={value.characterTypes}
          onChange={(characterTypes) => onChange({ ...value, characterTypes })}
          create={(entry) => entry}
          disabled={disabled}
          minItems={1}
          maxItems={MAX_NOVEL_ENTRIES}
        />
      )}
      {tab === "layouts" &&
        LAYOUT_SETTINGS.map(({ setting, label, description }) => (
          <LongFeatureSetting
            key={setting}
            label={label}
            description={description}
            setting={setting}
            value={value.featureSettings[setting]}
            pending={disabled}
            onChange={(layout) =>
              onChange({
                ...value,
                featureSettings: { ...value.featureSettings, [setting]: layout },
              })
            }
          />
        ))}
    </View>
  );
}
