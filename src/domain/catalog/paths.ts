import * as v from "valibot";

const PATH_MAX_LENGTH = 2048;

const UNSAFE_PROJECT_PATH = "Expected a safe catalog project path.";

/** The folder of a library or group. Its name is a title, so it is kept in one Unicode form. */
export const catalogProjectPathSchema = v.pipe(
  v.string(),
  v.normalize("NFC"),
  v.check(
    (path) =>
      path !== "" &&
      path.length <= PATH_MAX_LENGTH &&
      !/[\\\0]/.test(path) &&
      !/^[A-Za-z][A-Za-z0-9+.-]*:/.test(path) &&
      segmentsAreSafe(path),
    UNSAFE_PROJECT_PATH,
  ),
);

/** The Markdown file of an entry, seen from its library's folder. */
export const catalogEntryPathSchema = v.pipe(
  v.string(),
  v.trim(),
  v.minLength(1),
  v.maxLength(PATH_MAX_LENGTH),
  v.check(
    (path) =>
      !/^[A-Za-z]:\//.test(path) &&
      !/[\\\0]/.test(path) &&
      path.endsWith(".md") &&
      segmentsAreSafe(path),
    "Catalog entries must use a relative Markdown path.",
  ),
);

function segmentsAreSafe(path: string): boolean {
  return path.split("/").every((segment) => segment !== "" && segment !== "." && segment !== "..");
}
