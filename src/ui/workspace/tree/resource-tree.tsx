/*
 * Keeps which works and groups are expanded, and shows the works in a section or a hint when there
 * are none. Expansion has two sources: the author's toggles, which arrive through `onToggle`, and
 * `defaultExpandedKeys`, which are merged in during rendering. The state lives here, above the
 * section, so it outlasts the rows when the section is collapsed.
 */
import { useState } from "react";
import { sameEntries } from "@/domain/core/lists/in-order";
import type { WorkspaceCreateRequest } from "@/ui/workspace/projects/create-menu";
import { EmptyTree } from "./empty";
import type { TreeEvents } from "./events";
import { type ExpandedKeys, withKeys, withToggledKey } from "./expansion";
import type { WorkspaceTreeProject } from "./projects";
import { TreeRows } from "./rows";
import { WorkspaceTreeSection } from "./section";

interface WorkspaceResourceTreeProps extends TreeEvents {
  readonly projects: readonly WorkspaceTreeProject[];
  readonly currentProjectId?: string | undefined;
  readonly currentDocumentId?: string | undefined;
  /** Keys to expand; whenever they change, they are added to those the author has expanded. */
  readonly defaultExpandedKeys?: readonly string[];
  /**
   * Goes to the rows only; the button for a new work follows `createDisabled`.
   */
  readonly disabled?: boolean;
  readonly createDisabled?: boolean;
  readonly onCreateWorkspace?: ((request: WorkspaceCreateRequest) => void) | undefined;
}

const NONE_EXPANDED: ExpandedKeys = new Set();
/**
 * Both the default prop and the first `addedKeys`, so without default keys the first render
 * compares this array with itself.
 */
const NO_KEYS: readonly string[] = [];

/** All works of the author with their groups and documents. */
export function WorkspaceResourceTree({
  projects,
  currentProjectId,
  currentDocumentId,
  defaultExpandedKeys = NO_KEYS,
  disabled = false,
  createDisabled = false,
  onCreateWorkspace,
  ...events
}: WorkspaceResourceTreeProps) {
  const [expandedKeys, setExpandedKeys] = useState(NONE_EXPANDED);
  // The default keys merged last, kept apart from `expandedKeys` so that a key the author has
  // collapsed stays collapsed while the defaults are the same.
  const [addedKeys, setAddedKeys] = useState(NO_KEYS);
  // Setting state while rendering makes React render again before it draws the children, so they
  // don't appear collapsed first. `addedKeys` must be set here too: it makes the condition false
  // on the next pass, and without it the render would repeat endlessly.
  if (!sameEntries(addedKeys, defaultExpandedKeys)) {
    setAddedKeys(defaultExpandedKeys);
    setExpandedKeys(withKeys(expandedKeys, defaultExpandedKeys));
  }
  return (
    <WorkspaceTreeSection createDisabled={createDisabled} onCreateWorkspace={onCreateWorkspace}>
      {projects.length === 0 ? (
        <EmptyTree
          title="还没有作品"
          hint={onCreateWorkspace ? "使用加号创建短篇、剧本或长篇。" : "创建作品后会显示在这里。"}
        />
      ) : (
        <TreeRows
          {...events}
          projects={projects}
          currentProjectId={currentProjectId}
          currentDocumentId={currentDocumentId}
          expandedKeys={expandedKeys}
          disabled={disabled}
          onToggle={(key) => setExpandedKeys((keys) => withToggledKey(keys, key))}
        />
      )}
    </WorkspaceTreeSection>
  );
}
