import type { WorkspaceTreeNode } from "@/domain/core/tree-node";
import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import { getDocumentExpansionKeys } from "@/ui/workspace/tree/expansion";
import { toWorkspaceTreeProjects } from "@/ui/workspace/tree/projects";
import { visibleRows } from "@/ui/workspace/tree/visible-rows";
import { generatedNovel } from "../tests/support/works/novel";
import { smallNovelManifest } from "../tests/support/works/small-novel-manifest";
import type { Bench } from "./run";

/** What the drawer computes each time it opens, before rendering. */
const drawerTree: Bench = async (compare) => {
  const tree = projectLongWorkspaceTree(smallNovelManifest(), generatedNovel({ volumes: 3 }));
  const openAtChapter = () => {
    const works = toWorkspaceTreeProjects([tree], []);
    const keys = getDocumentExpansionKeys(tree.projectId, tree.children, "file_chapter_2900:body");
    return visibleRows(works, new Set(keys));
  };
  const copy = (node: WorkspaceTreeNode): unknown => ({
    ...node,
    children: node.children.map(copy),
  });
  await compare({
    what: "the rows of a novel open at chapter 2,900 of 3,000, in a volume of 1,000",
    ours: ["the open groups", openAtChapter],
    beside: ["a model for every node", () => copy(tree)],
  });
};
export default drawerTree;
