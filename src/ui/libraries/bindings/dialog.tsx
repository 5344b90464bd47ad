/*
 * Connects a work's stored resource bindings to the dialog in which they are edited.
 * `useWorkResourceState` supplies the state and a `load` function for the project, and the phase
 * picks what is drawn: a loading notice, an error with a retry button, or the panel. The panel
 * hands a request back on save, which goes to the store with the project's id added, and the
 * outcome becomes a toast.
 */
import { Text, View } from "react-native";
import { failureMessage } from "@/application/outcome";
import type { SaveResourceBindingsRequest } from "@/domain/agent/state-port";
import { useAppStore } from "@/ui/app-store";
import { AppButton } from "@/ui/kit/controls/app-button";
import { quotedTitle } from "@/ui/kit/quoted-title";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { StructureDialog } from "@/ui/structure/dialog";
import { StructureLoading } from "@/ui/structure/loading";
import { useStructureStyles } from "@/ui/structure/styles";
import type { WorkspaceProjectActionTarget } from "@/ui/workspace/projects/action-target";
import { workspaceTypeLabels } from "@/ui/workspace/projects/type-labels";
import { AgentResourceBindingsPanel } from "./panel";
import { createAgentResourceLibraryOptions } from "./rules";
import { useWorkResourceState } from "./use-resource-state";

interface WorkspaceAgentResourceDialogProps {
  readonly target: WorkspaceProjectActionTarget;
  readonly onClose: () => void;
}

/** Where the author chooses the libraries that a work's agent may read. */
export function WorkspaceAgentResourceDialog({
  target: { projectId, title, workspaceType },
  onClose,
}: WorkspaceAgentResourceDialogProps) {
  const styles = useStructureStyles();
  // May be null, which gives an empty list of options; the rows then come from the descriptors and
  // the bindings alone.
  const catalog = useAppStore((app) => app.catalogLibraries);
  const saveAgentResourceBindings = useAppStore((app) => app.saveAgentResourceBindings);
  const { showSuccess, showError } = useAppToast();
  const { state, load } = useWorkResourceState(projectId);
  const { phase } = state;
  // Counts as a phase in which the panel is drawn. It stays mounted from "ready" to "saving" and
  // so keeps its draft, whereas in the loading and error phases it is unmounted and the draft is
  // gone.
  const saving = phase === "saving";

  // The panel doesn't know its project, so the id is added here. Success is told by the outcome's
  // status: anything but "done" takes the error branch, with the given text passed along to
  // `failureMessage`.
  const save = async (request: Omit<SaveResourceBindingsRequest, "projectId">) => {
    const outcome = await saveAgentResourceBindings({ ...request, projectId });
    if (outcome.status === "done") showSuccess(`${quotedTitle(title)}的资料绑定已保存。`);
    else showError(failureMessage(outcome, "资源绑定保存失败。"));
  };

  return (
    <StructureDialog
      eyebrow={`${workspaceTypeLabels[workspaceType]}设置`}
      projectTitle={title}
      subject="资料绑定"
      closeLabel="关闭资料绑定"
      saving={saving}
      onClose={onClose}
    >
      {(phase === "idle" || phase === "loading") && (
        <StructureLoading label={`正在加载${title}的资料绑定`} text="正在加载本书的资料绑定…" />
      )}
      {phase === "error" && (
        <View aria-live="polite" style={styles.loading}>
          <Text style={styles.introTitle}>资料绑定加载失败</Text>
          <Text style={styles.introDescription}>没有修改任何绑定，请重新加载后再试。</Text>
          <AppButton compact tone="secondary" label="重新加载" onPress={() => void load()} />
        </View>
      )}
      {(phase === "ready" || saving) && (
        <AgentResourceBindingsPanel
          availableLibraries={createAgentResourceLibraryOptions(catalog)}
          descriptors={state.descriptors}
          selectedBindings={state.selectedBindings}
          revision={state.bindings?.revision ?? 0}
          saving={saving}
          onReload={() => void load()}
          onSave={(request) => void save(request)}
        />
      )}
    </StructureDialog>
  );
}
