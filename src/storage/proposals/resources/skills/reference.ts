const ADDITIONS = /(?:\s*(?:\[[^\]]+\]|（(?:id=|短名：)[^（）]*）))+$/;

/**
 * Models copy a whole line of a list, such as "- 库 · 文风 [style]（id=entry_1）", for the name, or the
 * author's "/库 · 文风".
 */
export function skillNameIn(reference: string): string {
  return reference
    .trim()
    .replace(/^(- |\/)/, "")
    .replace(ADDITIONS, "")
    .trim();
}
