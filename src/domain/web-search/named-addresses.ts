import type { PromptAttachment } from "@/domain/conversation/attachments/attachments";
import type { ChatMessage } from "@/domain/conversation/chat-message";
import { parseUrl } from "./urls";

/** A link's target, which may hold parentheses of its own. */
const LINK = /\]\(((?:[^()\s]|\([^()\s]*\))+)/g;
/** Its host and the rest, without what makes no difference. */
const ADDRESS = /^(?:https?:\/\/)?(?:www\.)?([^\s/?#]+)([^\s#]*?)\/?(?:#\S*)?$/i;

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
    for (const [, link = ""] of content.matchAll(LINK)) {
      if (!/^[a-z][a-z\d+.-]*:/i.test(link)) this.add(parseUrl(link, url)?.href ?? "");
    }
  }

  has(address: string): boolean {
    // A blank would let the address go on into the text that follows a named one.
    const [, host = "", path = ""] = ADDRESS.exec(bareText(address.trim())) ?? [];
    return host !== "" && this.texts.some((text) => includesAddress(text, host, path));
  }
}

/** Only the host may differ in its capitals: in the path, each could carry a bit of the work. */
function includesAddress(text: string, host: string, path: string): boolean {
  const [lowerText, lowerHost] = [lowerCase(text), lowerCase(host)];
  let at = lowerText.indexOf(lowerHost);
  while (at !== -1 && !text.startsWith(path, at + host.length)) {
    at = lowerText.indexOf(lowerHost, at + 1);
  }
  return at !== -1;
}

/** As long as the text, which can't be said of `toLowerCase`. */
function lowerCase(text: string): string {
  return text.replace(/[A-Z]+/g, (letters) => letters.toLowerCase());
}

interface PromptInConversation {
  readonly prompt?: string | undefined;
  readonly attachments?: readonly PromptAttachment[] | undefined;
  readonly history?: readonly ChatMessage[] | undefined;
  readonly contextCompaction?: { readonly sourceMessages: readonly ChatMessage[] } | undefined;
}

/** What the author has written or attached in a conversation, without what its agent has said. */
export function authorTextsOf({
  prompt = "",
  attachments = [],
  history = [],
  contextCompaction,
}: PromptInConversation): readonly string[] {
  // The history lacks what was summarised or interrupted.
  const messages = contextCompaction?.sourceMessages ?? history;
  const own = messages.filter(({ role }) => role === "user");
  const files = [...attachments, ...own.flatMap((message) => message.attachments ?? [])];
  const contents = files.flatMap((file) => (file.kind === "text" ? [file.content] : []));
  return [prompt, ...own.map(({ content }) => content), ...contents];
}

/** Chinese in an address is written with and without escapes. */
function bareText(text: string): string {
  return text.replace(/(?:%[89a-f][\da-f])+/gi, unescaped);
}

function unescaped(escapes: string): string {
  try {
    return decodeURIComponent(escapes);
  } catch {
    return escapes; // of another encoding
  }
}
