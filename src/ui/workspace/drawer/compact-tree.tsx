/*
 * Lists the works in one collapsible group per type, inside the section that also offers to create
 * a work. The projects are filtered anew on each render, while the set of open groups is the only
 * state kept here. Presses on a work, requests for its actions and the layout of the current
 * work's row are passed on to the caller. A press on a type row stays local and just toggles its
 * group.
 */
import { useState } from "react";
import { Pressable, StyleSheet, Text, View } from "react-native";
import type { WorkspaceType } from "@/domain/core/workspace-records";
import { AppIcon } from "@/ui/kit/controls/app-icon";
import { control, radii, spacing, typography } from "@/ui/theme/design-tokens";
import { useTheme } from "@/ui/theme/provider";
import { themedStyles } from "@/ui/theme/themed-styles";
import type { WorkspaceCreateRequest } from "@/ui/workspace/projects/create-menu";
import { workspaceTypeLabels } from "@/ui/workspace/projects/type-labels";
import type { TreeEvents } from "@/ui/workspace/tree/events";
import { WorkspaceTreeNode } from "@/ui/workspace/tree/node";
import type { WorkspaceTreeProject } from "@/ui/workspace/tree/projects";
import { WorkspaceTreeSection } from "@/ui/workspace/tree/section";

interface WorkspaceDrawerCompactTreeProps {
  readonly projects: readonly WorkspaceTreeProject[];
  /**
   * While undefined, no work is marked and no row gets the layout callback.
   */
  readonly currentProjectId: string | undefined;
  /**
   * Applies to the rows of the works; the type rows can still be opened and closed.
   */
  readonly disabled: boolean;
  readonly createDisabled: boolean;
  readonly onCreateWorkspace: (request: WorkspaceCreateRequest) => void;
  /**
   * Gets the work's id, title and type, and the anchor that the row supplies. It is called with
   * "?.", so it may be undefined.
   */
  readonly onOpenProjectActions: TreeEvents["onOpenProjectActions"];
  readonly onSelectProject: (projectId: string) => void;
  /**
   * Handed to the current work's row alone. While that work's group is collapsed the row isn't
   * rendered, so no layout is reported.
   */
  readonly onCurrentProjectLayout: (row: View) => void;
}

/**
 * Sets the order of the groups and which ones start open. A work of a type that is not listed here
 * would appear in no group.
 */
const WORK_TYPES: readonly WorkspaceType[] = ["short", "script", "long"];

/** The works grouped by type, without their documents. */
export function WorkspaceDrawerCompactTree({
  projects,
  currentProjectId,
  disabled,
  createDisabled,
  onCreateWorkspace,
  onOpenProjectActions,
  onSelectProject,
  onCurrentProjectLayout,
}: WorkspaceDrawerCompactTreeProps) {
  const styles = useStyles();
  // All groups start open. The state belongs to this component, so it starts afresh when the tree
  // is mounted again.
  const [openTypes, setOpenTypes] = useState(WORK_TYPES);
  // Uses the updater form, so two quick presses build on each other. A reopened type goes to the
  // end of the array, which doesn't move its group: the array is only searched, and the rendering
  // follows WORK_TYPES.
  const toggle = (type: WorkspaceType) =>
    setOpenTypes((open) =>
      open.includes(type) ? open.filter((other) => other !== type) : [...open, type],
    );
  return (
    <WorkspaceTreeSection createDisabled={createDisabled} onCreateWorkspace={onCreateWorkspace}>
      {WORK_TYPES.map((type) => {
        // Keeps the order of projects within a type. It is computed for collapsed groups too,
        // because the type row shows the count either way; a type without works still gets a row
        // with 0.
        const works = projects.filter(({ workspaceType }) => workspaceType === type);
        const expanded = openTypes.includes(type);
        return (
          <View key={type}>
            <TypeRow
              label={workspaceTypeLabels[type]}
              count={works.length}
              expanded={expanded}
              onPress={() => toggle(type)}
            />
            <View style={styles.works}>
              {expanded &&
                works.map(({ id, title, workspaceType }) => (
                  <WorkspaceTreeNode
                    key={id}
                    projectId={id}
                    nodeId={id}
                    label={title}
                    icon="book"
                    selected={id === currentProjectId}
                    disabled={disabled}
                    onPress={() => onSelectProject(id)}
                    onOpenActions={(anchor) =>
                      onOpenProjectActions?.({ projectId: id, title, workspaceType }, anchor)
                    }
                    onRowLayout={id === currentProjectId ? onCurrentProjectLayout : undefined}
                  />
                ))}
            </View>
          </View>
        );
      })}
    </WorkspaceTreeSection>
  );
}

interface TypeRowProps {
  readonly label: string;
  readonly count: number;
  readonly expanded: boolean;
  readonly onPress: () => void;
}

/**
 * The spoken label starts with what a press will do, then gives the type and the count: an open
 * group with 3 works is read as "收起", its label and "3 部作品". The state itself is announced through
 * aria-expanded.
 */
function TypeRow({ label, count, expanded, onPress }: TypeRowProps) {
  const { colors } = useTheme();
  const styles = useStyles();
  return (
    <Pressable
      role="button"
      aria-label={`${expanded ? "收起" : "展开"}${label}，${count} 部作品`}
      aria-expanded={expanded}
      onPress={onPress}
      style={({ pressed }) => [styles.type, pressed && styles.pressed]}
    >
      <AppIcon name="folder" size={16} color={colors.muted} />
      <Text numberOfLines={1} style={styles.label}>
        {label}
      </Text>
      <Text style={styles.count}>{count}</Text>
      <View style={styles.chevron}>
        <AppIcon
          name={expanded ? "chevron-down" : "chevron-right"}
          size={14}
          color={colors.faint}
        />
      </View>
    </Pressable>
  );
}

/**
 * The type's label takes the spare width, which puts the count and chevron at the right edge. The
 * works are indented below it by their wrapper, not by the rows.
 */
const useStyles = themedStyles((colors) =>
  StyleSheet.create({
    type: {
      minHeight: control.minimumTouchTarget,
      flexDirection: "row",
      alignItems: "center",
      gap: spacing.xs,
      paddingLeft: spacing.sm,
      borderRadius: radii.sm,
    },
    pressed: { backgroundColor: colors.surfaceHover },
    label: { ...typography.caption, flex: 1, color: colors.muted },
    count: { ...typography.micro, color: colors.faint },
    chevron: { width: control.iconButton, alignItems: "center" },
    works: { paddingLeft: spacing.md },
  }),
);
