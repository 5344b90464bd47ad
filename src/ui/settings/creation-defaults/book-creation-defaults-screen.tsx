/*
 * Builds the settings pages for the short and script workspaces from one component, since both
 * edit the same kind of template. The stored defaults of the chosen workspace seed a draft, the
 * editor changes that draft, and the shell around it saves or resets it. Edits stay in the draft
 * and reach the app store when it is saved.
 */
import {
  bookCreationDefaultsSchema,
  createBookCreationDefaults,
} from "@/domain/preferences/creation-defaults";
import { currentState, useAppStore } from "@/ui/app-store";
import { BookDefaultsEditor } from "./book-defaults-editor";
import { CreationDefaultsShell } from "./shell";
import { useTemplateDraft } from "./use-template-draft";

const TITLES = { short: "短篇智能体管理", script: "剧本智能体管理" } as const;

interface BookCreationDefaultsScreenProps {
  readonly workspaceType: keyof typeof TITLES;
}

function BookCreationDefaultsScreen({ workspaceType }: BookCreationDefaultsScreenProps) {
  const stored = useAppStore((app) => app.preferences.workspaceCreationDefaults[workspaceType]);
  const saveWorkspaceCreationDefaults = useAppStore((app) => app.saveWorkspaceCreationDefaults);
  const { draft, setDraft, ...template } = useTemplateDraft({
    stored,
    schema: bookCreationDefaultsSchema,
    store: async (defaults) => {
      await saveWorkspaceCreationDefaults({ workspaceType, defaults });
      // Read again after the await, because `stored` still holds the value from the render that
      // started the save. The result becomes both the new draft and the baseline for the unsaved
      // check.
      return currentState().preferences.workspaceCreationDefaults[workspaceType];
    },
    createDefault: createBookCreationDefaults,
  });
  return (
    <CreationDefaultsShell title={TITLES[workspaceType]} {...template}>
      <BookDefaultsEditor value={draft} onChange={setDraft} disabled={template.pending} />
    </CreationDefaultsShell>
  );
}

export function ShortAgentSettingsRoute() {
  return <BookCreationDefaultsScreen workspaceType="short" />;
}

export function ScriptAgentSettingsRoute() {
  return <BookCreationDefaultsScreen workspaceType="script" />;
}
