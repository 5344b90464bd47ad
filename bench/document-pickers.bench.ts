import { projectLongWorkspaceTree } from "@/domain/novels/tree";
import { conversationBookOptions } from "@/ui/workspace/context/conversation-workspace-context";
import {
  conversationStageExpansionIds,
  openStageRows,
  projectConversationStageTree,
} from "@/ui/workspace/context/stage-tree";
import { openedDocument } from "../tests/support/storage/novels";
import { generatedNovel } from "../tests/support/works/novel";
import { smallNovelManifest } from "../tests/support/works/small-novel-manifest";
import type { Bench } from "./run";

/** The cost of opening the document pickers of a long novel. */
const documentPickers: Bench = async (compare) => {
  const novel = generatedNovel();
  const tree = projectLongWorkspaceTree(smallNovelManifest(), novel);
  const open = openedDocument(novel, "file_chapter_2900:body");
  const everyNode = () => JSON.stringify(tree);

  await compare({
    what: "open the directory at chapter 2,900, with all counts",
    ours: [
      "a tree never seen before",
      () => {
        const stages = projectConversationStageTree({ ...tree });
        const expanded = new Set(conversationStageExpansionIds(stages, open.documentId));
        return openStageRows(stages, expanded).map(({ node }) => node.documentCount);
      },
    ],
    beside: ["write the tree as JSON", everyNode],
  });
  await compare({
    what: "list the works",
    ours: ["a tree never seen before", () => conversationBookOptions([{ ...tree }], open)],
    beside: ["write the tree as JSON", everyNode],
  });
};

export default documentPickers;
