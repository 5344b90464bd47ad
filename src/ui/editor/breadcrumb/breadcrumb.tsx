/*
 * Renders the path from the creative space through the open work and its place down to one of a
 * draft section's two texts, and mounts the picker of the pressed segment. What is shown is
 * derived on each render from the store's trees and active document; the only local state is which
 * picker is open, and for which work. Choosing a work or document goes through useTextSwitch,
 * which asks the store to select it, and the trail then follows the new active document.
 */
import { useState } from "react";
import { useAppStore } from "@/ui/app-store";
import { useContextSwitchBlocked } from "@/ui/editor/use-context-switch-blocked";
import { ConversationContextPickerModal } from "@/ui/workspace/context/conversation-context-picker-modal";
import {
  conversationBookOptions,
  openWorkOf,
  toPickerOption,
} from "@/ui/workspace/context/conversation-workspace-context";
import { projectConversationStageTree } from "@/ui/workspace/context/stage-tree";
import { editorBookSection, sectionDocuments } from "./book-section";
import { SpaceSwitcherSheet } from "./space-switcher-sheet";
import { type BreadcrumbSegment, BreadcrumbTrail } from "./trail";
import { useTextSwitch } from "./use-text-switch";

interface EditorBreadcrumbProps {
  /** Whether the writing page is the one in view. */
  readonly active: boolean;
  readonly projectTitle: string;
  readonly documentTitle: string;
  readonly readOnly: boolean;
}

type Picker = "space" | "book" | "directory" | "section-document";

/** The path of the open document; each segment opens a picker. */
export function EditorBreadcrumb({
  active,
  projectTitle,
  documentTitle,
  readOnly,
}: EditorBreadcrumbProps) {
  const trees = useAppStore((app) => app.workspaceTrees);
  const open = useAppStore((app) => app.activeDocument);
  const blocked = useContextSwitchBlocked();
  const { openWork, openDocument } = useTextSwitch("文档切换失败，请稍后重试。");
  // The work's id is kept with the picker, so that a later render can tell that the open document
  // has moved to another work since the press.
  const [opened, setOpened] = useState<{ picker: Picker; projectId: string } | null>(null);

  const work = openWorkOf(trees, open);
  // Empty when no work is open; `disabled` is then true, so no picker can be opened for the empty
  // id.
  const projectId = work?.projectId ?? "";
  // Includes the page going out of view, which therefore closes an open picker too.
  const disabled = !active || blocked || !work;
  // Close the picker when the work changes or switching is blocked, so that it doesn't reappear.
  if (opened && (disabled || opened.projectId !== projectId)) setOpened(null);

  // The directory picker gets the id of the section's body as its selected one, even while 人物状态 is
  // the open text, so both texts of a section point to the same entry.
  const section = editorBookSection(trees, open);
  const sectionTexts = section ? sectionDocuments(section) : [];
  // In a draft section this is the section's label, because the text itself gets a segment of its
  // own; elsewhere it is the document's title.
  const place = section?.label ?? documentTitle;
  const openId = open?.documentId ?? null;
  const sectionText = sectionTexts.find(({ documentId }) => documentId === openId)?.label;

  const close = () => setOpened(null);
  const choose = (documentId: string) => void openDocument(projectId, documentId);
  // The picker's name doubles as the segment's key, so a picker may have only one segment.
  const segment = (
    picker: Picker,
    texts: Pick<BreadcrumbSegment, "label" | "accessibilityLabel" | "accessibilityHint">,
  ): BreadcrumbSegment => ({
    ...texts,
    key: picker,
    expanded: opened?.picker === picker,
    onPress: () => setOpened({ picker, projectId }),
  });

  const segments = [
    segment("space", {
      label: "创作空间",
      accessibilityLabel: "切换空间，当前为创作空间",
      accessibilityHint: "选择创作空间、技能库或素材库",
    }),
    segment("book", {
      label: projectTitle,
      accessibilityLabel: `切换作品，当前为${projectTitle}`,
      accessibilityHint: "选择要写作的作品",
    }),
    segment("directory", {
      label: place,
      accessibilityLabel: `本书目录，${projectTitle}，当前为${place}${readOnly ? "，只读" : ""}`,
      accessibilityHint: "选择本书的阶段或文档",
    }),
  ];
  if (sectionText) {
    const texts = {
      label: sectionText,
      accessibilityLabel: `切换章节文档，当前为${sectionText}`,
      accessibilityHint: "选择当前章节的正文或人物状态",
    };
    // Pushed last, which makes it the current segment of the trail; being fixed, it keeps its
    // short label whole while the directory segment before it gives way.
    segments.push({ ...segment("section-document", texts), fixed: true });
  }

  return (
    <>
      <BreadcrumbTrail disabled={disabled} segments={segments} />
      {opened?.picker === "space" && <SpaceSwitcherSheet current="workspace" onClose={close} />}
      {opened?.picker === "book" && (
        <ConversationContextPickerModal
          icon="book"
          title="切换作品"
          subtitle="切换前会先保存当前正文与对话"
          options={conversationBookOptions(trees, open).map(toPickerOption)}
          selectedId={projectId}
          onSelect={(chosen) => void openWork(chosen)}
          onClose={close}
        />
      )}
      {opened?.picker === "directory" && work && (
        <ConversationContextPickerModal
          icon="file"
          title="本书目录"
          subtitle={`${projectTitle} · 点击文档切换，自动保存当前内容`}
          treeOptions={projectConversationStageTree(work)}
          treeVariant="document"
          selectedId={section?.document?.documentId ?? openId}
          onSelect={choose}
          onClose={close}
        />
      )}
      {opened?.picker === "section-document" && (
        <ConversationContextPickerModal
          icon="file"
          title="章节文档"
          subtitle={`${place} · 切换前自动保存当前内容`}
          options={sectionTexts.map(({ documentId, label }) => ({
            id: documentId,
            label,
            detail: place,
          }))}
          selectedId={openId}
          onSelect={choose}
          onClose={close}
        />
      )}
    </>
  );
}
