/*
 * Edits a list of skills that the parent owns. Each add, removal or keystroke builds a new array
 * and sends it through onChange; the one piece of state kept here is the selected id. The selected
 * skill is looked up again at each render, and its fields are keyed by id, so choosing another
 * skill mounts fresh inputs.
 */
import { useState } from "react";
import { View } from "react-native";
import {
  LIBRARY_AGENT_MAX_SKILLS,
  LIBRARY_AGENT_SKILL_MAX_CONTENT_LENGTH,
} from "@/domain/catalog/agent/limits";
import type { LibraryAgentSkill } from "@/domain/catalog/agent/settings";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FormTextInput } from "@/ui/kit/forms/text-input";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { Field } from "@/ui/models/field";
import { useLibrarySettingsStyles } from "./styles";

interface LibraryMethodSkillsProps {
  readonly skills: readonly LibraryAgentSkill[];
  readonly disabled: boolean;
  readonly onChange: (skills: readonly LibraryAgentSkill[]) => void;
}

/** The list of a library agent's method skills, and the fields of the selected one. */
export function LibraryMethodSkills({ skills, disabled, onChange }: LibraryMethodSkillsProps) {
  const styles = useLibrarySettingsStyles();
  const { showWarning } = useAppToast();
  const confirm = useConfirm();
  const [selectedId, setSelectedId] = useState(skills[0]?.id);
  // If the selected id is no longer in the list, say after the parent replaced it, the first skill
  // is shown. Later code compares with this object by identity, so it must come from the current
  // array.
  const shown = skills.find(({ id }) => id === selectedId) ?? skills[0];
  // Has to stay below the hooks. An empty list renders nothing at all, not even the add button.
  if (!shown) return null;

  const add = () => {
    // Checked at the press, so the button stays usable and the user learns the limit from the
    // warning.
    if (skills.length >= LIBRARY_AGENT_MAX_SKILLS) {
      return showWarning(`最多只能配置 ${LIBRARY_AGENT_MAX_SKILLS} 条技能`);
    }
    // The clock in base 36: a time of 1000 would give skill-rs. Two presses within one millisecond
    // give the same id, and the check below drops the second if the first is already in the list.
    const id = `skill-${Date.now().toString(36)}`;
    if (skills.some((skill) => skill.id === id)) return;
    // The name and content start filled in; the description may stay empty.
    onChange([...skills, { id, name: "新技能", description: "", content: "请填写技能正文。" }]);
    setSelectedId(id);
  };
  const remove = async () => {
    // The last skill has to stay, because an empty list would hide this whole section along with
    // its add button.
    if (skills.length <= 1) return showWarning("至少需要保留一条可用技能");
    const isConfirmed = await confirm({
      title: "移除技能？",
      message: `“${shown.name.trim() || "未命名技能"}”的描述和内容会一并移除，保存配置后不能找回。`,
      confirmLabel: "移除",
      destructive: true,
    });
    if (!isConfirmed) return;
    // Removes by identity, using the list and the skill from the render in which the button was
    // pressed.
    const rest = skills.filter((skill) => skill !== shown);
    onChange(rest);
    // Selects the skill before the removed one: removing index 2 selects index 1. Removing index 0
    // gives max(0, -1) = 0, the skill that moved up to first place.
    setSelectedId(rest[Math.max(0, skills.indexOf(shown) - 1)]?.id);
  };
  // Builds the props that the three inputs share. An edit copies just the shown skill and keeps
  // the other objects; the copy has the same id, so the selection holds while typing.
  const input = (field: "name" | "description" | "content") => ({
    editable: !disabled,
    value: shown[field],
    onChangeText: (text: string) =>
      onChange(skills.map((skill) => (skill === shown ? { ...skill, [field]: text } : skill))),
  });

  return (
    <>
      <AppButton
        compact
        tone="secondary"
        icon="plus"
        label="添加技能"
        busy={disabled}
        style={styles.start}
        onPress={add}
      />
      <View style={styles.skills}>
        {skills.map((skill) => (
          <AppButton
            key={skill.id}
            label={skill.name.trim() || "未命名技能"}
            description={skill.description || "暂无描述"}
            tone={skill === shown ? "secondary" : "ghost"}
            selected={skill === shown}
            onPress={() => setSelectedId(skill.id)}
          />
        ))}
      </View>
      <View key={shown.id} style={styles.stack}>
        <Field label="技能名称">
          <FormTextInput aria-label="方法技能名称" maxLength={120} {...input("name")} />
        </Field>
        <Field label="技能描述">
          <FormTextInput aria-label="方法技能描述" maxLength={500} {...input("description")} />
        </Field>
        <Field
          label="技能内容"
          hint={`${shown.content.length} / ${LIBRARY_AGENT_SKILL_MAX_CONTENT_LENGTH}`}
        >
          <FormTextInput
            multiline
            aria-label="方法技能内容"
            maxLength={LIBRARY_AGENT_SKILL_MAX_CONTENT_LENGTH}
            style={styles.skillContent}
            {...input("content")}
          />
        </Field>
      </View>
      <AppButton
        compact
        tone="secondary"
        label="移除当前技能"
        busy={disabled}
        style={styles.start}
        onPress={() => void remove()}
      />
    </>
  );
}
