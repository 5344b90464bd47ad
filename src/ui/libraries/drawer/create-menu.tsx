/*
 * Offers the kinds of library that a domain can have and opens the create dialog for the chosen
 * one. The create button runs the menu and passes the chosen option and a close function to the
 * dialog; the finished request goes up to the caller.
 */
import type { CreateCatalogLibraryInput } from "@/domain/catalog/inputs";
import type { CatalogDomain } from "@/domain/catalog/kinds";
import { LIBRARY_WORDS } from "@/ui/libraries/choices";
import { CreateButton } from "@/ui/workspace/projects/create-button";
import { CatalogCreateDialog } from "./create-dialog";
import { CATALOG_CREATE_OPTIONS } from "./create-options";

interface CatalogCreateMenuProps {
  readonly domain: CatalogDomain;
  readonly disabled: boolean;
  readonly onCreate: (request: CreateCatalogLibraryInput) => void;
}

/** The button that creates a library. */
export function CatalogCreateMenu({ domain, disabled, onCreate }: CatalogCreateMenuProps) {
  const word = LIBRARY_WORDS[domain].noun;
  return (
    <CreateButton
      label={`新建${word}库项目`}
      disabled={disabled}
      menu={{
        heading: `新建${word}库项目`,
        label: `选择${word}库项目类型`,
        closeLabel: "关闭新建库项目菜单",
        options: CATALOG_CREATE_OPTIONS[domain],
      }}
      renderDialog={(option, close) => (
        <CatalogCreateDialog
          option={option}
          onCancel={close}
          onCreate={(request) => {
            // Closing comes first, so the dialog does not wait for the result of the creation and
            // the entered name is not kept for another try.
            close();
            onCreate(request);
          }}
        />
      )}
    />
  );
}
