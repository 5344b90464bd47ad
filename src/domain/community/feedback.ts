import * as v from "valibot";
import { textSchema, trimmedTextSchema, wholeNumberSchema } from "@/domain/core/field-schemas";
import type { RecordOf } from "@/domain/core/schema";
import { pageNumberSchema } from "./fields";

export const FEEDBACK_CONTENT_MAX_LENGTH = 5000;
export const FEEDBACK_MAX_IMAGES = 3;
const FEEDBACK_IMAGE_MAX_BYTES = 1_400_000;
export const FEEDBACK_PAGE_SIZE = 10;

const idSchema = trimmedTextSchema(1, 128);
/** Unlike the service's other times, these may have an offset. */
const timeSchema = v.pipe(v.string(), v.isoTimestamp());
const base64ImageSchema = v.pipe(
  textSchema(1, 4 * Math.ceil(FEEDBACK_IMAGE_MAX_BYTES / 3)),
  v.check(isBase64),
);

const FeedbackTagSchema = v.picklist(["bug", "feature"]);
export type FeedbackTag = RecordOf<typeof FeedbackTagSchema>;

const FeedbackStatusSchema = v.picklist(["open", "processing", "done"]);
export type FeedbackStatus = RecordOf<typeof FeedbackStatusSchema>;

export const FeedbackSubmitInputSchema = v.strictObject({
  tag: v.optional(FeedbackTagSchema),
  content: trimmedTextSchema(1, FEEDBACK_CONTENT_MAX_LENGTH),
  images: v.pipe(v.array(base64ImageSchema), v.maxLength(FEEDBACK_MAX_IMAGES)),
});
export type FeedbackSubmitInput = RecordOf<typeof FeedbackSubmitInputSchema>;

export const FeedbackListFilterSchema = v.strictObject({ page: v.exactOptional(pageNumberSchema) });

export const FeedbackImageTargetSchema = v.strictObject({
  feedbackId: idSchema,
  imageId: idSchema,
});
export type FeedbackImageTarget = RecordOf<typeof FeedbackImageTargetSchema>;

const FeedbackImageInfoSchema = v.strictObject({
  id: idSchema,
  contentType: textSchema(1, 64),
  byteSize: wholeNumberSchema(0),
});

export const FeedbackItemSchema = v.strictObject({
  id: idSchema,
  tag: v.exactOptional(FeedbackTagSchema),
  content: v.string(),
  status: FeedbackStatusSchema,
  /** Empty while unanswered. */
  reply: v.string(),
  repliedAt: v.exactOptional(timeSchema),
  images: v.array(FeedbackImageInfoSchema),
  createdAt: timeSchema,
  updatedAt: timeSchema,
});
export type FeedbackItem = RecordOf<typeof FeedbackItemSchema>;

export const FeedbackPageSchema = v.strictObject({
  items: v.array(FeedbackItemSchema),
  page: wholeNumberSchema(1),
  pageSize: wholeNumberSchema(1),
  total: wholeNumberSchema(0),
  totalPages: wholeNumberSchema(0),
});
export type FeedbackPage = RecordOf<typeof FeedbackPageSchema>;

export const FeedbackImageSchema = v.strictObject({
  contentType: v.picklist(["image/png", "image/jpeg", "image/webp"]),
  data: base64ImageSchema,
});
export type FeedbackImage = RecordOf<typeof FeedbackImageSchema>;

// Searches for a wrong character: matching two million right ones can overflow the engine's stack.
function isBase64(text: string): boolean {
  const end = text.search(/[^A-Za-z0-9+/]/);
  return end === -1 || (end > 0 && /^==?$/.test(text.slice(end)));
}
