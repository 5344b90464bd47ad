/*
 * Manages the ordered plot stages of one short work. Rows, switches and the form all turn user
 * actions into mutations, which pass through one helper to the store together with a revision.
 * Disabled stages stay in the list, dimmed, so they can be enabled again. The number of stages is
 * bounded on both sides: creation is disabled at the maximum, and deletion when a single stage
 * remains.
 */
import { useState } from "react";
import { Text, View } from "react-native";
import type { BookPlotStage } from "@/domain/books/manifest";
import { MAX_BOOK_PLOT_STAGES } from "@/domain/books/manifest";
import type { BookPlotStructureMutation } from "@/domain/books/plot-mutations";
import { currentState } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { useConfirm } from "@/ui/kit/modals/confirm-dialog";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { StructureIntro } from "@/ui/structure/intro";
import { StructureList } from "@/ui/structure/list";
import { StructureLoading } from "@/ui/structure/loading";
import { StructureRow } from "@/ui/structure/row";
import { useStructureStyles } from "@/ui/structure/styles";
import { useStoredStructure } from "@/ui/structure/use-stored-structure";
import { StageSwitch } from "./stage-switch";
import type { BookTarget } from "./target";
import { WorkspacePlotStageForm } from "./workspace-plot-stage-form";

interface WorkspacePlotStructurePanelProps {
  readonly target: BookTarget;
}

/** The plot stages of a short work; the enabled ones appear in the drawer. */
export function WorkspacePlotStructurePanel({
  target: { projectId, workspaceType },
}: WorkspacePlotStructurePanelProps) {
  const styles = useStructureStyles();
  const confirm = useConfirm();
  // Null keeps the form closed, an empty object starts a new stage, and an object with a stage
  // edits that one. Testing the object itself for truth would not tell the last two apart.
  const [form, setForm] = useState<{ readonly stage?: BookPlotStage } | null>(null);
  const { snapshot, pending, change } = useStoredStructure({
    read: () => currentState().loadWorkspacePlotStructure(projectId, workspaceType),
    unreadable: "无法读取剧情结构。",
    refused: "剧情结构修改失败。",
  });
  // Returning earlier than this would skip hooks on the loading render and break React's hook
  // order. The code below can count on a loaded snapshot.
  if (snapshot === null) return <StructureLoading text="正在读取剧情结构…" />;

  // The hook supplies the revision when it calls back, so the handlers don't have to track it. The
  // result tells the caller whether the change was saved, which only the form needs to know.
  const apply = (mutation: BookPlotStructureMutation, success: string) =>
    change(
      ({ revision }) =>
        currentState().mutateWorkspacePlotStructure(projectId, workspaceType, revision, mutation),
      success,
    );

  // An update sends both fields even if just one was edited, so the description must always be
  // passed on: leaving it out of the mutation would not express "unchanged" here.
  const submit = async (title: string, description: string) => {
    const saved = form?.stage
      ? await apply(
          { type: "update", stageId: form.stage.id, title, description },
          "剧情结构已更新。",
        )
      : await apply({ type: "create", title, description }, "剧情结构已创建。");
    // Closing depends on the result, so a refused change leaves the form open for another attempt.
    if (saved) setForm(null);
  };

  // Confirmation comes before the mutation because the stage's text is deleted with it. Declining
  // ends the handler without touching the stored structure.
  const remove = async ({ id, title }: BookPlotStage) => {
    const confirmed = await confirm({
      title: "删除剧情结构？",
      message: `${quotedTitle(title)}及对应 Markdown 内容会被永久删除，此操作无法撤销。`,
      confirmLabel: "删除",
      destructive: true,
    });
    if (confirmed) await apply({ type: "delete", stageId: id }, "剧情结构已删除。");
  };

  // The switches and rows are drawn from these stored stages, with no local copy of their state,
  // so a refused toggle has nothing to roll back. The row ends are derived from the length: with
  // four stages, index 0 can't move up and index 3 can't move down.
  const { stages } = snapshot;
  return (
    <StructureList
      entries={stages}
      head={
        <>
          <StructureIntro
            title="剧情结构管理"
            description="启用项会显示在左侧目录中；可新增、改名、排序或删除当前作品的阶段。"
          />
          <View style={styles.toolbar}>
            <Text style={styles.count}>
              {stages.length} / {MAX_BOOK_PLOT_STAGES} 项
            </Text>
            <AppButton
              compact
              icon="plus"
              label="新建结构"
              disabled={pending || stages.length >= MAX_BOOK_PLOT_STAGES}
              onPress={() => setForm({})}
            />
          </View>
        </>
      }
      renderEntry={(stage, index) => (
        <StructureRow
          leading={
            <StageSwitch
              stage={stage}
              disabled={pending}
              onChange={(enabled) =>
                void apply(
                  { type: "set-enabled", stageId: stage.id, enabled },
                  enabled ? "已启用该剧情结构。" : "已关闭该剧情结构。",
                )
              }
            />
          }
          title={stage.title}
          description={stage.description}
          detail={stage.enabled ? "已启用" : "已关闭"}
          dimmed={!stage.enabled}
          position={{ first: index === 0, last: index === stages.length - 1 }}
          pending={pending}
          deleteDisabled={stages.length === 1}
          onMove={(direction) =>
            void apply({ type: "move", stageId: stage.id, direction }, "剧情结构顺序已更新。")
          }
          onEdit={() => setForm({ stage })}
          onDelete={() => void remove(stage)}
        />
      )}
      footnote="结构修改只作用于当前作品；文件路径和项目稳定 ID 不会因改名改变。"
      form={
        form && (
          <WorkspacePlotStageForm
            initialStage={form.stage}
            pending={pending}
            onCancel={() => setForm(null)}
            onSubmit={(title, description) => void submit(title, description)}
          />
        )
      }
    />
  );
}
