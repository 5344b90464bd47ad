/** Turns every run of white space, line breaks included, into one space, and trims the ends. */
export function oneLine(text: string): string {
  return text.replace(/\s+/g, " ").trim();
}
