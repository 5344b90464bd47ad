import type { FileInfo, FileSystem } from "@/agent/standalone/environment/file-system";
import { str } from "@/agent/transport/http/json-values";
import { textStart } from "@/domain/core/text/cut-text";
import { parseFrontmatter } from "./frontmatter";

/** A reusable prompt from a Markdown file, with placeholders for arguments. */
export interface PromptTemplate {
  readonly name: string;
  readonly description: string;
  readonly content: string;
}

export interface PromptTemplateDiagnostic {
  readonly type: "warning";
  readonly code: "file_info_failed" | "list_failed" | "read_failed" | "parse_failed";
  readonly message: string;
  readonly path: string;
}

export interface LoadedTemplates {
  readonly promptTemplates: PromptTemplate[];
  readonly diagnostics: PromptTemplateDiagnostic[];
}

export interface SourcedTemplates<Source> {
  readonly promptTemplates: { readonly promptTemplate: PromptTemplate; readonly source: Source }[];
  readonly diagnostics: (PromptTemplateDiagnostic & { readonly source: Source })[];
}

type Paths = string | readonly string[];

const MAX_DESCRIPTION_LENGTH = 60;

/** Loads files and directories. Never fails: a problem is a warning, a missing path not even that. */
export async function loadPromptTemplates(fs: FileSystem, paths: Paths): Promise<LoadedTemplates> {
  const loader = new TemplateLoader(fs);
  for (const path of [paths].flat()) await loader.loadPath(path);
  return loader.loaded;
}

/** Templates of the same name are all kept. */
export async function loadSourcedPromptTemplates<Source>(
  fs: FileSystem,
  sources: readonly { readonly path: Paths; readonly source: Source }[],
  transform: (template: PromptTemplate, source: Source) => PromptTemplate = (template) => template,
): Promise<SourcedTemplates<Source>> {
  const all: SourcedTemplates<Source> = { promptTemplates: [], diagnostics: [] };
  for (const { path, source } of sources) {
    const { promptTemplates, diagnostics } = await loadPromptTemplates(fs, path);
    for (const template of promptTemplates) {
      all.promptTemplates.push({ promptTemplate: transform(template, source), source });
    }
    for (const diagnostic of diagnostics) all.diagnostics.push({ ...diagnostic, source });
  }
  return all;
}

class TemplateLoader {
  readonly loaded: LoadedTemplates = { promptTemplates: [], diagnostics: [] };

  constructor(private readonly fs: FileSystem) {}

  async loadPath(path: string): Promise<void> {
    const info = await this.fs.fileInfo(path);
    if (!info.ok) return this.warnUnlessMissing(info.error, path);
    const kind = await this.resolveKind(info.value);
    if (kind === "directory") await this.loadDirectory(info.value.path);
    if (kind === "file") await this.loadTemplateFromFile(info.value);
  }

  private async loadDirectory(path: string): Promise<void> {
    const entries = await this.fs.listDir(path);
    if (!entries.ok) return this.warn("list_failed", entries.error, path);
    // One fixed locale, so that all devices agree on the order.
    for (const entry of entries.value.toSorted((a, b) => a.name.localeCompare(b.name, "en"))) {
      if ((await this.resolveKind(entry)) === "file") await this.loadTemplateFromFile(entry);
    }
  }

  private async resolveKind({ kind, path }: FileInfo): Promise<FileInfo["kind"] | undefined> {
    if (kind !== "symlink") return kind;
    const canonical = await this.fs.canonicalPath(path);
    const target = canonical.ok ? await this.fs.fileInfo(canonical.value) : canonical;
    if (target.ok) return target.value.kind;
    this.warnUnlessMissing(target.error, path);
    return undefined;
  }

  private async loadTemplateFromFile({ name, path }: FileInfo): Promise<void> {
    if (!name.endsWith(".md")) return;
    const text = await this.fs.readTextFile(path);
    if (!text.ok) return this.warn("read_failed", text.error, path);
    const parsed = parseFrontmatter(text.value);
    if (!parsed.ok) return this.warn("parse_failed", parsed.error, path);
    const { frontmatter, body } = parsed.value;
    this.loaded.promptTemplates.push({
      name: name.replace(/\.md$/, ""),
      description: str(frontmatter.description) || startOfFirstLine(body),
      content: body,
    });
  }

  private warnUnlessMissing(error: Error & { readonly code: string }, path: string): void {
    if (error.code !== "not_found") this.warn("file_info_failed", error, path);
  }

  private warn(code: PromptTemplateDiagnostic["code"], { message }: Error, path: string): void {
    this.loaded.diagnostics.push({ type: "warning", code, message, path });
  }
}

function startOfFirstLine(body: string): string {
  const line = body.split("\n").find((candidate) => candidate.trim() !== "") ?? "";
  if (line.length <= MAX_DESCRIPTION_LENGTH) return line;
  return `${textStart(line, MAX_DESCRIPTION_LENGTH)}...`;
}
