/*
 * Keeps the feedback of all users in one list and gives each caller only their own part of it. A
 * POST checks the body, appends the entry and answers with what `itemOf` makes of it. Both GET
 * routes start from `own`, so another user's entry is simply not found. Replies come from outside
 * the routes, through `replyToAll`.
 */
import { randomUUID } from "node:crypto";
import * as v from "valibot";
import type { Accounts } from "./accounts";
import { type Call, marketRoute, pageOf, Refusal, type Route } from "./routes";

const feedbackBody = v.object({
  tag: v.picklist(["", "bug", "feature"]),
  content: v.pipe(v.string(), v.nonEmpty()),
  images: v.pipe(v.array(v.string()), v.maxLength(3)),
  client_version: v.string(),
  client_platform: v.string(),
});

export interface StoredFeedback extends v.InferOutput<typeof feedbackBody> {
  readonly id: string;
  readonly userId: string;
  readonly created_at: string;
  /**
   * Its presence alone turns the status from "open" to "done".
   */
  reply?: { readonly text: string; readonly at: string };
}

export class Feedback {
  constructor(
    /** Oldest first. */
    readonly all: StoredFeedback[],
    private readonly accounts: Accounts,
  ) {}

  /** Stores a text as if the user had sent it. */
  seed(user: { readonly id: string }, content: string): void {
    const body = { content, images: [], client_version: "", client_platform: "" };
    const created_at = new Date().toISOString();
    this.all.push({ id: randomUUID(), userId: user.id, created_at, tag: "", ...body });
  }

  /** Answers everything that has no reply yet. */
  replyToAll(text: string): void {
    // `??=` keeps an earlier reply and its time, so a second call reaches only newer entries.
    for (const feedback of this.all) feedback.reply ??= { text, at: new Date().toISOString() };
  }

  routes(): Route[] {
    return [
      marketRoute("POST", "/me/feedback", (call) => {
        const feedback = {
          id: randomUUID(),
          userId: this.accounts.userOf(call).id,
          created_at: new Date().toISOString(),
          ...v.parse(feedbackBody, call.body),
        };
        // An invalid body makes `v.parse` throw above, so nothing is stored.
        this.all.push(feedback);
        return itemOf(feedback);
      }),
      marketRoute("GET", "/me/feedback", (call) =>
        pageOf(this.own(call).reverse(), call.query, itemOf),
      ),
      marketRoute("GET", "/me/feedback/([^/]+)/images/([^/]+)", (call, id, imageId) => {
        // `itemOf` uses the position as the image id: "1" is the second image. "x" becomes NaN,
        // finds nothing and ends in the 404.
        const data = this.own(call).find((one) => one.id === id)?.images[Number(imageId)];
        if (data === undefined) throw new Refusal(404);
        return { content_type: "image/jpeg", data };
      }),
    ];
  }

  /**
   * `filter` makes a new array, so the list route may reverse it without disturbing `all`.
   */
  private own(call: Call): StoredFeedback[] {
    const { id } = this.accounts.userOf(call);
    return this.all.filter(({ userId }) => userId === id);
  }
}

function itemOf({ id, tag, content, images, created_at, reply }: StoredFeedback) {
  return {
    id,
    tag,
    content,
    status: reply ? "done" : "open",
    reply: reply?.text ?? "",
    replied_at: reply?.at ?? null,
    created_at,
    updated_at: reply?.at ?? created_at,
    images: images.map((data, at) => ({
      id: String(at),
      content_type: "image/jpeg",
      byte_size: Buffer.byteLength(data, "base64"),
    })),
  };
}
