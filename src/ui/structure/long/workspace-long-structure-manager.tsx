/*
 * Loads one novel's structure and shares it among three tabbed panels and the dialog that loads
 * worldbuilding from another novel. All of them work on the same snapshot and the same `pending`
 * flag, so a change made in one place locks the tabs and the other controls until it is done. The
 * chosen tab and foundation section live here, above the panels that mount and unmount.
 */
import { useState } from "react";
import { useAppStore } from "@/ui/app-store";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { StructureLoading } from "@/ui/structure/loading";
import { StructureTabs } from "@/ui/structure/tab";
import { useLongStructure } from "./use-long-structure";
import { WorkspaceLongAgentsPanel } from "./workspace-long-agents-panel";
import { WorkspaceLongFeaturePanel } from "./workspace-long-feature-panel";
import {
  type FoundationSection,
  WorkspaceLongFoundationPanel,
} from "./workspace-long-foundation-panel";
import { WorkspaceLongWorldbuildingSyncDialog } from "./workspace-long-worldbuilding-sync-dialog";
import { worldbuildingSources } from "./worldbuilding-load";

/**
 * One flat set of names for two levels of tabs: the foundation sections lie inside the foundation
 * tab, the other two are tabs themselves.
 */
export type LongStructureSection = FoundationSection | "features" | "agents";

interface WorkspaceLongStructureManagerProps {
  readonly projectId: string;
  readonly projectTitle: string;
  readonly initialSection?: LongStructureSection | undefined;
}

const TABS = [
  { key: "foundation", label: "基础结构" },
  { key: "features", label: "功能配置" },
  { key: "agents", label: "长篇上下文" },
] as const;

type Tab = (typeof TABS)[number]["key"];

/** Loads a novel's structure once; all panels make their changes through it. */
export function WorkspaceLongStructureManager({
  projectId,
  projectTitle,
  initialSection = "worldbuilding",
}: WorkspaceLongStructureManagerProps) {
  const { showError } = useAppToast();
  const sources = worldbuildingSources(
    useAppStore((app) => app.workspaceCatalog),
    projectId,
  );
  const structure = useLongStructure(projectId);
  const { snapshot, pending, onMutation } = structure;
  // "features" opens that tab directly, while "character-types" opens the foundation tab and
  // leaves the rest to the section state below.
  const [tab, setTab] = useState<Tab>(
    initialSection === "features" || initialSection === "agents" ? initialSection : "foundation",
  );
  // Kept here because the foundation panel unmounts on other tabs; this way the author returns to
  // the same section.
  const [foundationSection, setFoundationSection] = useState<FoundationSection>(
    initialSection === "character-types" ? initialSection : "worldbuilding",
  );
  // True while the dialog for choosing a source is open; a running load shows in `pending`.
  const [loadingWorldbuilding, setLoadingWorldbuilding] = useState(false);

  // Must stay below every hook: returning above one would change the number of hooks between the
  // loading and the loaded render, which React forbids.
  if (!snapshot) return <StructureLoading text="正在读取长篇结构…" />;

  // Without a source the author gets a message instead of a dialog with nothing to choose.
  const openWorldbuildingLoad = () => {
    if (sources.length > 0) setLoadingWorldbuilding(true);
    else showError("当前没有其他可加载的长篇书籍。");
  };

  return (
    <>
      <StructureTabs tabs={TABS} selected={tab} disabled={pending} onSelect={setTab} />
      {tab === "foundation" && (
        <WorkspaceLongFoundationPanel
          snapshot={snapshot}
          pending={pending}
          activeSection={foundationSection}
          onChangeSection={setFoundationSection}
          onMutation={onMutation}
          onOpenSync={openWorldbuildingLoad}
        />
      )}
      {tab === "features" && (
        <WorkspaceLongFeaturePanel snapshot={snapshot} pending={pending} onMutation={onMutation} />
      )}
      {tab === "agents" && (
        <WorkspaceLongAgentsPanel
          snapshot={snapshot}
          projectTitle={projectTitle}
          pending={pending}
          onSave={structure.saveAgentsMd}
        />
      )}
      {loadingWorldbuilding && (
        <WorkspaceLongWorldbuildingSyncDialog
          options={sources}
          pending={pending}
          onReview={structure.reviewWorldbuilding}
          onConfirm={structure.loadWorldbuilding}
          onClose={() => setLoadingWorldbuilding(false)}
        />
      )}
    </>
  );
}
