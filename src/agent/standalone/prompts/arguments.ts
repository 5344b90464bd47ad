import type { PromptTemplate } from "./templates";

const ARGUMENT = /(?:"[^"]*"?|'[^']*'?|[^ \t"']+)+/g;
const QUOTED = /"([^"]*)"?|'([^']*)'?/g;

/** Splits at blanks and tabs outside quotes. Nothing escapes; an open quote runs to the end. */
export function parseCommandArgs(text: string): string[] {
  return (text.match(ARGUMENT) ?? [])
    .map((argument) => argument.replace(QUOTED, "$1$2"))
    .filter(Boolean);
}

export function formatPromptTemplateInvocation(
  template: PromptTemplate,
  args: readonly string[] = [],
): string {
  return substituteArgs(template.content, args);
}

/** Each pass sees what the one before inserted. Callbacks keep a "$&" in an argument literal. */
export function substituteArgs(content: string, args: readonly string[]): string {
  const all = () => args.join(" ");
  return content
    .replace(/\$(\d+)/g, (_, number: string) => args[Number(number) - 1] ?? "")
    .replace(/\$\{@:(\d+)(?::(\d+))?\}/g, (_, start: string, count?: string) => {
      const rest = args.slice(Math.max(0, Number(start) - 1));
      return rest.slice(0, count === undefined ? undefined : Number(count)).join(" ");
    })
    .replaceAll("$ARGUMENTS", all)
    .replaceAll("$@", all);
}
