/*
 * Sends feedback to the server, lists it page by page and fetches single screenshots. Arguments
 * pass through `checked` before a request is made, so a bad one ends as a "configuration" error
 * without network traffic. Answers pass through `read`, which picks the snake_case wire fields,
 * renames them and has a domain schema judge the result; an unusable answer ends there as a
 * "protocol" error.
 */
import {
  FEEDBACK_PAGE_SIZE,
  type FeedbackImage,
  FeedbackImageSchema,
  type FeedbackImageTarget,
  FeedbackImageTargetSchema,
  type FeedbackItem,
  FeedbackItemSchema,
  FeedbackListFilterSchema,
  type FeedbackPage,
  FeedbackPageSchema,
  type FeedbackSubmitInput,
  FeedbackSubmitInputSchema,
} from "@/domain/community/feedback";
import { QuillmereError } from "@/domain/core/app-error";
import { type Schema, safeParse } from "@/domain/core/schema";
import { httpStatusOf } from "@/services/community/errors";
import type { MarketplaceRequester } from "@/services/community/requester";
import {
  pageFieldsOf,
  parseAnswer,
  presentTexts,
  queryText,
  type WireRecord,
  wireList,
  wireRecord,
} from "@/services/community/wire";

const PATH = "/me/feedback";
const UNREADABLE = "反馈服务返回了无效数据，请稍后重试。";

export class HttpFeedbackGateway {
  constructor(
    private readonly requester: MarketplaceRequester,
    private readonly client: { readonly version: string; readonly platform: string },
  ) {}

  async submit(input: FeedbackSubmitInput, signal?: AbortSignal): Promise<FeedbackItem> {
    const refusal = "请输入 1–5000 字的反馈，截图最多 3 张。";
    const { tag = "", content, images } = checked(FeedbackSubmitInputSchema, input, refusal);
    const { version, platform } = this.client;
    const body = { tag, content, images, client_version: version, client_platform: platform };
    try {
      // Reading the answer belongs inside the `try`: if the server accepted the request but its
      // answer can't be read, the feedback may well be stored.
      return readItem(
        await this.requester.send("POST", PATH, { body, authenticated: true, signal }),
      );
    } catch (cause) {
      // Only a refusal proves that the feedback was not stored.
      if ((httpStatusOf(cause) ?? 500) < 500) throw cause;
      // Reached with a status of 500 or more, or with none at all, which counts as 500. So a 422
      // is rethrown as it is, while a 503 or a lost connection asks the user to look before
      // sending twice.
      const message = "提交结果尚未确认，请到“我的反馈”刷新核对后再操作。";
      throw new QuillmereError("network", message, { cause });
    }
  }

  async list(page: number, signal?: AbortSignal): Promise<FeedbackPage> {
    // Only the check matters here: its output is dropped, and the `page` argument itself goes into
    // the query.
    checked(FeedbackListFilterSchema, { page }, "反馈页码无效。");
    const path = PATH + queryText({ page, page_size: FEEDBACK_PAGE_SIZE });
    const answer = await this.requester.send("GET", path, { authenticated: true, signal });
    return read(FeedbackPageSchema, answer, (wire) => ({
      ...pageFieldsOf(wire),
      items: wireList(wire.items, UNREADABLE).map(readItem),
    }));
  }

  async image(target: FeedbackImageTarget, signal?: AbortSignal): Promise<FeedbackImage> {
    const { feedbackId, imageId } = checked(FeedbackImageTargetSchema, target, "反馈截图无效。");
    // Encoding keeps each id within one path segment: "a/b" becomes "a%2Fb".
    const path = `${PATH}/${encodeURIComponent(feedbackId)}/images/${encodeURIComponent(imageId)}`;
    const answer = await this.requester.send("GET", path, { authenticated: true, signal });
    return read(FeedbackImageSchema, answer, (wire) => ({
      contentType: wire.content_type,
      data: wire.data,
    }));
  }
}

/**
 * Returns the schema's output, not the input. The schema's own reasons are dropped in favour of
 * the caller's message.
 */
function checked<T>(schema: Schema<T>, input: unknown, refusal: string): T {
  const result = safeParse(schema, input);
  if (!result.success) throw new QuillmereError("configuration", refusal);
  return result.output;
}

function readItem(raw: unknown): FeedbackItem {
  return read(FeedbackItemSchema, raw, (wire) => ({
    id: wire.id,
    content: wire.content,
    status: wire.status,
    reply: wire.reply,
    images: wireList(wire.images ?? [], UNREADABLE).map((image) => {
      const { id, content_type, byte_size } = wireRecord(image, UNREADABLE);
      return { id, contentType: content_type, byteSize: byte_size };
    }),
    createdAt: wire.created_at,
    updatedAt: wire.updated_at,
    ...presentTexts({ tag: wire.tag, repliedAt: wire.replied_at }),
  }));
}

/**
 * `fieldsOf` runs inside the `try`, so failures in nested lists are wrapped too. For a page this
 * means that one bad item rejects the whole page, with the item's error as the cause.
 */
function read<T>(schema: Schema<T>, raw: unknown, fieldsOf: (wire: WireRecord) => unknown): T {
  try {
    return parseAnswer(schema, fieldsOf(wireRecord(raw, UNREADABLE)));
  } catch (cause) {
    throw new QuillmereError("protocol", UNREADABLE, { cause });
  }
}
