import { textStart } from "@/domain/core/text/cut-text";
import { createWorkspaceStableId } from "@/domain/core/workspace-ids";
import { PROJECT_PREFIX } from "@/domain/core/workspace-records";
import { type BookTemplate, createFoundTextsTemplate } from "@/domain/templates/book-template";
import type { FileTreeBackend } from "@/storage/files/backend/file-tree-backend";
import { projectRootPath } from "@/storage/files/layout/project-paths";

const TITLE_MAX_LENGTH = 200;

export interface FoundTextsOptions {
  readonly backend: FileTreeBackend;
  readonly projects: { importLegacyV1(template: BookTemplate): Promise<void> };
  now(): string;
}

/** Gives the author texts that have lost their place, as a short story that they can open. */
export class FoundTexts {
  constructor(private readonly options: FoundTextsOptions) {}

  /** Gives the story's title. A second call with the same token changes nothing. */
  async save(texts: readonly string[], formerTitle: string, token: string): Promise<string> {
    const { backend, projects, now } = this.options;
    const title = `找回的文字：${textStart(formerTitle, TITLE_MAX_LENGTH)}`;
    const projectId = createWorkspaceStableId(PROJECT_PREFIX.short, token);
    if (!(await backend.exists(projectRootPath("short", projectId)))) {
      const input = { projectId, title, genre: "其他", now: now() };
      await projects.importLegacyV1(createFoundTextsTemplate(input, texts));
    }
    return title;
  }
}
