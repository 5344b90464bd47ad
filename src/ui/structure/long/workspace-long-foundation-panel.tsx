/*
 * Shows either the worldbuilding categories or the character types of a snapshot, as the parent's
 * `activeSection` says. The tabs are built here but handed to the shown list, which takes them as
 * part of its own content. Only one list is mounted at a time, so a switch drops local state such
 * as an open character type form.
 */
import type { LongStructureSnapshot } from "@/domain/novels/changes/structure-mutations";
import { StructureTabs } from "@/ui/structure/tab";
import { CharacterTypes } from "./character-types";
import type { OnMutation } from "./use-long-structure";
import { WorldbuildingCategories } from "./worldbuilding-categories";

const SECTIONS = [
  { key: "worldbuilding", label: "世界观分类" },
  { key: "character-types", label: "人物类型" },
] as const;

/**
 * Follows `SECTIONS`, but the choice below sends every key except "worldbuilding" to the character
 * types, so a third section needs its own branch.
 */
export type FoundationSection = (typeof SECTIONS)[number]["key"];

interface WorkspaceLongFoundationPanelProps {
  readonly snapshot: LongStructureSnapshot;
  readonly pending: boolean;
  readonly activeSection: FoundationSection;
  readonly onChangeSection: (section: FoundationSection) => void;
  readonly onMutation: OnMutation;
  readonly onOpenSync: () => void;
}

/** Manages a novel's worldbuilding categories and character types, but not their contents. */
export function WorkspaceLongFoundationPanel({
  snapshot,
  pending,
  activeSection,
  onChangeSection,
  onMutation,
  onOpenSync,
}: WorkspaceLongFoundationPanelProps) {
  const tabs = (
    <StructureTabs
      inset
      tabs={SECTIONS}
      selected={activeSection}
      disabled={pending}
      onSelect={onChangeSection}
    />
  );
  return activeSection === "worldbuilding" ? (
    <WorldbuildingCategories
      tabs={tabs}
      categories={snapshot.worldbuilding}
      pending={pending}
      onMutation={onMutation}
      onOpenSync={onOpenSync}
    />
  ) : (
    <CharacterTypes
      tabs={tabs}
      types={snapshot.characterTypes}
      pending={pending}
      onMutation={onMutation}
    />
  );
}
