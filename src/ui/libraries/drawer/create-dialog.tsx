/*
 * Asks for the name and the writing type of a new library and hands the finished request to the
 * caller. The kind of library is fixed beforehand by the option, which also supplies the texts.
 * The dialog creates nothing itself and does not close after confirming; both are left to
 * onCreate.
 */
import { useState } from "react";
import { View } from "react-native";
import type { CreateCatalogLibraryInput } from "@/domain/catalog/inputs";
import { catalogLibraryTypeSchema } from "@/domain/catalog/kinds";
import { parse } from "@/domain/core/schema";
import { FieldLabel } from "@/ui/kit/forms/field-label";
import { FormSelect } from "@/ui/kit/forms/select";
import { TitleField } from "@/ui/kit/forms/title-field";
import { WorkspaceDialog } from "@/ui/workspace/projects/dialog";
import {
  CATALOG_LIBRARY_TYPE_OPTIONS,
  type CatalogCreateOption,
  type CatalogLibraryType,
  catalogCreateRequest,
} from "./create-options";

interface CatalogCreateDialogProps {
  readonly option: CatalogCreateOption;
  readonly onCancel: () => void;
  readonly onCreate: (request: CreateCatalogLibraryInput) => void;
}

export function CatalogCreateDialog({ option, onCancel, onCreate }: CatalogCreateDialogProps) {
  const [name, setName] = useState("");
  // Must be one of the values in CATALOG_LIBRARY_TYPE_OPTIONS for the select to show a choice.
  const [libraryType, setLibraryType] = useState<CatalogLibraryType>("short");
  // The trimmed name is used both for the check and for the request, so a name of spaces alone
  // counts as empty.
  const title = name.trim();
  // The name field submits through this function too, without passing the disabled confirm button,
  // so the empty name has to be refused here as well.
  const create = () => {
    if (title !== "") onCreate(catalogCreateRequest(option, title, libraryType));
  };
  return (
    <WorkspaceDialog
      title={`新建${option.label}`}
      description="项目会保存在应用沙箱，清单和条目文件可独立恢复。"
      closeLabel="取消新建库项目"
      onClose={onCancel}
      confirmLabel="创建"
      disabled={title === ""}
      onConfirm={create}
    >
      <TitleField
        label="名称"
        aria-label={`${option.label}名称`}
        placeholder={`例如：我的${option.label}`}
        value={name}
        onChangeText={setName}
        onSubmitEditing={create}
      />
      <View>
        <FieldLabel>适用创作类型</FieldLabel>
        <FormSelect
          accessibilityLabel="选择适用创作类型"
          title="适用创作类型"
          options={CATALOG_LIBRARY_TYPE_OPTIONS}
          value={libraryType}
          onChange={(value) => setLibraryType(parse(catalogLibraryTypeSchema, value))}
        />
      </View>
    </WorkspaceDialog>
  );
}
