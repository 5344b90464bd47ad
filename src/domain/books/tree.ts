/*
 * Projects a manifest into the nested nodes of the drawer: characters first, then plot, then
 * draft. Characters and stages name their documents by id and are looked up, while sections carry
 * their references with them. Each level is sorted by `order`, and node ids are built from the
 * project id.
 */
import { inOrder } from "@/domain/core/lists/in-order";
import {
  documentNodeId,
  groupNodeId,
  projectNodeId,
  type WorkspaceTreeNode,
} from "@/domain/core/tree-node";
import type { WorkspaceDocumentReference } from "@/domain/core/workspace-records";
import type { BookDraftSection, BookProjectManifest } from "./manifest";
import { bookSelection } from "./selections";

const BADGE = { short: "短篇", script: "剧本" } as const;

/** A short story or script as the drawer shows it. */
export function projectBookWorkspaceTree(manifest: BookProjectManifest): WorkspaceTreeNode {
  const { id, title, bookType, characterStructure, plotStages, draft } = manifest;
  const work = { projectId: id, workspaceType: bookType };
  // Indexed once by id, since every character and stage needs a lookup.
  const documents = new Map(manifest.documents.map((document) => [document.id, document]));

  const group = (key: string, label: string, children: readonly WorkspaceTreeNode[]) =>
    ({ id: groupNodeId(id, key), nodeType: "group", label, ...work, children }) as const;

  const nodeOf = (document: WorkspaceDocumentReference, label: string): WorkspaceTreeNode => ({
    id: documentNodeId(id, document.id),
    nodeType: "document",
    label,
    ...work,
    document: bookSelection(manifest, document),
    children: [],
  });

  /** Nothing for a document that the book does not have. */
  const listed = (documentId: string, label: string): readonly WorkspaceTreeNode[] => {
    // Gives an array of one or none, so that `flatMap` and spreading drop a missing document
    // without leaving a gap.
    const document = documents.get(documentId);
    return document ? [nodeOf(document, label)] : [];
  };

  // Takes both references straight from the section, so unlike `listed` it cannot come back empty.
  // The node opens the body, and the character state hangs on it as a second document.
  const section = ({ title: label, body, characterState }: BookDraftSection) => ({
    ...nodeOf(body, label),
    characterStateDocument: bookSelection(manifest, characterState),
  });

  // A text structure becomes a single document node, a list becomes a group with its overview on
  // top. Both are arrays, so the children below can spread either.
  const characters =
    characterStructure.format === "text"
      ? listed(characterStructure.documentId, "人物")
      : [
          group("characters", "人物", [
            ...listed(characterStructure.overviewDocumentId, "概览"),
            ...inOrder(characterStructure.items).flatMap((item) =>
              listed(item.documentId, item.title),
            ),
          ]),
        ];
  // Stages that are switched off are left out of the drawer but stay in the manifest.
  const stages = inOrder(plotStages.filter(({ enabled }) => enabled));

  return {
    id: projectNodeId(id),
    nodeType: "project",
    label: title,
    ...work,
    badge: BADGE[bookType],
    children: [
      ...characters,
      group(
        "plot",
        "剧情",
        stages.flatMap((stage) => listed(stage.documentId, stage.title)),
      ),
      {
        ...group("draft", draft.title, inOrder(draft.sections).map(section)),
        reorderableChildren: true,
      },
    ],
  };
}
