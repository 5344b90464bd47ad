import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";

/**
 * The web addresses that a run may open: those that its author, a search or a page has named. An
 * address that the model makes up could carry the author's text to whoever reads that host's log.
 */
export class NamedAddresses {
  private readonly texts: string[];

  constructor(authorTexts: readonly string[]) {
    this.texts = authorTexts.map(bareText);
  }

  add(text: string): void {
    this.texts.push(bareText(text));
  }

  /** Relative links count as what they lead to. */
  addPage(url: string, content: string): void {
    this.add(content);
    for (const [, link = ""] of content.matchAll(/\]\(([^()\s]+)/g)) {
      if (!/^[a-z][a-z\d+.-]*:/i.test(link)) this.add(new URL(link, url).href);
    }
  }

  has(address: string): boolean {
    const wanted = bareText(address.trim())
      .replace(/^https?:\/\/(?:www\.)?/, "")
      .replace(/\/?(?:#.*)?$/s, "");
    return wanted !== "" && this.texts.some((text) => text.includes(wanted));
  }
}

/** What the author has written or attached in a conversation, without what its agent has said. */
export function authorTextsOf(
  prompt: string,
  attachments: readonly PromptAttachment[] = [],
  history: readonly ChatMessage[] = [],
): readonly string[] {
  const own = history.filter(({ role }) => role === "user");
  const files = [...attachments, ...own.flatMap((message) => message.attachments ?? [])];
  const contents = files.flatMap((file) => (file.kind === "text" ? [file.content] : []));
  return [prompt, ...own.map(({ content }) => content), ...contents];
}

/** Addresses are written with and without escapes. */
function bareText(text: string): string {
  return text.replace(/(?:%[\da-f]{2})+/gi, unescaped).toLowerCase();
}

function unescaped(escapes: string): string {
  try {
    return decodeURIComponent(escapes);
  } catch {
    return escapes; // of another encoding
  }
}
