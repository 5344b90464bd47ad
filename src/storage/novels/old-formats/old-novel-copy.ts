import { workspacePathIsWithin } from "@/domain/core/workspace-paths";

/** In a novel that had an older format: all of its files as they were then. */
export const OLD_NOVEL_COPY = "long/mobile-legacy";

/** The copies that a novel keeps of its old texts, by their paths. */
export function* oldNovelCopies(
  texts: ReadonlyMap<string, string>,
): Generator<readonly [path: string, text: string]> {
  for (const [path, text] of texts) {
    const isTransaction = workspacePathIsWithin("transactions", path);
    if (isTransaction || workspacePathIsWithin(OLD_NOVEL_COPY, path)) continue;
    yield [`${OLD_NOVEL_COPY}/${path}`, text];
  }
}
