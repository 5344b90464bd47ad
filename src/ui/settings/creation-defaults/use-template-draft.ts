import { useRef, useState } from "react";
import { type Schema, safeParse } from "@/domain/core/schema";
import { useAppToast } from "@/ui/kit/toasts/app-toast";
import { useMounted } from "@/ui/kit/use-mounted";
import { isSameTemplate } from "./template-entries";

interface TemplateSource<Template> {
  readonly stored: Template;
  readonly schema: Schema<Template>;
  /** Saves the template and returns it as stored. */
  readonly store: (template: Template) => Promise<Template>;
  readonly createDefault: () => Template;
}

export interface TemplateDraft<Template> {
  readonly draft: Template;
  readonly setDraft: (draft: Template) => void;
  readonly dirty: boolean;
  /** True while the draft is being saved. */
  readonly pending: boolean;
  /** Whether the draft was saved. */
  readonly save: () => Promise<boolean>;
  /** Puts the built-in template into the draft. */
  readonly reset: () => void;
}

/** The unsaved draft of a template, with validation and saving. */
export function useTemplateDraft<Template>({
  stored,
  schema,
  store,
  createDefault,
}: TemplateSource<Template>): TemplateDraft<Template> {
  const { showSuccess, showInfo, showWarning, showError } = useAppToast();
  const [draft, setDraft] = useState(stored);
  const [saved, setSaved] = useState(stored);
  const [pending, setPending] = useState(false);
  const inFlight = useRef(false); // a second press may come before the re-render
  const mounted = useMounted();

  const saveChecked = async (template: Template): Promise<boolean> => {
    const stored = await store(template).catch(() => null);
    if (!mounted.current) return stored !== null;
    if (stored === null) {
      showError("默认结构未能保存，请重试。");
      return false;
    }
    setDraft(stored);
    setSaved(stored);
    showSuccess("默认结构已保存，仅影响以后新建的作品。");
    return true;
  };

  return {
    draft,
    setDraft,
    dirty: !isSameTemplate(draft, saved),
    pending,
    async save() {
      if (inFlight.current) return false;
      const checked = safeParse(schema, draft);
      if (!checked.success) {
        showWarning(checked.error.issues[0]?.message ?? "请检查默认结构。");
        return false;
      }
      inFlight.current = true;
      setPending(true);
      const isSaved = await saveChecked(checked.output);
      inFlight.current = false;
      setPending(false);
      return isSaved;
    },
    reset() {
      if (inFlight.current) return;
      setDraft(createDefault());
      showInfo("已恢复内置默认值，保存后生效。");
    },
  };
}
