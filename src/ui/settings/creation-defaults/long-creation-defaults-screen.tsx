/*
 * Connects the defaults for long works to their editor and to the shared page shell. The draft
 * starts from the stored template, takes the editor's changes, and goes through the schema before
 * the app store saves it.
 */
import {
  createLongCreationDefaults,
  longCreationDefaultsSchema,
} from "@/domain/preferences/creation-defaults";
import { currentState, useAppStore } from "@/ui/app-store";
import { LongDefaultsEditor } from "./long-defaults-editor";
import { CreationDefaultsShell } from "./shell";
import { useTemplateDraft } from "./use-template-draft";

export function LongCreationDefaultsScreen() {
  const stored = useAppStore((app) => app.preferences.workspaceCreationDefaults.long);
  const saveWorkspaceCreationDefaults = useAppStore((app) => app.saveWorkspaceCreationDefaults);
  const { draft, setDraft, ...template } = useTemplateDraft({
    stored,
    schema: longCreationDefaultsSchema,
    store: async (defaults) => {
      await saveWorkspaceCreationDefaults({ workspaceType: "long", defaults });
      // The store is asked again here since `stored` was captured before the save and would put
      // the old template back into the draft.
      return currentState().preferences.workspaceCreationDefaults.long;
    },
    createDefault: createLongCreationDefaults,
  });
  return (
    <CreationDefaultsShell title="长篇智能体管理" {...template}>
      <LongDefaultsEditor value={draft} onChange={setDraft} disabled={template.pending} />
    </CreationDefaultsShell>
  );
}
