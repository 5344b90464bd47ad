import { QuillmereError } from "@/domain/core/app-error";

/** Fails one tool call. The model reads the text as it stands, and can correct its call by it. */
export function refuse(text: string): never {
  throw new QuillmereError("protocol", text);
}

/** The parameter schemas let a text of blanks through. */
export function trimmedOrRefuse(text: string, parameter: string): string {
  return text.trim() || refuse(`${parameter} 不能为空。`);
}
