import * as v from "valibot";

const PATH_MAX_LENGTH = 2048;

/**
 * Matches a drive, a backslash, a NUL, or an empty, "." or ".." segment. Runs on every file access.
 */
const UNSAFE = /^[a-z]:|[\\\0]|(?:^|\/)\.{0,2}(?:\/|$)/i;

/** What nearly every path looks like. On a phone this takes a fraction of the time of `UNSAFE`. */
const PLAIN = /^[\w-]+(?:[./][\w-]+)*$/;

export interface PathOptions {
  readonly extension?: string;
}

/** Whether a path stays inside its project and reads the same on every device. */
export function isSafeWorkspaceRelativePath(
  path: string,
  { extension }: PathOptions = {},
): boolean {
  return (
    path !== "" &&
    path.length <= PATH_MAX_LENGTH &&
    (PLAIN.test(path) || (path === path.trim() && !UNSAFE.test(path))) &&
    (extension === undefined || path.endsWith(extension))
  );
}

export function assertSafeWorkspaceRelativePath(path: string, options?: PathOptions): string {
  if (!isSafeWorkspaceRelativePath(path, options)) {
    throw new Error(`Unsafe workspace-relative path: ${JSON.stringify(path)}`);
  }
  return path;
}

export function workspacePathIsWithin(parent: string, path: string): boolean {
  return path === parent || path.startsWith(`${parent}/`);
}

/** Folds letter case and Unicode form, as some file systems do when they compare paths. */
export function portablePath(path: string): string {
  return PORTABLE.test(path) ? path : path.normalize("NFC").toLocaleLowerCase("en-US");
}

// ASCII without capitals, as nearly every path here.
const PORTABLE = /^[ -@[-~]*$/;

export const workspaceRelativePathSchema = v.pipe(
  v.string(),
  v.maxLength(PATH_MAX_LENGTH),
  v.check(
    (path) => isSafeWorkspaceRelativePath(path),
    "Expected a canonical project-relative path.",
  ),
);

export const workspaceMarkdownPathSchema = v.pipe(
  workspaceRelativePathSchema,
  v.check((path) => path.endsWith(".md"), "Expected a project-relative Markdown path."),
);
