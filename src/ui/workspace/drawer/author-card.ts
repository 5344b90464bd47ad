import Constants from "expo-constants";
import * as v from "valibot";
import { safeParse } from "@/domain/core/schema";

const authorCardSchema = v.object({
  wechatId: v.optional(v.string(), ""),
  /** Where the picture is: a "data:" address travels with the app. */
  appreciationCode: v.optional(v.string(), ""),
});

/** How to reach and to thank who ships this app: `extra.author` in app.json, empty where unset. */
export function authorCard(): v.InferOutput<typeof authorCardSchema> {
  const card = safeParse(authorCardSchema, Constants.expoConfig?.extra?.author ?? {});
  return card.success ? card.output : { wechatId: "", appreciationCode: "" };
}
