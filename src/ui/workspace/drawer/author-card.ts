import Constants from "expo-constants";
import * as v from "valibot";
import { safeParse } from "@/domain/core/schema";

const authorCardSchema = v.object({
  wechatId: v.optional(v.string(), ""),
  /** The image's URI; a "data:" URI ships with the app. */
  appreciationCode: v.optional(v.string(), ""),
});

/** The publisher's contact and donation code, from `extra.author` in app.json; empty if unset. */
export function authorCard(): v.InferOutput<typeof authorCardSchema> {
  const card = safeParse(authorCardSchema, Constants.expoConfig?.extra?.author ?? {});
  return card.success ? card.output : { wechatId: "", appreciationCode: "" };
}
