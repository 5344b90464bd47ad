import { useState } from "react";
import { View } from "react-native";
import type { SkillLibraryManifest } from "@/domain/catalog/manifests";
import type { MarketplaceInstallBucket } from "@/domain/community/marketplace/install";
import { currentState, useAppStore } from "@/ui/app-store";
import { TextField } from "@/ui/community/field";
import { classLabel } from "@/ui/community/labels";
import { ownSkillLibraries } from "@/ui/community/marketplace/own-libraries";
import { useMarketplaceStyles } from "@/ui/community/styles";
import { AppButton } from "@/ui/kit/controls/app-button";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormSelect } from "@/ui/kit/forms/select";
import { useAppToast } from "@/ui/kit/toasts/app-toast";

interface TargetFieldsProps {
  readonly libraries: readonly SkillLibraryManifest[];
  /** Gives a new library its kind and work type. */
  readonly bucket: MarketplaceInstallBucket | undefined;
  readonly targetId: string;
  readonly busy: boolean;
  readonly onTarget: (libraryId: string) => void;
}

/** Chooses or creates the library into which a single skill goes. */
export function TargetFields({ libraries, bucket, targetId, busy, onTarget }: TargetFieldsProps) {
  const styles = useMarketplaceStyles();
  const { showError, showSuccess, showWarning } = useAppToast();
  const createCatalogLibrary = useAppStore((app) => app.createCatalogLibrary);
  const [name, setName] = useState("我的技能库");

  const create = async () => {
    const title = name.trim();
    if (title === "") return showError("请输入技能库名称。");
    if (!bucket) return;
    const known = new Set(libraries.map(({ id }) => id));
    const { kind: skillKind, libraryType } = bucket;
    const outcome = await createCatalogLibrary({ domain: "skill", title, skillKind, libraryType });
    if (outcome.status === "busy") showWarning("作品正在生成或保存，请完成后再创建。");
    if (outcome.status !== "done") return;
    const created = ownSkillLibraries(currentState().catalogLibraries).find(
      ({ id }) => !known.has(id),
    );
    if (created) onTarget(created.id);
    showSuccess("技能库已创建。");
  };

  const options = libraries.map(({ id, title, skillKind, skillType }) => ({
    value: id,
    label: title,
    description: classLabel({ kind: skillKind, libraryType: skillType }),
  }));
  return (
    <>
      <View style={styles.field}>
        <FieldLabel>安装到</FieldLabel>
        <FormSelect
          title="目标技能库"
          accessibilityLabel="目标技能库"
          options={[{ value: "", label: "请选择技能库" }, ...options]}
          value={targetId}
          disabled={busy}
          onChange={onTarget}
        />
      </View>
      <TextField
        label="新建技能库"
        aria-label="新技能库名称"
        maxLength={256}
        editable={!busy}
        value={name}
        onChangeText={setName}
      />
      <AppButton
        label="创建并选择技能库"
        tone="secondary"
        disabled={busy}
        onPress={() => void create()}
      />
    </>
  );
}
